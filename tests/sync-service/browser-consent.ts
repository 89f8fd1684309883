import { randomUUID } from 'node:crypto';

/** The provider's own pages, where a person lets the service in. */
const SIGN_IN_PAGES = {
  google: 'https://accounts.google.com/o/oauth2/v2/auth',
  microsoft: 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize',
};

/** Sign-in pages that the service sent someone to, and who waits for the answer given there. */
export function createConsents() {
  const waiting = new Map<string, (agrees: boolean) => void>();
  return {
    /** The address to open in the browser. */
    ask(provider: keyof typeof SIGN_IN_PAGES, onAnswer: (agrees: boolean) => void): string {
      const state = randomUUID();
      waiting.set(state, onAnswer);
      return `${SIGN_IN_PAGES[provider]}?${new URLSearchParams({ response_type: 'code', state })}`;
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
