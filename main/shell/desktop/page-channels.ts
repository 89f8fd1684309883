/** What the preload script and the main process say to each other. Values travel as JSON text. */
export const BRIDGE_CHANNEL = 'velmora:bridge';
export const CALL_CHANNEL = 'velmora:call';
export const ZOOM_CHANNEL = 'velmora:zoom';
export const EVENT_CHANNEL = 'velmora:event';
