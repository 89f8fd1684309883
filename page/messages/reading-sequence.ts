import type { MessageSummary } from '../../shared/mail/message.ts';

/** Messages opened from a group of unread ones: they stay in its reading sequence after they were read. */
export type RetainedMessages = { view: string; group: string; messages: MessageSummary[] };

/** The step to a next message that must be fetched first. */
export type AutoAdvance = {
  view: string;
  group: string;
  anchor: string;
  readRevision: number;
  visited: ReadonlySet<string>;
  status: 'ready' | 'loading' | 'interrupted' | 'failed';
};
