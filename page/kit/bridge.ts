import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';

declare global {
  interface Window {
    /** Present whenever the page runs inside the desktop program. */
    velmora?: DesktopBridge;
  }
}

/** Whether this build serves all of these operations. A feature is shown only when its operations are there. */
export function offers(...names: (keyof DesktopBridge)[]): boolean {
  const bridge = window.velmora;
  return bridge !== undefined && names.every((name) => typeof bridge[name] === 'function');
}

/**
 * The bridge at the moment of a call; never keep it. Its type promises every operation, because a screen
 * calls only what `offers` let it show.
 */
export function requireDesktopBridge(): Required<DesktopBridge> {
  const bridge = window.velmora;
  if (!bridge) throw new Error('Это действие доступно в настольном приложении Velmora Mail.');
  return bridge as Required<DesktopBridge>;
}
