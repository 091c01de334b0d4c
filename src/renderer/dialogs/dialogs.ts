import '../components/second-press.ts';
import { mount } from 'svelte';
import { DIALOGS_PATH } from '../../shared/dialogs.ts';
import { lineOver } from '../../shared/line.ts';
import '../style/style.css';
import Dialogs from './Dialogs.svelte';

// The main process asks here, and not the page below: nothing there can read or answer a dialog.
const socket = new WebSocket(`${location.origin.replace(/^http/, 'ws')}${DIALOGS_PATH}`);
mount(Dialogs, { target: document.getElementById('dialogs')!, props: { line: lineOver(socket) } });
