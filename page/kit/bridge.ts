import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';

declare global {
  interface Window {
    /** Absent in a plain browser, where the page has only its demo to show. */
    velmora?: DesktopBridge;
  }
}

/** The bridge at the moment of a call; never keep it. */
export function requireDesktopBridge(): DesktopBridge {
  const bridge = window.velmora;
  if (!bridge) throw new Error('Это действие доступно в настольном приложении Velmora Mail.');
  return bridge;
}
