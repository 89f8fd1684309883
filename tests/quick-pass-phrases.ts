import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

// Imported by tests that seal and open things all the time. Making a key of a pass phrase takes a tenth of a second, so that
// nobody can try many of them; here it takes no time, and the rest of the key depends on the same as ever.
const { scryptSync } = crypto;
const deriveQuickly = (...[phrase, salt, length, cost, done]: Parameters<typeof crypto.scrypt>) =>
  done(null, scryptSync(phrase, salt, length, { ...cost, N: 2 }));
Object.assign(crypto, { scrypt: deriveQuickly });
syncBuiltinESMExports();
