import { expect, test } from 'vitest';
import type { UserError } from '../../shared/user-error.ts';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { carryOutChange } from '../../tests/google-services/queued-changes.ts';
import { lost, onlyFor, refused } from '../../tests/stand-ins/plays.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import { limitSummaries } from '../changes/queued-summary.ts';
import type { BatchInput } from '../mail/mail-provider.ts';

/** A mailbox with one letter that has these labels. "Дела" and "Дом" are the user's own. */
async function withLetter(labels: string[]) {
  const gmail = openGmail();
  const { mailbox, mail, account } = gmail;
  const own = new Map(['Дела', 'Дом'].map((name) => [name, mailbox.labels.add(name).id]));
  const labelIds = labels.map((label) => own.get(label) ?? label);
  const { id } = mailbox.receive({ source: plainLetter(), labelIds });
  const { messages } = await mail.listMessages(account, { folder: '@gmail/all' });
  const { uid = 0, uidValidity = '' } = messages[0] ?? {};
  const labelsNow = () =>
    mailbox.message(id).labelIds.map((label) => [...own].find(([, ownId]) => ownId === label)?.[0] ?? label);
  return { ...gmail, id, uid, uidValidity, labelsNow };
}

type Step = { folder: string; labels: string[] } & Omit<BatchInput, 'folder' | 'uids'> & {
    after: string[];
  };
const move = 'move' as const;

test.each<Step>([
  { folder: 'INBOX', labels: ['INBOX', 'UNREAD'], action: 'read', after: ['INBOX'] },
  { folder: 'INBOX', labels: ['INBOX'], action: 'star', after: ['INBOX', 'STARRED'] },
  { folder: 'INBOX', labels: ['INBOX', 'Дела'], action: 'archive', after: ['Дела'] },
  { folder: 'INBOX', labels: ['INBOX'], action: 'trash', after: ['INBOX', 'TRASH'] },
  { folder: 'INBOX', labels: ['INBOX'], action: 'spam', after: ['SPAM'] },
  { folder: 'INBOX', labels: ['INBOX'], action: move, destination: 'Дела', after: ['Дела'] },
  { folder: 'Дела', labels: ['Дела', 'INBOX'], action: 'archive', after: [] },
  { folder: 'Дела', labels: ['Дела'], action: move, destination: 'Дом', after: ['Дом'] },
  { folder: 'Archive', labels: [], action: move, destination: 'INBOX', after: ['INBOX'] },
  { folder: 'Trash', labels: ['TRASH', 'SPAM'], action: move, destination: 'INBOX', after: ['INBOX'] },
  { folder: 'Trash', labels: ['TRASH', 'INBOX'], action: move, destination: 'Дела', after: ['Дела'] },
  { folder: '@gmail/all', labels: ['SPAM'], action: move, destination: 'Дела', after: ['Дела'] },
])('$action $destination in $folder leaves $after of $labels, without a request to Gmail', async (step) => {
  const { folder, labels, after, ...change } = step;
  const { mail, account, mailbox, google, uid, uidValidity, labelsNow } = await withLetter(labels);
  const input: BatchInput = { ...change, folder, uids: [uid, uid, 99], uidValidity };
  google.countRequests();
  const result = await mail.executeQueuedMutation(
    account,
    { operation: 'batchMessages', input },
    async (name, [options]) => carryOutChange(mailbox, name, options as object) as never,
  );
  expect(result).toMatchObject({ applied: [uid], missing: [99], undo: [] });
  expect(labelsNow().toSorted()).toEqual(after.toSorted());
  expect(google.countRequests()).toEqual({});
});

test('flags are also changed at Gmail directly', async () => {
  const { mail, account, uid, uidValidity, labelsNow } = await withLetter(['INBOX', 'STARRED']);
  const flags = { read: false, starred: false };
  await mail.updateFlags(account, { folder: 'INBOX', uid, uidValidity, ...flags });
  expect(labelsNow().toSorted()).toEqual(['INBOX', 'UNREAD']);
});

test.each([
  [{ destination: 'Sent' }, 'GMAIL_API_FORBIDDEN'],
  [{ destination: 'INBOX' }, 'VALIDATION'],
  [{ destination: '@gmail/all' }, 'VALIDATION'],
  [{ destination: 'Дела', uidValidity: '5' }, 'STALE_MAILBOX'],
])('a queued move to %o is refused permanently', async (change, code) => {
  const { mail, account, uid, uidValidity } = await withLetter(['INBOX']);
  const input = { folder: 'INBOX', uids: [uid], uidValidity, action: move, ...change };
  const enqueue = () => Promise.reject(new Error('Nothing is enqueued'));
  await expect(
    mail.executeQueuedMutation(account, { operation: 'batchMessages', input }, enqueue),
  ).rejects.toMatchObject({
    code,
  });
});

test.each([
  { what: 'a change', preview: '' },
  { what: 'a change of too many letters to keep their summaries', preview: 'x'.repeat(1_000_001) },
])('$what reaches the right letters after they were renumbered', async ({ preview }) => {
  const { mail, account, mailbox, id, labelsNow } = await withLetter(['INBOX']);
  const source = { folder: 'INBOX', uidValidity: '5' };
  const job = {
    operation: 'batchMessages' as const,
    input: { ...source, uids: [7, 8], action: 'archive' as const },
    messages: [
      { source: { ...source, uid: 7 }, summary: { date: '', emailId: id, preview } },
      { source: { ...source, uid: 8 } },
    ],
  };
  limitSummaries([job as unknown as MailMutationJob]);
  const result = await mail.executeQueuedMutation(
    account,
    job,
    async (name, [options]) => carryOutChange(mailbox, name, options as object) as never,
  );
  expect(result).toMatchObject({ applied: [7], missing: [8] });
  expect(labelsNow()).toEqual([]);
});

