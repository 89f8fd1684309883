import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { createGatewayMail } from './gateway-mail.ts';

const account = { id: 'a', provider: 'yandex', email: 'anna@yandex.ru' } as MailAccount;
const { signal } = new AbortController();
/** A gateway that answers each operation with the given result. */
const gateway = (results: Record<string, unknown>) =>
  createGatewayMail(async (_account, name) => structuredClone(results[name]));
const place = { accountId: 'a', folder: 'INBOX', uid: 4, uidValidity: '1' };

test('an incomplete letter is shown in its own mailbox, and one without a folder or UID is left out', async () => {
  const letter = { ...place, accountId: 'b', subject: { text: 'Смета' }, to: 'boris', date: 'вчера' };
  const messages = [letter, { subject: 'Где я?' }, { ...place, uidValidity: 7 }];
  const mail = gateway({
    listMessages: { messages, next: null, inboxUnread: {} },
    readMessage: {
      ...letter,
      document: [
        0.5,
        'Смета ',
        { tag: 'p', children: { text: 'x' } },
        { tag: 7, children: ['готова', null] },
      ],
      documentAppearance: { html: 'x', styles: [{}, 'p {}'] },
      attachments: [{ index: 'a' }, { index: 0, filename: 'смета.pdf' }],
    },
    listFolders: [{ path: 'INBOX', specialUse: {}, unread: 'x' }, { name: 'Без пути' }, null],
  });
  const shown = {
    ...place,
    subject: '',
    from: { name: '', address: '' },
    to: [],
    date: '1970-01-01T00:00:00.000Z',
  };
  expect(await mail.listMessages?.(account, { folder: 'INBOX' })).toMatchObject({
    messages: [shown],
    inboxUnread: null,
  });
  expect(await mail.readMessage?.(account, place)).toMatchObject({
    ...shown,
    document: ['Смета ', { tag: 'p', children: [] }, 'готова'],
    documentAppearance: { html: {}, styles: ['p {}'] },
    attachments: [{ index: 0, filename: 'смета.pdf', contentType: '', size: 0 }],
  });
  expect(await mail.listFolders?.(account)).toEqual([{ path: 'INBOX', name: 'INBOX', specialUse: null }]);
});

test("the names of senders and files from the service can't reverse the text direction", async () => {
  const from = { name: 'Банк \u202e', address: 'moc.knab@\u202etset.live' };
  const file = { index: 0, filename: `счёт\u202efdp${'\u2800'.repeat(90)}.exe` };
  const mail = gateway({
    readMessage: { ...place, from, replyTo: [from], attachments: [file] },
    readAttachment: { ...file, contentBase64: '' },
  });
  const [person, filename] = [{ name: 'Банк', address: '' }, 'счётfdp .exe'];
  expect(await mail.readMessage?.(account, place)).toMatchObject({
    from: person,
    replyTo: [],
    attachments: [{ filename }],
  });
  expect(await mail.readAttachment?.(account, { ...place, index: 0 })).toMatchObject({ filename });
});

test('a letter with endless nesting can still be read', async () => {
  const deep = JSON.parse(`${'{"tag":"b","children":['.repeat(20_000)}${']}'.repeat(20_000)}`);
  const mail = createGatewayMail(async () => ({ ...place, text: 'Смета', document: [deep] }));
  expect(JSON.stringify(await mail.readMessage?.(account, place))).toContain('Смета');
});

test.each([
  { name: 'a list without letters', results: { listMessages: { messages: 'none' } } },
  {
    name: 'a list whose continuation nobody can read',
    results: { listMessages: { messages: [], next: {} } },
  },
])('$name is refused', async ({ results }) => {
  const listing = gateway(results).listMessages?.(account, { folder: 'INBOX' });
  await expect(listing).rejects.toMatchObject({ code: 'MAIL_CLOUD_RESPONSE' });
});

test('a search of all folders is sent in the format of the service', async () => {
  const asked: unknown[] = [];
  const mail = createGatewayMail(async (_account, _operation, args) => {
    asked.push(...args);
    return { pages: [] };
  });
  const since = new Date('2026-03-01');
  const position = { beforeUid: 5, uidValidity: '7' };
  await mail.listAcrossFolders?.(account, {
    search: { query: 'смета', unreadOnly: true, since },
    headersOnly: true,
    positions: new Map([['INBOX', position]]),
  });
  expect(asked).toEqual([
    {
      folder: 'INBOX',
      limit: 60,
      stable: true,
      emailId: true,
      headersOnly: true,
      query: 'смета',
      unreadOnly: true,
      starredOnly: false,
      exactFolder: false,
      groupByFolder: false,
      inboxStatus: false,
      cacheOnly: false,
      preferLive: true,
      filters: { from: '', attachmentsOnly: false, since },
      folderPositions: { INBOX: position },
    },
  ]);
});

test('a letter for the archive gets a preview, and a list with an invalid entry deletes no letters', async () => {
  const source = Buffer.from('Subject: Plan\r\n\r\nMeet me at noon.\r\n');
  const mail = gateway({
    archiveSnapshot: { uidValidity: '1', headUid: 9 },
    archiveList: [{ ...place, preview: '' }],
    archiveDownload: { size: source.length, base64: source.toString('base64') },
    archiveFlags: [{ uid: 4 }, { uid: 'x' }],
  });
  await mail.withArchiveMailbox?.(
    account,
    'INBOX',
    async (window) => {
      const [summary] = await window.list(1, 9);
      await window.download(4, async () => true, { ...(summary && { summary }) });
      expect(summary).toMatchObject({ ...place, preview: 'Meet me at noon.' });
      await expect(window.listFlags(1, 9)).rejects.toMatchObject({ code: 'MAIL_CLOUD_RESPONSE' });
    },
    signal,
  );
});
