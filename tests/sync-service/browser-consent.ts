import { randomUUID } from 'node:crypto';

/** The provider's own pages, where a person lets the service in. */
const SIGN_IN_PAGES = {
  google: 'https://accounts.google.com/o/oauth2/v2/auth',
  microsoft: 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize',
  gmail: 'https://accounts.google.com/o/oauth2/v2/auth',
  yandex: 'https://oauth.yandex.ru/authorize',
  outlook: 'https://login.microsoftonline.com/consumers/oauth2/v2.0/authorize',
  'outlook-work': 'https://login.microsoftonline.com/organizations/oauth2/v2.0/authorize',
};

/** Sign-in pages that the service sent someone to, and who waits for the answer given there. */
export function createConsents() {
  const waiting = new Map<string, (agrees: boolean) => void>();
  return {
    /** The address to open in the browser, which leads back to `redirectUri` in the end. */
    ask(page: keyof typeof SIGN_IN_PAGES, onAnswer: (agrees: boolean) => void, redirectUri?: string): string {
      const state = randomUUID();
      waiting.set(state, onAnswer);
      const query = new URLSearchParams({ response_type: 'code', state });
      if (redirectUri) query.set('redirect_uri', redirectUri);
      return `${SIGN_IN_PAGES[page]}?${query}`;
    },
    /** What the person does on the page at `address`. False when the service sent nobody there. */
    answerSignInPage(address: string, agrees = true): boolean {
      const state = URL.parse(address)?.searchParams.get('state') ?? '';
      waiting.get(state)?.(agrees);
      return waiting.delete(state);
    },
  };
}
export type Consents = ReturnType<typeof createConsents>;
