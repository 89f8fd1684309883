import { createMailArchive } from '../../main/archive/store/create-mail-archive.ts';
import { createSecretsInMemory } from '../secrets-in-memory.ts';
import { testMessage } from '../test-message.ts';
import { letterSize, putLetter } from './test-archive.ts';

// Stores and deletes letters, reports each finished one and continues until the process is killed.
const [directory = '', key = '', first = ''] = process.argv.slice(2);
const secrets = createSecretsInMemory({ key: Buffer.from(key, 'hex') });
const archive = createMailArchive({ directory, secrets });
const letter = (uid: number) => Buffer.alloc(letterSize(uid), 'text');
const tell = async (uid: number) => {
  console.log(`+${uid}`);
  if (uid % 3 > 0) return;
  console.log(`-${uid}`);
  await archive.remove(testMessage(uid));
};
const store = async (uid: number) => {
  await putLetter(archive, testMessage(uid), letter(uid));
  await tell(uid);
};
const storeTogether = async (uids: number[]) => {
  await archive.putAll(uids.map((uid) => ({ summary: testMessage(uid), content: letter(uid) })));
  await Promise.all(uids.map(tell));
};
for (let uid = Number(first); ; uid += 4) {
  await Promise.all([store(uid), store(uid + 2), storeTogether([uid + 1, uid + 3])]);
}
