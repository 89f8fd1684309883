import { isDeepStrictEqual } from 'node:util';
import type { MailAccount, MailOAuth, OAuthAccount } from '../../../shared/accounts/account.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { type OAuthGrant, RefusedGrant } from './token-endpoint.ts';

/** A token is not handed out so late that it ends during the operation it is for. */
const LEAST_REMAINING_LIFE_MS = 60_000;

type CachedToken = {
  account: MailAccount;
  accessToken: string;
  expiresAt: number;
  /** When it expires by `performance.now()`, which stands still while the computer sleeps, but nobody sets back. */
  endsAt: number;
};
type Dependencies = ProfileStore & {
  /** The failure that sends the user to the sign-in of this account. */
  signInRequired: (account: OAuthAccount) => Error;
};
/** Gets a new grant for a refresh token; fails with `RefusedGrant` when the token is worth nothing any more. */
type Exchange = (refreshToken: string) => Promise<OAuthGrant>;

/**
 * Keeps the access tokens of browser-connected accounts in memory and renews them. However many operations ask for
 * an account's token at once, they share one request. Tokens belong to the account as it was stored: a result that
 * arrives after the account was changed or signed in again is dropped.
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
    // Remembered before the write, for the account as it will be stored: whoever that write wakes finds the token.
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

  /** Another token is used from now on. False when this one was not handed out for the account. */
  function dropToken(accountId: string, token: string): boolean {
    return cache.get(accountId)?.accessToken === token && cache.delete(accountId);
  }

  return {
    remember,

    /**
     * The mail server has refused this token: whether the access still lasts, the provider tells when it is asked for
     * another. Fails when only a new sign-in helps.
     */
    async refuse(account: OAuthAccount, token: string, renewed: () => Promise<string>): Promise<void> {
      const { accessToken } = account.oauth;
      if (accessToken !== token) {
        // Several operations may have been refused together.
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

    /** A usable token of the account as it is stored now. Never asked for inside a change of the profile. */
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

/** The stored account, when it is one that signs in through the browser on this computer. */
export function storedOAuthAccount(profile: ProfileDocument, id: string): OAuthAccount | undefined {
  return profile.accounts.find((account): account is OAuthAccount => account.id === id && isOAuth(account));
}

function isOAuth(account: MailAccount): account is OAuthAccount {
  return account.oauth !== undefined;
}

function hasSameGrant(one: MailAccount, other: MailAccount): boolean {
  return (
    one.provider === other.provider && one.email === other.email && isDeepStrictEqual(one.oauth, other.oauth)
  );
}
