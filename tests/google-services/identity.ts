import { createHash } from 'node:crypto';
import type { Chapter } from './chapter.ts';
import type { Grant } from './grants.ts';
import { EMAIL_SCOPE } from './sign-in.ts';

type IdentityCall = { grant: Grant };

/** Returns a number of 21 digits, which identifies the account. */
const accountId = (email: string) =>
  `1${BigInt(`0x${createHash('sha256').update(email).digest('hex')}`)
    .toString()
    .slice(0, 20)}`;

/** Returns the signed-in person, in Google's two forms. */
export const identityChapters: Chapter<IdentityCall>[] = [
  {
    base: 'https://openidconnect.googleapis.com',
    scopes: ['openid'],
    endpoints: {
      'GET /v1/userinfo': {
        reply: { sub: true, email: true, email_verified: true },
        answer: ({ grant: { email } }) => ({ sub: accountId(email), email, email_verified: true }),
      },
    },
  },
  {
    base: 'https://www.googleapis.com',
    scopes: [EMAIL_SCOPE],
    endpoints: {
      'GET /oauth2/v2/userinfo': {
        reply: { id: true, email: true, verified_email: true },
        answer: ({ grant: { email } }) => ({ id: accountId(email), email, verified_email: true }),
      },
    },
  },
];
