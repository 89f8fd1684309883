import { expect, test, vi } from 'vitest';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { MailProvider } from '../mail/mail-provider.ts';

test('the rules of two computers never move a letter at the same time, because some servers would duplicate it', async () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const server = new SimulatedMailbox(account);
  server.add('INBOX', ['счёт']);
  server.add('Дела');
  const asked: number[] = [];
  const move = server.batchMessages.bind(server);
  server.batchMessages = (...request) => {
    asked.push(performance.now());
    expect(request[1]).toMatchObject({ othersDoIt: true });
    return move(...request);
  };
  const moments = [0, 0.1];
  using _ = vi.spyOn(Math, 'random').mockImplementation(() => moments.shift() ?? 0);
  const batch = {
    folder: 'INBOX',
    uidValidity: '1',
    uids: [1],
    action: 'move' as const,
    destination: 'Дела',
  };
  for (let computer = 0; computer < 2; computer += 1) {
    const profile = createProfileInMemory({ accounts: [account] });
    const { notificationMail } = openMailPage(profile, server as unknown as MailProvider);
    await notificationMail.batchMessages(account, batch, () => {}, new Map());
  }
  await vi.waitUntil(() => asked.length === 2);
  const [first = 0, second = 0] = asked;
  expect(second - first).toBeGreaterThan(200);
});
