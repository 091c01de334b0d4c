/** The page of a window that shows one device's screen alone. */
import { mount } from 'svelte';
import '../style/style.css';
import MirrorWindow from './MirrorWindow.svelte';

const query = new URLSearchParams(location.search);
const name = query.get('name') ?? 'Device';
// By this, programs for calls list the window.
document.title = `${name}, Tarvik`;
mount(MirrorWindow, { target: document.getElementById('app')!, props: { deviceId: query.get('device') ?? '', name } });
