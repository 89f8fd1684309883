import { ask } from './ask.ts';

// Stands in for tests/mail-servers/free-port.ts, because the Linux side manages the ports.

export const freePort = () => ask<number>({ freePort: true });
