import { randomUUID } from 'node:crypto';

/** The providers' pages where a person gives the service access. */
const SIGN_IN_PAGES = {
  google: 'https://accounts.google.com/o/oauth2/v2/auth',
  microsoft: 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize',
  gmail: 'https://accounts.google.com/o/oauth2/v2/auth',
  yandex: 'https://oauth.yandex.ru/authorize',
  outlook: 'https://login.microsoftonline.com/consumers/oauth2/v2.0/authorize',
  'outlook-work': 'https://login.microsoftonline.com/organizations/oauth2/v2.0/authorize',
};

/** The sign-in pages that the service has opened, with the callbacks that wait for their answers. */
export function createConsents() {
  const waiting = new Map<string, (agrees: boolean) => void>();
  return {
    /** Returns the address for the browser, which finally redirects to `redirectUri`. */
    ask(page: keyof typeof SIGN_IN_PAGES, onAnswer: (agrees: boolean) => void, redirectUri?: string): string {
      const state = randomUUID();
      waiting.set(state, onAnswer);
      const query = new URLSearchParams({ response_type: 'code', state });
      if (redirectUri) query.set('redirect_uri', redirectUri);
      return `${SIGN_IN_PAGES[page]}?${query}`;
    },
    /** Answers the page at `address` for the person. False if the service didn't open it. */
    answerSignInPage(address: string, agrees = true): boolean {
      const state = URL.parse(address)?.searchParams.get('state') ?? '';
      waiting.get(state)?.(agrees);
      return waiting.delete(state);
    },
  };
}
export type Consents = ReturnType<typeof createConsents>;
