import type { ImapResponse } from 'imapflow';
import { UserError } from '../../../shared/user-error.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { CopiedUids } from './imap-client.ts';
import { encodePath } from './library/imap-library.ts';
import { atom, type ImapSession, messageSet, textOf } from './library/imap-session.ts';
import { numbersOf } from './number-sets.ts';

const NO_COPIES: CopiedUids = { uidValidity: '', uids: new Map() };

/**
 * Moves exactly these messages of the open folder. Without MOVE, they are copied first, and the originals are removed
 * only after the server has confirmed the copy. A plain EXPUNGE is never sent, because it would also remove messages
 * that another program has marked as deleted.
 */
export async function moveMessages(
  session: ImapSession,
  uids: readonly number[],
  destination: string,
): Promise<CopiedUids> {
  const set = messageSet(uids);
  const target = encodePath(session, destination);
  if (session.canMove) {
    return withCopiedUids(uids, (untagged) => session.execute('UID MOVE', [set, target], untagged));
  }

  const copied = await withCopiedUids(uids, (untagged) =>
    session.execute('UID COPY', [set, target], untagged),
  );
  try {
    await removeMessages(session, uids);
  } catch (error) {
    // After a temporary failure, the next attempt finds the copies.
    if (refusalOf(error) !== 'request') throw error;
    // After a permanent refusal, the next attempt would be refused too.
    const message = 'Письма скопированы, но почтовый сервер не убрал их из прежней папки.';
    throw new UserError(message, { code: 'FLAG_FAILED', cause: error });
  }
  return copied;
}

/** Removes exactly these messages of the open folder. */
export async function removeMessages(session: ImapSession, uids: readonly number[]): Promise<void> {
  const set = messageSet(uids);
  await session.execute('UID STORE', [set, atom('+FLAGS.SILENT'), [atom('\\Deleted')]]);
  await session.execute('UID EXPUNGE', [set]);
}

/** The new UIDs are in the final response, or for MOVE in an earlier untagged one. */
async function withCopiedUids(
  asked: readonly number[],
  command: (untagged: Record<'OK', (response: ImapResponse) => Promise<void>>) => Promise<ImapResponse>,
): Promise<CopiedUids> {
  let copied = NO_COPIES;
  const read = async ({ attributes }: ImapResponse) => {
    const [name, uidValidity = '', ...sets] = (attributes?.[0]?.section ?? []).map(textOf);
    if (name !== 'COPYUID') return;
    const [sources, copies] = sets.map((set) => numbersOf(set, asked.length));
    const isWhole = sources && sources.length === copies?.length;
    const pairs = isWhole ? sources.map((uid, index) => [uid, copies[index] ?? 0] as const) : [];
    copied = { uidValidity, uids: new Map(pairs) };
  };
  await read(await command({ OK: read }));
  return copied;
}
