import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import { BINDING_FIELDS, mailboxBinding, mailboxKey } from '../accounts/mailbox-identity.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { isProvisional, isUniqueNumber } from './numbering.ts';
import { isPending, jobsOf } from './queued-jobs.ts';
import { tellFailure } from './told-failure.ts';

/** Keeps the queued changes of a mailbox after a different sign-in, which would otherwise drop them. */
export function carryQueuedChanges(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  bind(jobsOf(profile, before), after);
  const catalog = profile.mailFolderCatalogs?.[before.id];
  if (catalog?.key !== mailboxKey(before)) return;
  profile.mailFolderCatalogs = {
    ...profile.mailFolderCatalogs,
    [after.id]: { ...catalog, key: mailboxKey(after) },
  };
}

/**
 * Keeps the queued changes of an account whose server was edited. Often it is the same server under another name. If it
 * isn't, its folders have another UIDVALIDITY, so the changes of letters are refused there. Changes that might affect
 * other letters are dropped. The user is told in both cases.
 */
export function carryToOtherServer(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const isSameLogin = after.username !== undefined && after.username === before.username;
  const mayHitOthers = ({ operation, messages = [] }: MailMutationJob) =>
    !(isOwnLogin(after) || isSameLogin) ||
    operation === 'deleteMailFolder' ||
    !messages.every(({ source }) => isProvisional(source) || isUniqueNumber(source));
  const { kept = [], lost = [] } = Object.groupBy(jobsOf(profile, before), (job) =>
    mayHitOthers(job) ? 'lost' : 'kept',
  );
  bind(kept, after);

  const asked = lost.filter((job) => isPending(job) && !job.unasked);
  if (asked.length === 0) return;
  tellFailure(profile, after.id, 'Настройки аккаунта изменились. Обновите список писем.', asked.length);
}

/** Returns true if the login belongs to the account's address. Otherwise the letters may be another person's. */
export function isOwnLogin({ email, username = email }: MailAccount): boolean {
  const [address = '', login] = [email, username].map((name) => name.toLowerCase());
  return login === address || login === address.slice(0, address.lastIndexOf('@'));
}

function bind(jobs: readonly MailMutationJob[], account: MailAccount): void {
  const binding = mailboxBinding(account);
  for (const job of jobs) {
    for (const field of BINDING_FIELDS) delete job[field];
    Object.assign(job, binding);
    for (const place of placesOf(job)) {
      delete place.methodEpoch;
      if (binding.methodEpoch > 0) place.methodEpoch = binding.methodEpoch;
    }
  }
}

function placesOf({ input, messages }: MailMutationJob): Partial<MessagePlace>[] {
  if (!messages) return [];
  const places = messages.flatMap(({ source, target, real }) => [source, target, real]);
  return [input, ...places].filter((place) => place !== undefined);
}
