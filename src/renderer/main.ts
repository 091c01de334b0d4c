import { mount } from 'svelte';
import App from './App.svelte';
import { showScrollbarsWhileScrolling } from './scroll-marks.ts';
import './style/style.css';
import { installBoxFont } from './terminals/box-font.ts';

const FACES = ['Inter', '"JetBrains Mono"'].flatMap((family) =>
  [400, 500, 600].map((weight) => `${weight} 13px ${family}`),
);

showScrollbarsWhileScrolling();

// Text measured before its font is there would jump. A face that fails keeps nobody waiting.
await Promise.all([installBoxFont(), ...FACES.map((face) => document.fonts.load(face))]).catch(() => {});
mount(App, { target: document.getElementById('app')! });
