import type { AttachmentInfo, MailAddress, MessageSummary } from './message.ts';

export type LayoutAttributes = Record<string, string>;

const names = (list: string): ReadonlySet<string> => new Set(list.split(' '));

/** The allowed elements of a letter, besides links and pictures. */
export const LETTER_TAGS = names(
  'abbr address b blockquote br caption center code col colgroup dd del div dl dt em figcaption figure font ' +
    'footer h1 h2 h3 h4 h5 h6 header hr i ins li main mark ol p pre s section small span strong sub sup table ' +
    'tbody td tfoot th thead tr u ul wbr',
);
export const LETTER_ATTRIBUTES = names(
  'align bgcolor border cellpadding cellspacing class color dir face height id lang rowspan scope size start ' +
    'style valign width',
);

/** One node of a received HTML body after everything unsafe was removed. */
export type MailDocumentNode =
  | string
  | { tag: string; children: MailDocumentNode[]; span?: number; attributes?: LayoutAttributes }
  | { link: string; children: MailDocumentNode[]; attributes?: LayoutAttributes }
  | { image: string; alt: string; attributes?: LayoutAttributes }
  | { remoteImage: string; alt: string; attributes?: LayoutAttributes };

export type MailDocumentAppearance = { html?: LayoutAttributes; body?: LayoutAttributes; styles?: string[] };
export type MailDocument = { document: MailDocumentNode[]; documentAppearance?: MailDocumentAppearance };

/** A message as returned for reading. The page never receives raw HTML. */
export type FormattedMessage = MessageSummary &
  Partial<MailDocument> & {
    text: string;
    replyTo: MailAddress[];
    inReplyTo: string;
    references: string[];
    attachments: AttachmentInfo[];
  };
