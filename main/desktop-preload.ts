import { contextBridge, ipcRenderer } from 'electron';
import { openBridge } from './bridge/page-script.ts';
import { BRIDGE_CHANNEL, CALL_CHANNEL, EVENT_CHANNEL, ZOOM_CHANNEL } from './shell/desktop/page-channels.ts';
import type { PageTransport } from './shell/desktop-shell.ts';

/**
 * Runs before the page's scripts, in a context that they can't reach. Values are passed as text, because Electron
 * would copy every member of a long list separately.
 */
const transport: PageTransport = {
  call: (name, input) => ipcRenderer.invoke(CALL_CHANNEL, name, input),
  listen(channel, listener) {
    const hear = (_: unknown, told: string, payload?: string) => {
      if (told === channel) listener(payload);
    };
    ipcRenderer.on(EVENT_CHANNEL, hear);
    return () => void ipcRenderer.off(EVENT_CHANNEL, hear);
  },
  setZoom: (factor) => ipcRenderer.send(ZOOM_CHANNEL, factor),
};

contextBridge.executeInMainWorld({
  func: openBridge,
  args: [transport, ...ipcRenderer.sendSync(BRIDGE_CHANNEL)],
});
