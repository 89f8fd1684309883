/*
 * Keeps reminders for connected mailboxes on the sync service and announces the due ones on this
 * computer. Operations first obtain the session of the given owner, then send their requests
 * through `ask`, and check the session or mailbox again where local data is used after a wait. The
 * profile remembers which reminders were announced and where moved letters went. Listing and
 * polling also renew reminders whose letters have moved, and later operations translate replaced
 * ids through that same renewal object.
 */
import { hash } from 'node:crypto';
import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { type MessageRef, messagePlace } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import type { MailReminder, MailReminderLocator } from '../../shared/reminders/mail-reminder.ts';
import {
  mailReminderCreation,
  mailReminderLocator,
  mailReminderRevision,
  mailReminderUpdate,
  readMailReminder,
  readMailReminderLocator,
  readMailReminderRef,
  readMailReminders,
  validMailReminderId,
  validMailReminderOwner,
} from '../../shared/reminders/reminder-checks.ts';
import { mailReminderError } from '../../shared/reminders/reminder-errors.ts';
import { isLowerCaseUuid } from '../../shared/text.ts';
import { errorCode } from '../../shared/user-error.ts';
import { isSameConnection } from '../accounts/mailbox-identity.ts';
import { changeIf } from '../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { unread } from '../sync/service/ask-service.ts';
import { createSessionRequests } from '../sync/service/session-requests.ts';
import { sameSession } from '../sync/session/session-keeper.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import { findMovedTo, followReminders, hasMovedLetters } from './followed-reminders.ts';
import type { ReminderPoll } from './reminder-poll.ts';
import { createReminderRenewal } from './reminder-renewal.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The sync service's reminders that this computer has shown, by the hash of the user id. */
    notifiedCloudMailReminders?: Record<string, string[]>;
  }
}

const PATH = '/v1/mail-reminders';
const DEADLINE_MS = 22_000;
const MIB = 1_048_576;
/**
 * Codes of this form reach the caller unchanged, such as `mail_reminder_conflict`. `ask` replaces
 * the others with a general code.
 */
const KNOWN_CODE = /^(?:mail_reminders?_[a-z_]+|mail_method_epoch_changed)$/;
/**
 * After these answers to an attempt to open a letter, `locate` still tries the moves recorded on
 * this computer.
 */
const GONE: readonly unknown[] = ['mail_reminder_stale', 'mail_reminder_unavailable'];
/**
 * Codes of a Gmail lookup that mean the letter isn't at the expected place. `openGmail` turns them
 * into a stale reminder, while other errors pass through.
 */
const MISSING: readonly unknown[] = ['NOT_FOUND', 'FOLDER_MISSING', 'STALE_MAILBOX'];

type ConnectedAccount = MailAccount & { cloudConnection: CloudConnection };
type GmailPlace = Required<Pick<MessageRef, 'accountId' | 'folder' | 'uid' | 'uidValidity'>>;

/** Converts between message numbers and Gmail's message ids. */
export type GmailReminders = {
  reminderEmailId(
    account: MailAccount,
    ref: { uid: number; uidValidity: string; emailId?: string },
  ): Promise<string>;
  resolveMailReminder(
    account: MailAccount,
    place: { folder: string; emailId: string },
    signal: AbortSignal,
  ): Promise<GmailPlace & { emailId: string }>;
};

type Dependencies = ProfileStore & {
  origin: string;
  fetchImpl: typeof fetch;
  gmail: GmailReminders;
  /** Whether the service supports reminders in this session. */
  enabled(session: SyncSession): boolean;
};

