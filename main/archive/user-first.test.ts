import { expect, test } from 'vitest';
import { testAccount } from '../../tests/test-account.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { createUserFirst } from './user-first.ts';

test("a request that needs the background work's own connection doesn't have to wait for it", async () => {
  const account = testAccount({ email: 'anna@velmora.test', password: 'x' }, { host: 'imap', port: 993 });
  const connection = Promise.withResolvers<never[]>();
  const remoteMail: Partial<MailAccess> = { listFolders: () => connection.promise };
  const { askedMail, myTurn } = createUserFirst(remoteMail as MailAccess);
  const listing = askedMail.listFolders(account);

  let isAwaited = false;
  const began = performance.now();
  const background = myTurn(() => isAwaited).then(() => connection.resolve([]));
  // Only after another connection was refused is it known that the request needs this one.
  isAwaited = true;
  await listing;
  await background;
  expect(performance.now() - began).toBeLessThan(4_000);
});
