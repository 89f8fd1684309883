import { isInbox } from '../../shared/mail/folder.ts';
import type { MailMutationJob } from './mail-mutation.ts';

/** A message that this program has moved to the inbox or is about to move there. */
export type BroughtMessage = {
  id: string;
  messageId?: string;
  /** The message's UID in the inbox, once the server has reported it. */
  uid?: number;
  uidValidity?: string;
};

export function broughtToInbox(jobs: readonly MailMutationJob[]): BroughtMessage[] {
  return jobs.flatMap(({ id, messages = [] }) =>
    messages
      .filter(({ target }) => target && isInbox(target.folder))
      .map(({ source, summary, real }) => ({
        id: `${id} ${source.uid}`,
        ...(summary?.messageId && { messageId: summary.messageId }),
        ...(real && isInbox(real.folder) && { uid: real.uid, uidValidity: real.uidValidity ?? '' }),
      })),
  );
}