/** Reminders in connected mailboxes. The sync service stores them and carries them out. */
export function createDesktopMailReminders(dependencies: Dependencies) {
  const { load, mutate, origin, fetchImpl, gmail, enabled } = dependencies;
  const { isUsable, requireSession, requireSame, request } = createSessionRequests({
    load,
    origin,
    fetchImpl,
    // Session failures get reminder codes too, so callers have one family of errors to handle.
    ownerChanged: () => mailReminderError('mail_reminder_owner_changed'),
    unavailable: () => mailReminderError('mail_reminders_unavailable'),
  });

  async function ask(
    session: SyncSession,
    method: 'GET' | 'POST' | 'PATCH' | 'DELETE',
    path = '',
    body?: object,
  ): Promise<unknown> {
    const reply = await request(session, `${PATH}${path}`, {
      method,
      timeoutMs: DEADLINE_MS,
      maxBytes: MIB,
      body,
      ...(method === 'DELETE' && { read: unread }),
      headers: { 'X-Velmora-Reminders-Owner': session.userId ?? '' },
    });
    if (reply.ok) return reply.value;
    if (KNOWN_CODE.test(reply.error)) throw mailReminderError(reply.error);
    // A 404 means a missing reminder only if the path names one. On the bare collection it counts
    // as unavailable, the code on which a renewal round stops.
    const isGone = reply.status === 404 && path !== '';
    throw mailReminderError(isGone ? 'mail_reminder_not_found' : 'mail_reminders_unavailable');
  }

  // The renewal keeps its replaced ids in memory, so polling and the operations must share this
  // one instance.
  const { setAtNewPlaces, present } = createReminderRenewal({ load, mutate, ask });

  // The owner is checked before a session is requested, because at run time it can be any value.
  async function begin(owner: unknown): Promise<SyncSession> {
    if (!validMailReminderOwner(owner)) throw mailReminderError('mail_reminder_invalid');
    return requireSession(owner);
  }

  /** Fails if the mailbox or its sign-in method has changed since the request. */
  async function requireSameMailbox(session: SyncSession, account: ConnectedAccount): Promise<void> {
    await requireSame(session);
    // The mailbox is read again from the profile. One that was removed, disconnected or connected
    // anew meanwhile makes the result stale.
    const now = onlyMailbox(await load(), session, ({ id }) => id === account.id);
    const isSameRevision = now.cloudConnection.revision === account.cloudConnection.revision;
    if (!isSameRevision || !isSameConnection(now, account)) throw stale();
  }

  async function openGmail(
    session: SyncSession,
    account: ConnectedAccount,
    locator: MailReminderLocator & { kind: 'gmail' },
  ) {
    const { folder, emailId, methodEpoch } = locator;
    const found = await gmail
      .resolveMailReminder(account, { folder, emailId }, AbortSignal.timeout(DEADLINE_MS))
      .catch(async (error: unknown) => {
        // A change of the mailbox during the lookup takes precedence over the lookup's own error.
        await requireSameMailbox(session, account);
        throw MISSING.includes(errorCode(error)) ? stale() : error;
      });
    await requireSameMailbox(session, account);
    if (found.accountId !== account.id) throw stale();
    // The lookup answers with the local account id, but the locator names the connection. The ref
    // is therefore checked with the connection id and gets the local id back afterwards.
    const ref = { ...found, accountId: locator.connectionId, ...(methodEpoch && { methodEpoch }) };
    return { ...readMailReminderRef(ref, locator), accountId: account.id };
  }

  async function list(session: SyncSession): Promise<MailReminder[]> {
    const answer = await ask(session, 'GET');
    return readMailReminders(isRecord(answer) ? answer.reminders : undefined);
  }

  /** Lists the reminders with the latest known places of their letters. */
  async function listPresent(session: SyncSession): Promise<MailReminder[]> {
    const listed = await list(session);
    // The list is requested again only if renewal may have changed something, which includes
    // failed attempts. Otherwise one request is enough.
    return (await setAtNewPlaces(session, listed)) ? list(session) : listed;
  }

  /**
   * Finds the letter of a reminder. The service checks only the place known to it, so moves by this computer are added here.
   */
  async function locate(session: SyncSession, id: string): Promise<MailReminderLocator> {
    try {
      const answer = await ask(session, 'POST', `${pathOf(id)}/open`, {});
      const locator = readMailReminderLocator(isRecord(answer) ? answer.locator : undefined);
      // The service may answer with a place that the letter has left since, so a move known here
      // wins over the answer.
      return findMovedTo(await load(), id, locator) ?? locator;
    } catch (error) {
      if (!GONE.includes(errorCode(error))) throw error;
      // The service couldn't find the letter, but its list still tells the last known place. If a
      // local move leads on from there, that place is used. Otherwise the first error stands.
      const told = (await list(session)).find((reminder) => reminder.id === id)?.locator;
      const present = told && findMovedTo(await load(), id, told);
      if (!present) throw error;
      return present;
    }
  }

  /** Shows each due reminder once on this computer, unless it gets a new time. */
  async function poll({ notify, isCurrent, canNotify }: ReminderPoll): Promise<void> {
    // This profile from before the request is also handed to `followReminders` below, next to the
    // document as it is by then.
    const profile = await load();
    const { sync: session } = profile;
    // Kept as a function because the same conditions are tested again on the newer document inside
    // the change.
    const isReady = ({ sync }: ProfileDocument) => isCurrent() && sync !== undefined && enabled(sync);
    if (!session || !isReady(profile) || !isUsable(session) || !validMailReminderOwner(session.userId)) {
      return;
    }
    if (connectedMailboxes(profile, session).length === 0) return;
    // Needed even in quiet hours: the service marks letters as unread then too, and must know their places.
    if (!canNotify(profile) && !hasMovedLetters(profile)) return;

    const listed = await listPresent(session);
    // A due reminder waits for a later poll until the service reports its letter as marked unread.
    const due = listed.filter(({ status, unreadMarked }) => status === 'due' && unreadMarked);
    // The announced keys are stored per user under a hash, so the user id itself doesn't serve as
    // the key.
    const owner = hash('sha256', session.userId);
    const keys = new Set(due.map(announcementKey));
    let fresh: MailReminder[] = [];
    await changeIf(mutate, (document) => {
      const { sync, notifiedCloudMailReminders: notified } = document;
      // The user may have signed out or switched accounts while the list was loading. Then nothing
      // from that list may enter the profile.
      if (!isReady(document) || !sameSession(sync, session)) {
        return false;
      }
      // Comes before the check for quiet hours, so that the places of letters are recorded during
      // them as well.
      const hasFollowed = followReminders(document, listed, profile, (locator) =>
        findLocated(document, session, locator),
      );
      // Nothing is marked as announced while notifications are held back, so a due reminder is
      // still new to the first poll afterwards.
      if (!canNotify(document)) return hasFollowed;
      const before = notified?.[owner] ?? [];
      // Keys of reminders that are no longer due are dropped, which keeps the list short. With a:1
      // and b:1 stored and a:1 and c:1 due, a:1 is kept, c:1 is fresh, and the profile then holds
      // a:1 and c:1.
      const kept = before.filter((key) => keys.has(key));
      // A reminder without a matching mailbox isn't recorded either, so it can still be announced
      // once that mailbox is connected here.
      fresh = due.filter(
        (reminder) =>
          !kept.includes(announcementKey(reminder)) && findLocated(document, session, reminder.locator),
      );
      // `kept` is a part of `before`, so equal lengths mean that no key was dropped.
      if (fresh.length === 0 && kept.length === before.length) return hasFollowed;
      document.notifiedCloudMailReminders = {
        ...notified,
        [owner]: [...kept, ...fresh.map(announcementKey)],
      };
      return true;
    });
    // The keys are stored before the first notice goes out, so a poll that breaks off here doesn't
    // announce the same reminders again.
    if (fresh.length > 0) await requireSame(session);
    for (const { id, subject, locator } of fresh) {
      // Showing the previous notice takes time, so the mailbox is looked up again before each one.
      if (!findLocated(await load(), session, locator)) continue;
      await notify({
        syncOwner: session.userId,
        id,
        showNative: true,
        refreshMailbox: true,
        ...(subject !== undefined && { subject }),
      });
    }
  }

  return {
    poll,
    operations: {
      async listMailReminders({ syncOwner }) {
        return listPresent(await begin(syncOwner));
      },
      async createMailReminder(input) {
        const session = await begin(input.syncOwner);
        const { message } = input;
        // A missing message matches no mailbox and ends here as stale, before its fields are read.
        const account = onlyMailbox(await load(), session, ({ id }) => id === message?.accountId);
        const { provider, cloudConnection } = account;
        const { id: connectionId } = cloudConnection;
        const methodEpoch = epochOf(cloudConnection);
        // The letter must come from the same epoch as the connection has now. Both sides pass
        // through `epochOf`, so 0 and an absent value are equal.
        if (epochOf(message) !== methodEpoch) throw mailReminderError('mail_method_epoch_changed');
        const isGmail = provider === 'gmail';
        const { uid, uidValidity = '', emailId } = message;
        const ref = { uid, uidValidity, ...(emailId !== undefined && { emailId }) };
        // The spread comes first, so the checked epoch and the Gmail id replace what the page
        // sent. Other providers need no lookup.
        const located = {
          ...message,
          methodEpoch,
          ...(isGmail && { emailId: await gmail.reminderEmailId(account, ref) }),
        };
        const creation = mailReminderCreation(
          input,
          mailReminderLocator(located, connectionId, provider, methodEpoch),
        );
        const answer = await ask(session, 'POST', '', creation);
        // The service has stored the reminder by now, but the result is returned only if the
        // mailbox is still the same.
        await requireSameMailbox(session, account);
        const reminder = readAnswer(answer, input.id);
        // If this write fails, the next list repeats it.
        await mutate((profile) => {
          followReminders(profile, [reminder], {}, () => account);
        }).catch(() => {});
        return reminder;
      },
      async updateMailReminder(input) {
        const session = await begin(input.syncOwner);
        // A page with an outdated list may send the id of a replaced reminder. The answer is
        // checked against the translated id and returned with it.
        const now = present(input);
        return readAnswer(await ask(session, 'PATCH', pathOf(now.id), mailReminderUpdate(now)), now.id);
      },
      async deleteMailReminder(input) {
        const session = await begin(input.syncOwner);
        const now = present(input);
        await ask(session, 'DELETE', pathOf(now.id), { revision: mailReminderRevision(now) });
      },
      async openMailReminder({ syncOwner, id }) {
        const session = await begin(syncOwner);
        // No revision is given when opening, so a replaced id is followed to its newest
        // replacement.
        const locator = await locate(session, present({ id }).id);
        await requireSame(session);
        const account = findLocated(await load(), session, locator);
        if (!account) throw stale();
        // A Gmail locator holds a message id, which first has to be converted to a number. Other
        // locators already contain the place.
        if (locator.kind === 'gmail') return openGmail(session, account, locator);
        return { accountId: account.id, ...messagePlace(locator) };
      },
    } satisfies Partial<OperationTable>,
  };
}

