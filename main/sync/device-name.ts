import { hostname } from 'node:os';

/** How this computer is called in the list of devices. */
export const deviceName =
  hostname()
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .trim()
    .slice(0, 64) || 'Windows';
