import { hostname } from 'node:os';

/** How this computer is called in the list of devices. */
export const deviceName =
  hostname()
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .trim()
    .slice(0, 64) || 'Windows';

/** The form of the ids that the service gives to devices, users and generations of data. */
export const deviceIdPattern = /^[A-Za-z0-9_-]{1,128}$/;
