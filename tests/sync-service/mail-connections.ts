/*
 * Answers requests about a user's connected mailboxes: it lists them with the service's abilities,
 * disconnects them and lends access tokens. Connections and logins live in the stores of
 * `connections.ts`, while the grants last lent are kept here for as long as the chapter exists.
 * Requests about one mailbox first look it up with the client's `methodEpoch`, so that an outdated
 * client is stopped before anything changes.
 */
import { createHash } from 'node:crypto';
import { isRevision, isSha256, MalformedRequest, readForm } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import {
  changeStatus,
  knownConnection,
  mailConnections,
  mailLogins,
  requireConnected,
} from './connections.ts';
import { CLIENT_IDS, type MailSettings, profileFingerprint, type TokenGrant } from './mail-settings.ts';

/** The connected mailboxes, the possible ones, and tokens for mailboxes that clients read themselves. */
export function mailConnectionsChapter(now: () => number, settings: MailSettings): Chapter {
  // The last grant by connection id.
  const lent = new Map<string, TokenGrant>();

  return {
    signedIn: {
      'GET /v1/mail-connections'({ user }) {
        const { providers, domains, translationLanguages: languages } = settings;
        const fingerprints = Object.entries(domains).map(([domain, servers]) => [
          domain,
          profileFingerprint(domain, servers),
        ]);
        // Abilities that are switched off become `undefined`, which JSON leaves out, so clients
        // see those members only when they apply.
        return {
          providers,
          ownerId: user.id,
          connections: [...mailConnections(user).values()],
          imapDomains: Object.keys(domains),
          imapProfileFingerprints: Object.fromEntries(fingerprints),
          personalImap: settings.personalImap || undefined,
          outlookWorkEnabled: settings.outlookWorkEnabled || undefined,
          mailReminders: settings.mailReminders || undefined,
          batchImapEnrollment: settings.batchImapEnrollment || undefined,
          mailTranslation: languages.length > 0 ? { languages } : undefined,
          ...Object.fromEntries(providers.map((provider) => [`${provider}ClientId`, CLIENT_IDS[provider]])),
        };
      },

      'DELETE /v1/mail-connections/{id}'({ user, params, body }) {
        // A DELETE request may come without a body, which counts as an empty form.
        const { methodEpoch } = readForm(body ?? {}, {}, { methodEpoch: isRevision });
        const connection = knownConnection(user, params.id, methodEpoch);
        // The connection stays in the list with its new status; only its login is removed.
        changeStatus(connection, 'disconnected');
        mailLogins(user).delete(connection.id);
        return { connection };
      },

      'POST /v1/mail-connections/{id}/access-token'({ user, params, body }) {
        const form = readForm(body, {}, { methodEpoch: isRevision, rejectedAccessTokenHash: isSha256 });
        const connection = knownConnection(user, params.id, form.methodEpoch);
        if (connection.provider === 'yandex' || connection.provider === 'custom') {
          throw new MalformedRequest('nobody is lent a token for this mailbox');
        }
        requireConnected(connection);
        const last = lent.get(connection.id);
        // Without a hash in the form this is false. The hash of an older token than the last one
        // does not match either, so the client simply gets the last one.
        const isRefused = last && hashOf(last.accessToken) === form.rejectedAccessTokenHash;
        // A token is reused only while it expires later than now; one that expires at this very
        // moment is replaced.
        const grant =
          last && !isRefused && last.expiresAt > now() ? last : settings.lendToken(connection.email);
        lent.set(connection.id, grant);
        return grant;
      },
    },
  };
}

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex');
