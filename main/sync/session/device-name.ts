import { hostname } from 'node:os';

export const deviceName =
  hostname()
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .trim()
    .slice(0, 64) || 'Windows';
