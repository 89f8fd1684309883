import { createMailArchive } from '../main/services/archive/create-mail-archive.ts';
import { createSecretsInMemory } from './secrets-in-memory.ts';
import { putLetter } from './test-archive.ts';
import { testMessage } from './test-message.ts';

// Stores and deletes letters, tells each one that is done and goes on until the process is killed.
const [directory = '', key = '', first = ''] = process.argv.slice(2);
const secrets = createSecretsInMemory({ key: Buffer.from(key, 'hex') });
const archive = createMailArchive({ directory, secrets });
const store = async (uid: number) => {
  await putLetter(archive, testMessage(uid), Buffer.alloc(100_000 + uid, 'text'));
  console.log(`+${uid}`);
  if (uid % 3 > 0) return;
  console.log(`-${uid}`);
  await archive.remove(testMessage(uid));
};
for (let uid = Number(first); ; uid += 4) await Promise.all([uid, uid + 1, uid + 2, uid + 3].map(store));
