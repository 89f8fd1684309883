import { storedAccountGroups } from '../../shared/accounts/account-group.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { isReleased } from './released-mailbox.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Ids of removed accounts whose local copies are still to be deleted, oldest first. */
    archivePendingRemovals?: string[];
  }
}

type Dependencies = ProfileStore & {
  /** The sign-in services, which hold access tokens in memory. */
  signIns: { forget(accountId: string): void }[];
  localCopies: { removeAccount(accountId: string): Promise<void> }[];
  schedule?(profile: ProfileDocument): Pick<ScheduledMailView, 'accountId' | 'status'>[];
  /** Runs a change without publishing it to other computers as a changed setting. */
  changeWithoutPublishing?(profile: ProfileDocument, change: () => void): void;
};

export function createAccountRemoval(dependencies: Dependencies) {
  const { load, mutate, signIns, localCopies } = dependencies;
  const { schedule = () => [], changeWithoutPublishing = (_, change) => change() } = dependencies;
  let running: Promise<void> | undefined;

  /**
   * Deletes the local copies of removed accounts. An account whose files can't be deleted now, for example because
   * one is locked, stays in the profile's list for the next call.
   */
  function clearRemovedArchives(): Promise<void> {
    running ??= clearAll().finally(() => {
      running = undefined;
    });
    return running;
  }

  async function clearAll(): Promise<void> {
    const tried = new Set<string>();
    for (;;) {
      // The list is read again each time, because another account may have been removed meanwhile.
      const accountId = pendingRemovals(await load()).find((id) => !tried.has(id));
      if (accountId === undefined) return;
      tried.add(accountId);
      const removals = await Promise.allSettled(
        localCopies.map(async (copies) => copies.removeAccount(accountId)),
      );
      if (removals.every(({ status }) => status === 'fulfilled')) {
        await mutate((profile) => {
          profile.archivePendingRemovals = pendingRemovals(profile).filter((id) => id !== accountId);
        });
      }
    }
  }

  const operations = {
    async removeAccount(accountId) {
      await mutate((profile) => {
        const account = profile.accounts.find(({ id }) => id === accountId);
        if (account?.cloudConnection && !isReleased(account, profile)) {
          throw new UserError('Отключите этот ящик в настройках Velmora Sync.');
        }
        if (schedule(profile).some((letter) => isOf(accountId)(letter) && letter.status === 'sending')) {
          throw new UserError('С этого аккаунта сейчас отправляется письмо.');
        }
        if (account && localCopies.length > 0) {
          profile.archivePendingRemovals = [...new Set([...pendingRemovals(profile), accountId])];
        }
        changeWithoutPublishing(profile, () => forgetAccount(profile, accountId));
      });
      for (const signIn of signIns) signIn.forget(accountId);
      await clearRemovedArchives().catch(() => {});
    },
  } satisfies Partial<OperationTable>;

  return { operations, clearRemovedArchives };
}

function forgetAccount(profile: ProfileDocument, accountId: string): void {
  const belongs = isOf(accountId);
  profile.accounts = profile.accounts.filter(({ id }) => id !== accountId);
  const lists = [
    'mailMutations',
    'drafts',
    'scheduledMail',
    'unfiledCopies',
    'leftCopies',
    'mailRules',
  ] as const;
  for (const key of lists) {
    const entries: unknown = profile[key];
    if (Array.isArray(entries)) Object.assign(profile, { [key]: entries.filter((entry) => !belongs(entry)) });
  }
  if (belongs(profile.mailMutationFailure)) delete profile.mailMutationFailure;
  delete profile.mailFolderCatalogs?.[accountId];
  delete profile.folderAppearances?.[accountId];
  delete profile.formerSignIns?.[accountId];
  delete profile.carriedCopies?.[accountId];
  // If the mailbox returns, the sync brings its rules and searches anew. Those left here would stand in their place.
  if (profile.savedSearches) {
    profile.savedSearches = profile.savedSearches.filter((search) => !belongs(search?.criteria));
  }
  if (profile.accountGroups) profile.accountGroups = storedAccountGroups(profile);
}

function isOf(accountId: string): (entry: unknown) => boolean {
  return (entry) => isRecord(entry) && entry.accountId === accountId;
}

function pendingRemovals({ archivePendingRemovals }: ProfileDocument): string[] {
  return Array.isArray(archivePendingRemovals) ? archivePendingRemovals : [];
}
