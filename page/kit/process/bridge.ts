import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';

declare global {
  interface Window {
    /** Missing in a plain browser, where only the demo works. */
    velmora?: DesktopBridge;
  }
}

/** Call this each time instead of keeping the result. */
export function requireDesktopBridge(): DesktopBridge {
  const bridge = window.velmora;
  if (!bridge) throw new Error('Это действие доступно в настольном приложении Velmora Mail.');
  return bridge;
}
