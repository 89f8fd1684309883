import type { CloudConnection } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import {
  allowsExternalMailImage,
  IMAGE_POLICY_CHANGED,
  normalizeExternalImagePreferences,
} from '../../shared/mail/external-images.ts';
import type { ExternalImageInput } from '../../shared/mail/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import { findAccount, findChangedAccount } from '../accounts/stored-account.ts';
import { inputText } from '../kit/input/input-text.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { type ExternalImageLoader, safeExternalImageUrl } from '../mail/letter/external-images.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { accountImagePolicy, writeExternalImagePreferences } from '../settings/image-policies.ts';
import type { RecentImages } from './recent-images.ts';

type Dependencies = ProfileStore & {
  loadImage: ExternalImageLoader;
  recentImageMessages: RecentImages;
  accountsChanged: () => void;
  /** Returns true until the user has chosen between two versions of the shared settings. */
  hasSharedSettingsConflict: (profile: ProfileDocument) => boolean;
};

/** Loads external images of messages and stores for which messages this is allowed. */
export function createImageOperations(dependencies: Dependencies) {
  const { load, mutate, loadImage, recentImageMessages, accountsChanged, hasSharedSettingsConflict } =
    dependencies;

  /** Permission for one message covers only that message's own images. Without it, the account's policy decides. */
  function isAllowed(profile: ProfileDocument, url: string, input: ExternalImageInput): boolean {
    const { accountId, sender, allowForMessage } = input;
    const account = profile.accounts.find(({ id }) => id === accountId);
    if (!account) return false;
    if (allowForMessage) {
      return allowForMessage.accountId === accountId && recentImageMessages.includes(allowForMessage, url);
    }
    const { cloudConnection: connection } = account;
    const isTrustworthy =
      !connection || (isSharedPolicyUsable(connection, profile) && !hasSharedSettingsConflict(profile));
    return isTrustworthy && allowsExternalMailImage(storedPolicy(profile, accountId), sender);
  }

  return {
    async getExternalImagePreferences(input) {
      const accountId = inputText(input, 'аккаунт', 128);
      const profile = await load();
      findAccount(profile, accountId);
      return storedPolicy(profile, accountId);
    },

    async setExternalImagePreferences(input) {
      const accountId = inputText(input.accountId, 'аккаунт', 128);
      const policy = normalizeExternalImagePreferences(input, true);
      const base = input.base === undefined ? undefined : normalizeExternalImagePreferences(input.base, true);
      await mutate((profile) => {
        const account = findChangedAccount(profile, accountId);
        if (base && !sameJson(storedPolicy(profile, accountId), base)) {
          throw new UserError(IMAGE_POLICY_CHANGED);
        }
        writeExternalImagePreferences(profile, account, policy);
      });
      accountsChanged();
      return policy;
    },

    async loadExternalMailImage(input) {
      const url = safeExternalImageUrl(input.url);
      if (!url || !isAllowed(await load(), url, input)) return null;
      const image = await loadImage(url);
      // While the image was loading, the user may have blocked images, signed out or removed the account.
      return image && isAllowed(await load(), url, input) ? image : null;
    },
  } satisfies Partial<OperationTable>;
}

function storedPolicy(profile: ProfileDocument, accountId: string) {
  return normalizeExternalImagePreferences(accountImagePolicy(profile, accountId));
}

/** Returns true if a connected mailbox's user is signed in and can read the shared policy. */
function isSharedPolicyUsable({ status, ownerId }: CloudConnection, { sync = {} }: ProfileDocument): boolean {
  const { token, userId, dataKeyLocked, dataKeyUnavailable } = sync;
  const isSignedIn = Boolean(token) && userId === ownerId;
  return status !== 'disconnected' && isSignedIn && !dataKeyLocked && !dataKeyUnavailable;
}