const stale = () => mailReminderError('mail_reminder_stale');
/** A mailbox that never changed its sign-in method may have the epoch 0. In reminders it is absent then. */
const epochOf = ({ methodEpoch }: Pick<MessageRef, 'methodEpoch'>) => methodEpoch || undefined;
/**
 * Contains the revision, so a reminder with a new time counts as not yet announced: after r:1 was
 * shown, r:2 is new.
 */
const announcementKey = ({ id, revision }: MailReminder) => `${id}:${revision}`;

/**
 * The id is checked before it becomes part of a request path.
 */
function pathOf(id: unknown): string {
  if (!validMailReminderId(id)) throw mailReminderError('mail_reminder_invalid');
  return `/${id}`;
}

function readAnswer(answer: unknown, id: string): MailReminder {
  return readMailReminder(isRecord(answer) ? answer.reminder : undefined, id);
}

function connectedMailboxes({ accounts }: ProfileDocument, { userId }: SyncSession): ConnectedAccount[] {
  return accounts.filter((account): account is ConnectedAccount => {
    // An account without a connection fails at the status, even if the session has no user id and
    // both sides of the first comparison are undefined.
    const { cloudConnection } = account;
    return (
      cloudConnection?.ownerId === userId &&
      cloudConnection?.status === 'connected' &&
      isLowerCaseUuid(cloudConnection.id)
    );
  });
}

/** The one mailbox that matches. With several, the letter's mailbox would be ambiguous, so this fails. */
function onlyMailbox(
  profile: ProfileDocument,
  session: SyncSession,
  fits: (account: ConnectedAccount) => boolean,
): ConnectedAccount {
  const [account, ...others] = connectedMailboxes(profile, session).filter(fits);
  if (!account || others.length > 0) throw stale();
  return account;
}

/**
 * Returns undefined where `onlyMailbox` throws, so that a poll can pass over a reminder whose
 * mailbox isn't here.
 */
function findLocated(
  profile: ProfileDocument,
  session: SyncSession,
  { connectionId, methodEpoch, kind }: MailReminderLocator,
): ConnectedAccount | undefined {
  const [account, ...others] = connectedMailboxes(profile, session).filter(
    ({ cloudConnection }) => cloudConnection.id === connectionId,
  );
  // The connection id alone isn't enough: the epoch must match, and a Gmail locator needs a Gmail
  // account and the reverse. An account with the epoch 0 matches a locator without one.
  const isSame =
    others.length === 0 &&
    account !== undefined &&
    epochOf(account.cloudConnection) === methodEpoch &&
    (account.provider === 'gmail') === (kind === 'gmail');
  return isSame ? account : undefined;
}
