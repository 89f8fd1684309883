import { hostname } from 'node:os';

/** The name of this computer in the list of devices. */
export const deviceName =
  hostname()
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .trim()
    .slice(0, 64) || 'Windows';
