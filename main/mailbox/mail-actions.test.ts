import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailAction } from '../../shared/mail/listing.ts';
import type { BatchInput, BatchResult } from '../mail/access/mail-access.ts';
import { applyMailActions } from './mail-actions.ts';

const inbox = { accountId: 'a', folder: 'INBOX', uidValidity: '7' };

/** A server that lacks message 4 and rejects all changes in the folder "Занято". */
function scriptedServer() {
  const batches: (BatchInput & { accountId: string })[] = [];
  return {
    batches,
    async findAccount(id: string): Promise<MailAccount> {
      if (id === 'gone') throw new Error('Почтовый аккаунт не найден.');
      return { id } as MailAccount;
    },
    async batchMessages(account: MailAccount, batch: BatchInput): Promise<BatchResult> {
      batches.push({ accountId: account.id, ...batch });
      if (batch.folder === 'Занято') throw new Error('Сервер отказал.');
      const applied = batch.uids.filter((uid) => uid !== 4);
      const moved = ['move', 'archive', 'trash', 'spam'].includes(batch.action);
      const undo = applied.map((uid) => ({
        sourceUid: uid,
        uid: uid + 100,
        folder: 'Архив',
        uidValidity: '9',
        destination: batch.folder,
      }));
      return { applied, missing: batch.uids.filter((uid) => uid === 4), moved, undo: moved ? undo : [] };
    },
  };
}

test('each message gets its own result, and a moved one the action that undoes the move', async () => {
  const mail = scriptedServer();
  const actions: MailAction[] = [
    { ...inbox, uid: 1, action: 'archive', methodEpoch: 2 },
    { ...inbox, uid: 4, action: 'archive', methodEpoch: 2 },
    { ...inbox, uid: 1, action: 'read' },
    { ...inbox, uid: 1, action: 'read' },
    { ...inbox, folder: 'Занято', uid: 5, action: 'star' },
    { ...inbox, accountId: 'gone', uid: 6, action: 'trash' },
  ];
  const results = await applyMailActions(mail.findAccount, actions, mail.batchMessages);

  const undo = {
    accountId: 'a',
    action: 'move',
    folder: 'Архив',
    uid: 101,
    uidValidity: '9',
    destination: 'INBOX',
    methodEpoch: 2,
  };
  expect(results).toEqual([
    { moved: true, undo },
    { error: 'Письмо уже отсутствует в папке.', missing: true },
    { moved: false },
    { moved: false },
    { error: 'Сервер отказал.' },
    { error: 'Почтовый аккаунт не найден.' },
  ]);
  expect(mail.batches.map(({ action, uids }) => [action, uids])).toEqual([
    ['archive', [1, 4]],
    ['read', [1]],
    ['star', [5]],
  ]);
});

test.each<[text: string, input: unknown]>([
  ['Выберите от 1 до 1000 писем.', []],
  ['Выберите от 1 до 1000 писем.', new Array(1001).fill({ ...inbox, uid: 1, action: 'read' })],
  ['Некорректное массовое действие.', [{ ...inbox, uid: 1, action: 'delete' }]],
  ['Некорректное массовое действие.', [{ ...inbox, uid: 1, action: 'move' }]],
  ['Некорректное массовое действие.', [{ ...inbox, uid: 1, action: 'read', uidValidity: 7 }]],
])('the whole request is refused with "%s" before any server is asked', async (text, input) => {
  const mail = scriptedServer();
  await expect(applyMailActions(mail.findAccount, input as MailAction[], mail.batchMessages)).rejects.toThrow(
    text,
  );
  expect(mail.batches).toEqual([]);
});
