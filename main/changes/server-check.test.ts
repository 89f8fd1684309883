import { expect, test } from 'vitest';
import { testAccount } from '../../tests/test-account.ts';
import { testMessage } from '../../tests/test-message.ts';
import { findSameMessages, type ServerCheck } from './server-check.ts';

test('a letter with a new UID is found even below thousands of newer ones', async () => {
  const account = testAccount(
    { email: 'anna@velmora.test', password: 'x' },
    { host: 'localhost', port: 993 },
  );
  const others = { from: { name: '', address: 'news@velmora.test' } };
  const letters = Array.from({ length: 5_000 }, (_, index) =>
    testMessage(index + 1, index > 50 ? others : {}),
  );
  const server: ServerCheck = {
    listFolders: async () => [],
    async listMessages(_, { limit = 0, position, search }) {
      const older = letters.filter(
        ({ uid, from }) =>
          uid < (position?.beforeUid ?? Infinity) && (!search || from.address === search.exactSender),
      );
      const messages = older.toReversed().slice(0, limit);
      const last = messages.at(-1);
      const next = last && older.length > limit ? { beforeUid: last.uid, uidValidity: '7' } : null;
      return { messages, next };
    },
  };
  const found = await findSameMessages(server, account, 'INBOX', [testMessage(3), testMessage(4_000)]);
  const place = (uid: number) => ({ folder: 'INBOX', uid, uidValidity: '7' });
  expect(found).toEqual(new Map([['<3@velmora.test>', place(3)]]));
});
