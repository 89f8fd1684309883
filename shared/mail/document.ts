import type { AttachmentInfo, MailAddress, MessageSummary } from './message.ts';

export type LayoutAttributes = Record<string, string>;

/** One piece of a received HTML body after everything unsafe was dropped. */
export type MailDocumentNode =
  | string
  | { tag: string; children: MailDocumentNode[]; span?: number; attributes?: LayoutAttributes }
  | { link: string; children: MailDocumentNode[]; attributes?: LayoutAttributes }
  | { image: string; alt: string; attributes?: LayoutAttributes }
  | { remoteImage: string; alt: string; attributes?: LayoutAttributes };

export type MailDocumentAppearance = { html?: LayoutAttributes; body?: LayoutAttributes; styles?: string[] };
export type MailDocument = { document: MailDocumentNode[]; documentAppearance?: MailDocumentAppearance };

/** A message as reading answers it. The page never receives raw HTML. */
export type FormattedMessage = MessageSummary &
  Partial<MailDocument> & {
    text: string;
    replyTo: MailAddress[];
    inReplyTo: string;
    references: string[];
    attachments: AttachmentInfo[];
  };