test('a single change of a missing message fails', async () => {
  const { mail, account, mailbox, id, uid, uidValidity } = await withLetter(['INBOX']);
  const input = { folder: 'INBOX', uid, uidValidity, read: true };
  mailbox.deleteForever(id);
  const gone = { code: 'NOT_FOUND' };
  await expect(mail.updateFlags(account, input)).rejects.toMatchObject(gone);
  const queued = mail.executeQueuedMutation(
    account,
    { operation: 'updateFlags', input },
    async (name, [options]) => carryOutChange(mailbox, name, options as object) as never,
  );
  await expect(queued).rejects.toMatchObject(gone);
});

const names = ({ mailbox }: ReturnType<typeof openGmail>) =>
  mailbox.labels.all().flatMap(({ name, type }) => (type === 'user' ? [name] : []));

test('a folder is renamed and moved with its subfolders', async () => {
  const gmail = openGmail();
  const { mail, account } = gmail;
  await mail.createMailFolder(account, { name: 'Дела' });
  await mail.createMailFolder(account, { parentPath: 'Дела', name: ' Счета ' });
  await mail.createMailFolder(account, { parentPath: 'Дела/Счета', name: '2026' });
  await mail.createMailFolder(account, { name: 'Делах' });
  expect(await mail.renameMailFolder(account, { path: 'Дела', name: 'Работа' })).toEqual({
    path: 'Работа',
    previousPath: 'Дела',
    delimiter: '/',
    renamedPaths: [
      ['Дела', 'Работа'],
      ['Дела/Счета', 'Работа/Счета'],
      ['Дела/Счета/2026', 'Работа/Счета/2026'],
    ],
  });
  // The rename is undone because a later step that depends on it failed.
  await mail.restoreMailFolderPath(account, { path: 'Работа', target: 'Дела' });
  expect(names(gmail)).toEqual(['Дела', 'Дела/Счета', 'Дела/Счета/2026', 'Делах']);
  await mail.renameMailFolder(account, { path: 'Дела', name: 'Работа' });
  await mail.moveMailFolder(account, { path: 'Работа/Счета' });
  expect(names(gmail)).toEqual(['Работа', 'Счета', 'Счета/2026', 'Делах']);
  await mail.deleteMailFolder(account, { path: 'Счета/2026' });
  expect((await mail.listFolders(account)).slice(6).map(({ path }) => path)).toEqual([
    'Работа',
    'Счета',
    'Делах',
  ]);
});

test.each<[string, (gmail: ReturnType<typeof openGmail>) => Promise<unknown>]>([
  ['уже существует', ({ mail, account }) => mail.createMailFolder(account, { name: 'ДЕЛА' })],
  ['уже существует', ({ mail, account }) => mail.createMailFolder(account, { name: 'дом' })],
  ['символ «/»', ({ mail, account }) => mail.createMailFolder(account, { name: 'а/б' })],
  ['Служебную папку', ({ mail, account }) => mail.renameMailFolder(account, { path: 'Trash', name: 'а' })],
  [
    'в неё саму',
    ({ mail, account }) => mail.moveMailFolder(account, { path: 'Дела', parentPath: 'Дела/Счета' }),
  ],
  ['вложенные папки', ({ mail, account }) => mail.deleteMailFolder(account, { path: 'Дела' })],
  ['отсутствует в Gmail', ({ mail, account }) => mail.deleteMailFolder(account, { path: 'Дом' })],
])('an impossible change of folders fails with "%s" and changes nothing', async (text, change) => {
  const gmail = openGmail();
  const before = ['Дела', 'Дела/Счета', 'Дом/Ремонт'];
  for (const name of before) gmail.mailbox.labels.add(name);
  await expect(change(gmail)).rejects.toThrow(text);
  expect(names(gmail)).toEqual(before);
});

test('an interrupted rename is undone, even if only the answer was lost', async () => {
  const gmail = openGmail();
  const { google, mailbox, mail, account } = gmail;
  const [, second] = ['Дела', 'Дела/Счета', 'Дела/Счета/2026'].map((name) => mailbox.labels.add(name));
  const rename = () => mail.renameMailFolder(account, { path: 'Дела', name: 'Работа' });
  const failure = { code: 'GMAIL_API_NETWORK' } satisfies Partial<UserError>;
  for (const play of [lost, refused(500)]) {
    google.next('PATCH /labels/{id}', (answer) => answer());
    google.next('PATCH /labels/{id}', play);
    await expect(rename()).rejects.toMatchObject(failure);
    expect(names(gmail)).toEqual(['Дела', 'Дела/Счета', 'Дела/Счета/2026']);
  }
  for (const request of ['PATCH /labels/{id}', 'GET /labels/{id}'])
    google.always(request, onlyFor([second?.id ?? ''], refused(500)));
  await expect(rename()).rejects.toThrow('Gmail не подтвердил изменение всех папок.');
  expect(names(gmail)).toEqual(['Дела', 'Дела/Счета', 'Дела/Счета/2026']);
});
