/*
 * Fills a mail server with sample letters for two owners. The same conversations are rendered for
 * each owner, merged by date and sorted into folders from that owner's point of view, so one
 * letter can be sent mail for one and inbox mail for the other. Anna's mailbox also gets one large
 * folder of notices.
 */
import type { Dovecot, MailUser } from '../mail-servers/dovecot.ts';
import type { StoredMessage } from '../mail-servers/maildir.ts';
import { conversations } from './conversations.ts';
import { type Conversation, conversationSources, type Letter } from './letter.ts';
import { newsletters } from './newsletters.ts';
import { notices } from './notices.ts';
import { anna, type Person, studio } from './people.ts';

export const LARGE_FOLDER = 'Уведомления';

export const sampleAccounts: (MailUser & { displayName: string })[] = [
  { email: anna.address, password: 'anna-vhod-7', displayName: anna.name },
  { email: studio.address, password: 'studio-vhod-7', displayName: studio.name },
];

/** Fills the sample mailboxes with some weeks of mail up to now. */
export async function fillMailboxes(imap: Dovecot, { messages = 1000, now = new Date() } = {}) {
  for (const owner of [anna, studio]) {
    for (const [folder, stored] of await sampleFolders(owner, now)) {
      await imap.addMessages(owner.address, folder, stored);
    }
  }
  await imap.addMessages(anna.address, LARGE_FOLDER, notices(messages, now));
}

/** Returns this person's letters by folder, oldest first. */
export async function sampleFolders(
  owner: Person,
  now: Date,
  sample: readonly Conversation[] = [...conversations, ...newsletters],
): Promise<Map<string, StoredMessage[]>> {
  const sources = await Promise.all(sample.map((conversation) => conversationSources(conversation, now)));
  // Conversations overlap in time, so their letters are merged before being divided; each folder
  // then keeps this order.
  const letters = sources.flat().sort((one, other) => one.date.getTime() - other.date.getTime());
  const folders = new Map<string, StoredMessage[]>();
  for (const { letter, date, source } of letters) {
    const folder = folderFor(owner, letter);
    if (!folder) continue;
    const { unread = false, starred = false } = letter;
    const stored = { source, receivedAt: date, read: !unread, starred };
    folders.set(folder, [...(folders.get(folder) ?? []), stored]);
  }
  return folders;
}

/** Undefined if the letter doesn't concern this mailbox. */
function folderFor(owner: Person, { from, to = [anna], cc = [], folder }: Letter): string | undefined {
  // People are compared by identity, so another address of the same person doesn't count as the
  // owner. The sender is checked first, which files a letter to oneself once, as sent.
  if (from === owner) return folder ?? 'Отправленные';
  return [...to, ...cc].includes(owner) ? (folder ?? 'INBOX') : undefined;
}
