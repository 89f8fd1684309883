import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { type LocalMail, localCatalog, localStates } from './view/archive-trust.ts';

const SERVER_MS = 10_000;

/**
 * Returns the UIDs of new letters in the inbox that were only moved back to it: they are stored at another place,
 * which they have left. The server is asked about that place, because a letter can be in several folders at once.
 */
export async function returnedLetters(
  local: LocalMail,
  server: Pick<MailAccess, 'resolveMailReminder'>,
  account: MailAccount,
  letters: readonly MessageSummary[],
): Promise<Set<number>> {
  const ids = letters.flatMap(({ messageId }) => messageId || []);
  const catalog = ids.length > 0 ? await localCatalog(local, account, true) : null;
  if (!catalog) return new Set();
  const states = await localStates(
    local,
    account,
    catalog.map(({ path }) => path),
  );
  const scopes = [...states].map(([path, { uidValidity }]) => ({ path, uidValidity }));
  const { messages: stored } = await local.archive.findLinked(account.id, ids, scopes);

  async function hasLeft({ folder, uid, uidValidity = '' }: MessageSummary): Promise<boolean> {
    const signal = AbortSignal.timeout(SERVER_MS);
    return server.resolveMailReminder(account, { folder, uid, uidValidity }, signal).then(
      () => false,
      (error: unknown) => errorCode(error) === 'NOT_FOUND',
    );
  }
  const returned = new Set<number>();
  for (const letter of letters) {
    const { messageId, size, uid } = letter;
    // Some senders give all letters the same id, and mailing lists keep the original one, so compare sizes too.
    const copies = stored.filter(
      (copy) => copy.messageId === messageId && copy.size === size && copy.id !== letter.id,
    );
    for (const copy of copies) if (!returned.has(uid) && (await hasLeft(copy))) returned.add(uid);
  }
  return returned;
}
