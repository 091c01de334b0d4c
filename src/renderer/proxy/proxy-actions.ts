/** The buttons in the head of the proxy's tool window. */
import { isHeld } from '../../shared/flow-room.ts';
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import type { HeadAction } from '../docks/head-actions.ts';
import { platform } from '../platform.ts';
import { app } from '../state/app.ts';

export function proxyActions(): HeadAction[] {
  const { proxy } = app;
  const { running } = proxy.status;
  return [
    {
      ...(running
        ? ({ icon: 'stop', label: 'Stop', tone: 'danger', class: 'stop', run: () => proxy.stopProxy() } as const)
        : ({
            icon: 'run',
            label: 'Start',
            tone: 'ok',
            class: 'run',
            run: () => app.proxyDevices.startProxy(),
          } as const)),
      key: 'run',
      disabled: proxy.busy,
    },
    { icon: 'send', label: 'New request', run: () => app.composer.open() },
    { icon: 'rules', label: 'Rules', run: () => app.rules.open() },
    { icon: 'clear', label: 'Clear', disabled: proxy.flows.every(isHeld), run: () => proxy.clear() },
    { icon: 'more', label: 'More', menu },
  ];
}

function menu(): ContextMenuItem[] {
  const { proxy } = app;
  const { recording } = proxy.status;
  const listed = proxy.visible.map(({ id }) => id);
  return [
    { label: recording ? 'Pause recording' : 'Resume recording', run: () => proxy.setRecording(!recording) },
    { label: 'Export as HAR', separatorBefore: true, run: () => proxy.exportHar(listed) },
    { label: 'Import HAR', run: () => proxy.importHar() },
    {
      label: `Show certificate in ${platform === 'mac' ? 'Finder' : 'Explorer'}`,
      separatorBefore: true,
      run: () => tarvik.proxy.revealCertificate(),
    },
  ];
}
