import type { Chapter } from './chapter.ts';
import { historyEndpoints } from './gmail-changes.ts';
import { labelEndpoints } from './gmail-labels.ts';
import type { GmailMailbox } from './gmail-mailbox.ts';
import { messageEndpoints } from './gmail-messages.ts';
import { type SentLetter, sendingEndpoints } from './gmail-sending.ts';
import { GMAIL_SCOPE } from './grants.ts';
import type { Pages } from './pages.ts';

/** The context of a Gmail endpoint besides the request; the mailbox is that of the access token. */
export type GmailCall = { mailbox: GmailMailbox; pages: Pages; deliver: (letter: SentLetter) => void };

export const gmailChapter: Chapter<GmailCall> = {
  base: 'https://gmail.googleapis.com/gmail/v1/users/me',
  scopes: [GMAIL_SCOPE],
  endpoints: {
    'GET /profile': {
      units: 1,
      reply: { emailAddress: true, historyId: true, messagesTotal: true },
      answer: ({ mailbox: { email, history, messages } }) => ({
        emailAddress: email,
        historyId: String(history.current()),
        messagesTotal: messages.size,
      }),
    },
    ...labelEndpoints,
    ...messageEndpoints,
    ...historyEndpoints,
    ...sendingEndpoints,
  },
};
