import { connect } from './wire.ts';

const wire = connect();

const api = {
  platform: document.documentElement.dataset.platform,
  about: () => wire.request('app:about', []),
};

Object.defineProperty(globalThis, 'tarvik', { value: api, enumerable: true });
