import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

// Replaces random ids by numbers, for a test whose runs must be repeatable and readable.
const START = '00000000-0000-4000-8000-';
let count = 0;
const countedId = () => {
  count += 1;
  return `${START}${String(count).padStart(12, '0')}`;
};
Object.assign(crypto, { randomUUID: countedId });
syncBuiltinESMExports();

export const countFromOne = () => {
  count = 0;
};
export const withShortIds = (text: string) => text.replaceAll(/00000000-0000-4000-8000-0*/g, '№');
