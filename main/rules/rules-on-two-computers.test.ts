import { expect, test, vi } from 'vitest';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { BatchInput, MailAccess } from '../mail/access/mail-access.ts';

test("after a rule's move, copies made by another computer's rule at the same moment are looked for", async () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const server = new SimulatedMailbox(account);
  server.add('INBOX', ['счёт']);
  server.add('Дела');
  const move = vi.spyOn(server, 'batchMessages');
  const profile = createProfileInMemory({ accounts: [account] });
  const { notificationMail } = openMailPage(profile, server as unknown as MailAccess);
  const batch: BatchInput = {
    folder: 'INBOX',
    uidValidity: '1',
    uids: [1],
    action: 'move',
    destination: 'Дела',
  };
  const { promise, resolve } = Promise.withResolvers();
  await notificationMail.batchMessages(account, batch, resolve, new Map());
  await promise;
  expect(move.mock.calls.map(([, input]) => input)).toMatchObject([{ othersDoIt: true }]);
});
