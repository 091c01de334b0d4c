import { tarvikOver } from './tarvik.ts';
import { connect } from './wire.ts';

const tarvik = tarvikOver(connect(), document.documentElement.dataset.platform ?? '');
Object.defineProperty(globalThis, 'tarvik', { value: tarvik, enumerable: true });
