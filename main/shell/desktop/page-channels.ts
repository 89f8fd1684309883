/** The channels between the preload script and the main process. Values are JSON text. */
export const BRIDGE_CHANNEL = 'velmora:bridge';
export const CALL_CHANNEL = 'velmora:call';
export const ZOOM_CHANNEL = 'velmora:zoom';
export const EVENT_CHANNEL = 'velmora:event';
