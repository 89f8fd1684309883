/*
 * These tests run the archive feed against a simulated Gmail and compare what it returns with the
 * mailbox behind it. A full scan goes from the catalog through the pages of its folders to the
 * source of the letters. Another test starts from the catalog's history id, reads the changes
 * since then and inspects the messages they name. The last one damages replies and expires
 * positions, to tell errors that mean a new start from those that mean a bad answer.
 */
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { fillWithHomeMail, plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { altered } from '../../tests/stand-ins/plays.ts';
import type { GmailArchiveFolder } from '../archive/gmail/archive-source.ts';

/**
 * Follows the page tokens until one is null, not until a page is empty, because letters that left
 * the folder are dropped from a page. The limit of 2 makes a folder with three letters take two
 * pages.
 */
async function listAll({ archiveSource, account }: ReturnType<typeof openGmail>, folder: GmailArchiveFolder) {
  const messages: MessageSummary[] = [];
  let pageToken: string | null = null;
  do {
    const page = await archiveSource.archivePage(account, { folder, pageToken, limit: 2 });
    messages.push(...page.messages);
    pageToken = page.nextPageToken;
  } while (pageToken);
  return messages;
}

test('the feed returns every letter of a mailbox in each of its folders, with its original source', async () => {
  const gmail = openGmail();
  const { mailbox, archiveSource, account } = gmail;
  await fillWithHomeMail(mailbox);
  const { labels, epoch } = await archiveSource.archiveCatalog(account);
  const archived = new Map<string, string[]>();
  for (const folder of labels) {
    for (const message of await listAll(gmail, folder)) {
      // The epoch of the catalog is the `uidValidity` in whichever folder the letter is listed.
      expect(message).toMatchObject({ folder: folder.path, uidValidity: epoch });
      const id = message.emailId ?? '';
      // A letter with several labels is listed once in each of their folders, so its paths are
      // collected under its Gmail id.
      archived.set(id, [...(archived.get(id) ?? []), folder.path]);
      const { stream, size } = await archiveSource.archiveRaw(account, message);
      const source = Buffer.from(mailbox.message(id).source);
      // Comparing a boolean keeps a failure short; comparing the buffers themselves would print
      // whole letters.
      expect([(await buffer(stream)).equals(source), size]).toEqual([true, source.length]);
    }
  }
  expect([...archived.keys()].toSorted()).toEqual([...mailbox.messages.keys()].toSorted());
  const [inLabel] = mailbox
    .newestFirst()
    .filter(({ labelIds }) => labelIds.some((id) => id.startsWith('Label')));
  // The paths are in the order of the catalog, so the system folder `Archive` comes before the
  // user's own label.
  expect(archived.get(inLabel?.id ?? '')).toEqual(['Archive', expect.any(String)]);
});

test('changes since the catalog contain each message once, and an inspection returns their present folders', async () => {
  const { google, mailbox, archiveSource, account } = openGmail();
  const work = mailbox.labels.add('Работа').id;
  const [kept, trashed] = [1, 2].map(() => mailbox.receive({ source: plainLetter() }));
  if (!kept || !trashed) throw new Error('Two letters are there');
  const { historyId, labels } = await archiveSource.archiveCatalog(account);
  const [inbox] = labels;
  if (!inbox) throw new Error('There is an inbox');
  // Listing the inbox gives the letters their numbers. The older one gets 1 and the newer one 2,
  // which the inspection below must return again.
  await archiveSource.archivePage(account, { folder: inbox });
  // Adding two labels and removing one is still one entry in the changes.
  mailbox.changeLabels(kept, [work, 'STARRED'], ['UNREAD']);
  mailbox.changeLabels(trashed, ['TRASH']);
  // This letter comes and goes after the catalog. Its id must still be among the changes, though
  // nothing is left to read.
  const fleeting = mailbox.receive({ source: plainLetter() });
  mailbox.deleteForever(fleeting.id);
  const changes = await archiveSource.archiveChanges(account, { startHistoryId: historyId });
  const ids = [kept.id, trashed.id, fleeting.id];
  expect(changes).toEqual({ ids, historyId: String(mailbox.history.current()), nextPageToken: null });

  // `kept.id` is asked for twice, but gets one entry, at its first place. The deleted letter was
  // not listed before, so it has no `uid`.
  const looked = await archiveSource.archiveInspect(account, { ids: [...ids, kept.id], labels });
  const places = looked.map(({ id, uid, messages }) => [id, uid, messages.map(({ folder }) => folder)]);
  expect(places).toEqual([
    [kept.id, 1, ['INBOX', 'Работа']],
    [trashed.id, 2, ['Trash']],
    [fleeting.id, undefined, []],
  ]);
  google.countRequests();
  // With no ids the feed answers before it begins an operation, so not even the folders are
  // requested.
  expect(await archiveSource.archiveInspect(account, { ids: [], labels })).toEqual([]);
  expect(google.countRequests()).toEqual({});
});

test('expired positions and invalid replies have different errors', async () => {
  const { google, mailbox, archiveSource, account } = openGmail();
  const { historyId: startHistoryId } = await archiveSource.archiveCatalog(account);
  for (let count = 0; count < 30; count += 1) mailbox.receive({ source: plainLetter() });
  const folder = { path: 'INBOX', labelId: 'INBOX' };
  const { nextPageToken } = await archiveSource.archivePage(account, { folder, limit: 2 });
  const changes = await archiveSource.archiveChanges(account, { startHistoryId });

  // The reply names the token that it was asked with as the next one. Accepting it would make a
  // caller that follows the tokens read the same page forever.
  google.next('GET /messages', altered({ nextPageToken }));
  // A function, as is `next` below, so that the same request can be repeated once the tokens have
  // expired.
  const page = () => archiveSource.archivePage(account, { folder, pageToken: nextPageToken, limit: 2 });
  await expect(page()).rejects.toMatchObject({ code: 'GMAIL_API_RESPONSE' });
  google.next('GET /history', altered({ historyId: '5' }));
  const next = () =>
    archiveSource.archiveChanges(account, { startHistoryId, pageToken: changes.nextPageToken });
  await expect(next()).rejects.toMatchObject({ code: 'GMAIL_API_RESPONSE' });

  google.expirePageTokens();
  for (const lost of [page, next]) {
    await expect(lost()).rejects.toMatchObject({ code: 'GMAIL_ARCHIVE_PAGE_EXPIRED' });
  }
  mailbox.history.expire();
  // A start that is no history id at all gives the same error as one that has expired.
  for (const start of [startHistoryId, 'none']) {
    const lost = archiveSource.archiveChanges(account, { startHistoryId: start });
    await expect(lost).rejects.toMatchObject({ code: 'GMAIL_HISTORY_EXPIRED' });
  }
  // The path and the label belong to different folders, which is refused instead of trusting one
  // of them.
  const damaged = { path: 'Archive', labelId: 'INBOX' };
  const wrong = archiveSource.archivePage(account, { folder: damaged });
  await expect(wrong).rejects.toMatchObject({ code: 'GMAIL_API_RESPONSE' });
});
