import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

// Makes keys from pass phrases quickly, for tests that encrypt and decrypt a lot. Really it takes a tenth of a
// second, so that nobody can try many phrases. The key still depends on all the same inputs.
const { scryptSync } = crypto;
const deriveQuickly = (...[phrase, salt, length, cost, done]: Parameters<typeof crypto.scrypt>) =>
  done(null, scryptSync(phrase, salt, length, { ...cost, N: 2 }));
Object.assign(crypto, { scrypt: deriveQuickly });
syncBuiltinESMExports();
