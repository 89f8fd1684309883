import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

/** The open letter: first with the list's data, then complete. */
export type OpenMessage = MessageSummary & Partial<FormattedMessage>;
