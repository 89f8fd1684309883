import type { MailAccount, MailOAuth, OAuthAccount } from '../../../shared/accounts/account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { type OAuthGrant, RefusedGrant } from './token-endpoint.ts';

/** A token with less time left is renewed first, so that it doesn't expire during an operation. */
const LEAST_REMAINING_LIFE_MS = 60_000;

type CachedToken = {
  account: MailAccount;
  accessToken: string;
  expiresAt: number;
  /**
   * The expiry by `performance.now()`, which changes of the system clock don't affect. It stops while the computer sleeps.
   */
  endsAt: number;
};
type Dependencies = ProfileStore & {
  /** Creates the error that asks the user to sign in to this account again. */
  signInRequired: (account: OAuthAccount) => Error;
};
/** Exchanges a refresh token for a new grant. Fails with `RefusedGrant` if the refresh token is no longer valid. */
type Exchange = (refreshToken: string) => Promise<OAuthGrant>;

/**
 * Caches and renews the access tokens of accounts that sign in through the browser. Concurrent requests for an
 * account's token share one refresh. A token belongs to the account as it was stored: if the account was changed or
 * signed in again meanwhile, the result is dropped.
 */
export function createAccessTokens({ load, mutate, signInRequired }: Dependencies) {
  const cache = new Map<string, CachedToken>();
  const refreshes = new Map<string, { account: OAuthAccount; token: Promise<string> }>();

  function remember(account: MailAccount, { accessToken, expiresAt }: OAuthGrant): void {
    for (const [id, entry] of cache) if (remainingLife(entry) <= 0) cache.delete(id);
    const endsAt = performance.now() + expiresAt - Date.now();
    cache.set(account.id, { account, accessToken, expiresAt, endsAt });
  }

  async function renew(account: OAuthAccount, refreshToken: string, exchange: Exchange): Promise<string> {
    const grant = await exchange(refreshToken).catch(async (error: unknown) => {
      if (!(error instanceof RefusedGrant)) throw error;
      cache.delete(account.id);
      await replaceRefreshToken(account, undefined);
      throw signInRequired(account);
    });
    const current = storedOAuthAccount(await load(), account.id);
    if (!current || !hasSameGrant(current, account)) throw signInRequired(account);
    const rotated = grant.refreshToken ?? refreshToken;
    // Cached before the write, because the write may trigger operations that need the token.
    remember({ ...account, oauth: { ...account.oauth, refreshToken: rotated } }, grant);
    if (rotated !== refreshToken) await replaceRefreshToken(account, rotated);
    return grant.accessToken;
  }

  async function replaceRefreshToken(account: OAuthAccount, refreshToken: string | undefined) {
    await changeGrant(account, (oauth) => {
      if (refreshToken) oauth.refreshToken = refreshToken;
      else delete oauth.refreshToken;
    });
  }

  async function changeGrant(account: OAuthAccount, change: (oauth: MailOAuth) => void): Promise<void> {
    await mutate((profile) => {
      const stored = storedOAuthAccount(profile, account.id);
      if (!stored || !hasSameGrant(stored, account)) throw signInRequired(account);
      change(stored.oauth);
    });
  }

  /** Removes a token from the cache. Returns false if it isn't this account's cached token. */
  function dropToken(accountId: string, token: string): boolean {
    return cache.get(accountId)?.accessToken === token && cache.delete(accountId);
  }

  return {
    remember,

    /**
     * Called when the mail server has refused this token. Requests a new one to find out whether the provider still
     * grants access. Fails if the user has to sign in again.
     */
    async refuse(accountId: string, token: string, renewed: () => Promise<string>): Promise<void> {
      const account = storedOAuthAccount(await load(), accountId);
      if (!account) return;
      const { accessToken } = account.oauth;
      if (accessToken !== token) {
        // Several operations may have been refused at the same time.
        if (dropToken(account.id, token) || refreshes.has(account.id)) await renewed();
        return;
      }
      await changeGrant(account, (oauth) => {
        delete oauth.accessToken;
        delete oauth.accessTokenExpiresAt;
      });
      throw signInRequired(account);
    },

    forget(accountId: string): void {
      cache.delete(accountId);
    },

    /** A valid token for the stored account. Must not be called inside a profile change. */
    async accessToken(account: OAuthAccount, exchange: Exchange): Promise<string> {
      const cached = cache.get(account.id);
      const usable = cached && remainingLife(cached) > LEAST_REMAINING_LIFE_MS;
      if (usable && hasSameGrant(cached.account, account)) return cached.accessToken;
      const running = refreshes.get(account.id);
      if (running && hasSameGrant(running.account, account)) return running.token;
      const { refreshToken } = account.oauth;
      if (!refreshToken) throw signInRequired(account);

      const started = { account, token: renew(account, refreshToken, exchange) };
      refreshes.set(account.id, started);
      try {
        return await started.token;
      } finally {
        if (refreshes.get(account.id) === started) refreshes.delete(account.id);
      }
    },
  };
}

function remainingLife({ expiresAt, endsAt }: CachedToken): number {
  return Math.min(expiresAt - Date.now(), endsAt - performance.now());
}

/** The stored account, if it signs in through the browser on this computer. */
export function storedOAuthAccount(profile: ProfileDocument, id: string): OAuthAccount | undefined {
  return profile.accounts.find((account): account is OAuthAccount => account.id === id && isOAuth(account));
}

function isOAuth(account: MailAccount): account is OAuthAccount {
  return account.oauth !== undefined;
}

function hasSameGrant(one: MailAccount, other: MailAccount): boolean {
  return one.provider === other.provider && one.email === other.email && sameJson(one.oauth, other.oauth);
}
