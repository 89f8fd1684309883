import { validateAccount } from '../../main/accounts/mail-account.ts';
import { createGmail } from '../../main/gmail/gmail.ts';
import { createSecretsInMemory } from '../secrets-in-memory.ts';
import { createGoogleServices } from './google-services.ts';

/** Creates a mailbox, for which the sync service hands out tokens, and the program that reads it. */
export function openGmail(options?: Parameters<typeof createGoogleServices>[0] & { indexFile?: string }) {
  const google = createGoogleServices(options);
  const mailbox = google.addMailbox('anna@gmail.com');
  const account = validateAccount({
    id: 'anna',
    provider: 'gmail',
    email: mailbox.email,
    oauth: { clientId: '7000-x.apps.googleusercontent.com' },
    cloudConnection: {
      id: '00000000-0000-4000-8000-000000000001',
      ownerId: 'anna',
      status: 'connected',
      revision: 1,
    },
  });
  const refusedTokens: string[] = [];
  const lent: string[] = [];
  const gmail = createGmail({
    async fetchImpl(...request) {
      const reply = await google.fetch(...request);
      // Throws for malformed requests. Gmail would only refuse them, and some refusals also have an ordinary meaning.
      if (google.malformed.length > 0) throw new Error(google.malformed.join('\n'));
      return reply;
    },
    secrets: createSecretsInMemory(),
    indexFile: options?.indexFile ?? ':memory:',
    async getAccessToken() {
      const { accessToken } = google.lendToken(mailbox.email);
      lent.push(accessToken);
      return accessToken;
    },
    rejectAccessToken: async (_account, token) => refusedTokens.push(token),
  });
  return { google, mailbox, account, ...gmail, lent, refusedTokens };
}
