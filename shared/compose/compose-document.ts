export const COMPOSE_TEXT_TYPES = [
  'paragraph',
  'heading1',
  'heading2',
  'heading3',
  'heading4',
  'heading5',
  'heading6',
  'quote',
  'callout',
  'code',
  'preformatted',
  'bold',
  'italic',
  'underline',
  'strike',
  'highlight',
  'small',
  'superscript',
  'subscript',
] as const;
export const COMPOSE_LINK_TYPES = ['link', 'button', 'image', 'video', 'audio', 'file'] as const;

export type ComposeTextType = (typeof COMPOSE_TEXT_TYPES)[number];
export type ComposeLinkType = (typeof COMPOSE_LINK_TYPES)[number];

/** One block of a composed letter. */
export type ComposeBlock =
  | { type: ComposeTextType; text: string }
  | { type: ComposeLinkType; text: string; url: string }
  | { type: 'divider' }
  | { type: 'bulleted-list' | 'numbered-list' | 'columns'; items: string[] }
  | { type: 'checklist'; items: { text: string; checked: boolean }[] }
  | { type: 'table'; rows: string[][] }
  | { type: 'definition-list'; items: { term: string; definition: string }[] }
  | { type: 'details'; title: string; text: string };

export type ComposeBlockType = ComposeBlock['type'];
export type ComposeDocument = { blocks: ComposeBlock[] };

/** Longest text of one field, of a whole document and of the plain text made from it, in UTF-16 code units. */
export const COMPOSE_TEXT_MAX = 500_000;
