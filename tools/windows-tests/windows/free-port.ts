import { ask } from './ask.ts';

// Stands in for tests/mail-servers/free-port.ts: the system beside wine keeps account of the ports.

export const freePort = () => ask<number>({ freePort: true });
