/*
 * These tests check how changes of letters in a folder become changes of Gmail labels. A letter is
 * listed first to get its uid, then changed either directly or through `executeQueuedMutation`.
 * The latter hands named steps to a callback, which here carries them out on the simulated
 * mailbox. The labels that are left show whether the change was right, and the result says which
 * uids were applied or missing.
 */
import { expect, test } from 'vitest';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { carryOutChange } from '../../tests/google-services/queued-changes.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import { limitSummaries } from '../changes/queued-summary.ts';
import type { BatchInput } from '../mail/access/mail-access.ts';

/** A mailbox with one letter that has these labels. "Дела" and "Дом" are the user's own. */
async function withLetter(labels: string[]) {
  const gmail = openGmail();
  const { mailbox, mail, account } = gmail;
  // Gmail gives own labels ids, so the tests' readable names are translated on the way in and back
  // again in `labelsNow`. Names such as `INBOX` are not in the map and pass unchanged.
  const own = new Map(['Дела', 'Дом'].map((name) => [name, mailbox.labels.add(name).id]));
  const labelIds = labels.map((label) => own.get(label) ?? label);
  const { id } = mailbox.receive({ source: plainLetter(), labelIds });
  // Changes name a letter by uid, and listing is what assigns one. All mail is listed because the
  // letter may be in spam, in the trash or without a label.
  const { messages } = await mail.listMessages(account, { folder: '@gmail/all' });
  const { uid = 0, uidValidity = '' } = messages[0] ?? {};
  // A function, so that the labels are read after the change and not when the letter is made.
  const labelsNow = () =>
    mailbox.message(id).labelIds.map((label) => [...own].find(([, ownId]) => ownId === label)?.[0] ?? label);
  return { ...gmail, id, uid, uidValidity, labelsNow };
}

/**
 * What is left of a step without `folder`, `labels` and `after` goes into the batch input as it
 * is.
 */
type Step = { folder: string; labels: string[] } & Omit<BatchInput, 'folder' | 'uids'> & {
    after: string[];
  };
/**
 * Without `as const` the type would widen to `string` in the untyped inputs below, which the
 * action of a batch doesn't accept.
 */
const move = 'move' as const;

// Archiving from the inbox takes away `INBOX` and keeps "Дела", but archiving from "Дела" takes
// away both. Trashing adds `TRASH` and leaves `INBOX` in place, so a move from the trash to "Дела"
// has to remove `INBOX` too.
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
  // The repeated uid must be applied once, and 99, which no letter has, must be reported as
  // missing without stopping the rest.
  const input: BatchInput = { ...change, folder, uids: [uid, uid, 99], uidValidity };
  // Starts the count anew, because the listing in `withLetter` has already made requests.
  google.countRequests();
  const result = await mail.executeQueuedMutation(
    account,
    { operation: 'batchMessages', input },
    async (name, [options]) => carryOutChange(mailbox, name, options as object) as never,
  );
  expect(result).toMatchObject({ applied: [uid], missing: [99], undo: [] });
  // Sorted on both sides, as the order of labels has no meaning.
  expect(labelsNow().toSorted()).toEqual(after.toSorted());
  expect(google.countRequests()).toEqual({});
});

test('flags are also changed at Gmail directly', async () => {
  const { mail, account, uid, uidValidity, labelsNow } = await withLetter(['INBOX', 'STARRED']);
  const flags = { read: false, starred: false };
  // `read: false` adds `UNREAD` and `starred: false` removes `STARRED`; the inbox label is not
  // touched.
  await mail.updateFlags(account, { folder: 'INBOX', uid, uidValidity, ...flags });
  expect(labelsNow().toSorted()).toEqual(['INBOX', 'UNREAD']);
});

// The last case has a valid destination, so that the foreign `uidValidity` alone is the reason for
// its refusal.
test.each([
  [{ destination: 'Sent' }, 'GMAIL_API_FORBIDDEN'],
  [{ destination: 'INBOX' }, 'VALIDATION'],
  [{ destination: '@gmail/all' }, 'VALIDATION'],
  [{ destination: 'Дела', uidValidity: '5' }, 'STALE_MAILBOX'],
])('a queued move to %o is refused permanently', async (change, code) => {
  const { mail, account, uid, uidValidity } = await withLetter(['INBOX']);
  // `change` comes last so that its `uidValidity` can replace the real one.
  const input = { folder: 'INBOX', uids: [uid], uidValidity, action: move, ...change };
  // This error has no code, so a move that got as far as enqueuing would not match the expected
  // refusal.
  const enqueue = () => Promise.reject(new Error('Nothing is enqueued'));
  await expect(
    mail.executeQueuedMutation(account, { operation: 'batchMessages', input }, enqueue),
  ).rejects.toMatchObject({
    code,
  });
});

// The second preview is one character over a million, which makes `limitSummaries` cut the job
// down. The letter must be found even then.
test.each([
  { what: 'a change', preview: '' },
  { what: 'a change of too many letters to keep their summaries', preview: 'x'.repeat(1_000_001) },
])('$what reaches the right letters after they were renumbered', async ({ preview }) => {
  const { mail, account, mailbox, id, labelsNow } = await withLetter(['INBOX']);
  // This `uidValidity` and the uids 7 and 8 are from an earlier numbering. The Gmail id in the
  // summary is what still leads to the letter; the message with uid 8 has no summary and can't be
  // found.
  const source = { folder: 'INBOX', uidValidity: '5' };
  const job = {
    operation: 'batchMessages' as const,
    input: { ...source, uids: [7, 8], action: 'archive' as const },
    messages: [
      { source: { ...source, uid: 7 }, summary: { date: '', emailId: id, preview } },
      { source: { ...source, uid: 8 } },
    ],
  };
  // Changes the job in place, and the same object is carried out next.
  limitSummaries([job as unknown as MailMutationJob]);
  const result = await mail.executeQueuedMutation(
    account,
    job,
    async (name, [options]) => carryOutChange(mailbox, name, options as object) as never,
  );
  // The result uses the job's own number 7, not the letter's present uid, so that the caller
  // recognises it.
  expect(result).toMatchObject({ applied: [7], missing: [8] });
  expect(labelsNow()).toEqual([]);
});

test('a single change of a missing message fails', async () => {
  const { mail, account, mailbox, id, uid, uidValidity } = await withLetter(['INBOX']);
  const input = { folder: 'INBOX', uid, uidValidity, read: true };
  // Deleted after it got its uid, so the number is known but the letter behind it is gone.
  mailbox.deleteForever(id);
  const gone = { code: 'NOT_FOUND' };
  await expect(mail.updateFlags(account, input)).rejects.toMatchObject(gone);
  // A batch lists such a letter under `missing`, but a change of a single letter has nothing else
  // to report and fails, queued or not.
  const queued = mail.executeQueuedMutation(
    account,
    { operation: 'updateFlags', input },
    async (name, [options]) => carryOutChange(mailbox, name, options as object) as never,
  );
  await expect(queued).rejects.toMatchObject(gone);
});
