/*
 * Wraps a simulated mail service in watchArrivals and checks which lookup is named as the finder
 * of a new letter.
 */
import { expect, test } from 'vitest';
import { testMessage } from '../../../tests/test-message.ts';
import type { MailAccess } from '../access/mail-access.ts';
import { watchArrivals } from './watch-arrivals.ts';

test('a new letter in the inbox is reported once, by the feature that sees it first', async () => {
  // The simulated calls read this object each time, so changing it plays the part of an arrival.
  const inbox = { uid: 5, uidValidity: '1', unread: 1 };
  const found: string[] = [];
  const server = {
    listMessages: async () => ({ messages: [testMessage(inbox.uid, { uidValidity: inbox.uidValidity })] }),
    inboxNotificationPage: async () => ({ head: inbox, position: inbox, messages: [] }),
    getInboxUnreadCount: async () => inbox.unread,
  } as Partial<MailAccess> as MailAccess;
  const account = { id: 'a' } as Parameters<MailAccess['listFolders']>[0];
  const mail = watchArrivals(server, (_accountId, finder) => found.push(finder));
  const look = async () => {
    await mail.getInboxUnreadCount(account);
    await mail.listMessages(account, { folder: 'INBOX' });
    await mail.inboxNotificationPage(account);
  };
  // The first round only sets the starting point, so the letter already present isn't reported.
  await look();
  expect(found).toEqual([]);
  Object.assign(inbox, { uid: 6, unread: 2 });
  await look();
  await look();
  // The count notices unread rising to 2, and the list notices UID 6. The notification page comes
  // last and adds nothing, nor does the repeated round.
  expect(found).toEqual(['count', 'list']);
  // The UID is higher, but under a new UIDVALIDITY that doesn't show that a letter arrived.
  Object.assign(inbox, { uid: 9, uidValidity: '2' });
  await look();
  expect(found).toHaveLength(2);
});
