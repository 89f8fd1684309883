/*
 * Answers the routes by which a person imports contacts from an address book at a provider. A
 * start stores a pending attempt under a new id and returns an address for the consent. The
 * callback passed to `consents.ask` later settles that same attempt, which the client follows by
 * asking for it by id. The contacts are picked at the start but handed out only once the attempt
 * is ready.
 */
import { isText, oneOf, Refusal, readForm } from '../stand-ins/forms.ts';
import type { Consents } from './browser-consent.ts';
import type { Chapter } from './chapter.ts';
import { newToken, perUser, type User } from './users.ts';

const ATTEMPT_MS = 10 * 60 * 1000;

type Preview = { contacts: { name: string; email: string }[]; skipped: number; duplicates: number };
type Attempt = { expiresAt: number; status: 'pending' | 'denied' | 'ready'; preview: Preview };

const nobody = (): Preview => ({ contacts: [], skipped: 0, duplicates: 0 });

/** The person's address books at the providers. Tests fill them. */
export const providerContacts = perUser(() => ({ google: nobody(), microsoft: nobody() }));
/** The imports that have begun and were not deleted. */
export const contactAttempts = perUser(() => new Map<string, Attempt>());

type Dependencies = { now: () => number; consents: Consents };

export function contactImportChapter({ now, consents }: Dependencies): Chapter {
  function attemptOf(user: User, id = ''): Attempt {
    const attempt = contactAttempts(user).get(id);
    if (!attempt) throw new Refusal(404, 'contacts_provider_invalid');
    return attempt;
  }
  return {
    malformedCode: 'contacts_provider_invalid',
    signedIn: {
      'GET /v1/contacts/import/providers': () => ({ providers: ['google', 'microsoft'] }),

      'POST /v1/contacts/import/start'({ user, body }) {
        const form = readForm(body, { syncOwner: isText, provider: oneOf('google', 'microsoft') });
        if (form.syncOwner !== user.id) throw new Refusal(409, 'contacts_provider_owner_changed');
        const id = newToken();
        const preview = providerContacts(user)[form.provider];
        const attempt: Attempt = { expiresAt: now() + ATTEMPT_MS, status: 'pending', preview };
        contactAttempts(user).set(id, attempt);
        // The callback changes the very object that the map holds, so the next request for the
        // attempt sees the decision. If the attempt was deleted meanwhile, no route finds that
        // object any more.
        const authorizeUrl = consents.ask(form.provider, (agrees) => {
          attempt.status = agrees ? 'ready' : 'denied';
        });
        return { id, expiresAt: attempt.expiresAt, authorizeUrl };
      },

      'GET /v1/contacts/import/attempts/{id}'({ user, params }) {
        const { status, expiresAt, preview } = attemptOf(user, params.id);
        // The time outweighs the status: an attempt begun at 0 is expired from 600,000 ms on, even
        // if the person has agreed. Expiry is worked out per request and leaves the stored attempt
        // as it is.
        if (expiresAt <= now()) return { status: 'expired' };
        return status === 'ready' ? { status, preview } : { status };
      },

      'DELETE /v1/contacts/import/attempts/{id}'({ user, params }) {
        // Called for its refusal alone: a second deletion gets a 404 instead of passing as a
        // success.
        attemptOf(user, params.id);
        contactAttempts(user).delete(params.id ?? '');
      },
    },
  };
}
