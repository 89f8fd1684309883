import { isRecord, type JsonRecord } from '../records.ts';
import { isLowerCaseUuid } from '../text.ts';
import { UserError } from '../user-error.ts';

export type SignatureBlock =
  | { type: 'text'; text: string; style: 'normal' | 'bold' | 'italic' }
  | { type: 'link'; text: string; href: string }
  | { type: 'image'; mimeType: 'image/png' | 'image/jpeg'; content: string; alt: string };

export type SignatureTemplate = { id: string; name: string; blocks: SignatureBlock[] };

export type AccountSignatureFields = {
  /** If missing, the account's groups decide; null means no signature. */
  templateId?: string | null;
  title: string;
  website: string;
  personalUrl: string;
};

export type SignatureSettings = {
  templates: SignatureTemplate[];
  accounts: Record<string, AccountSignatureFields>;
  groups: Record<string, string>;
};
export type RevisedSignatureSettings = SignatureSettings & { revision: string };

/** The signature of one message, with all variables filled in. */
export type MessageSignature = {
  /** Missing if the default was used; null if the user wants no signature. */
  choice?: string | null;
  blocks: SignatureBlock[];
};

/** The variables that a template may contain in double braces. Their values come from the sending account. */
export const SIGNATURE_VARIABLES = ['email', 'displayName', 'title', 'website', 'personalUrl'] as const;
export const SIGNATURE_VARIABLE = new RegExp(`\\{\\{(${SIGNATURE_VARIABLES.join('|')})\\}\\}`, 'g');
export const SIGNATURE_IMAGE_MAX_BYTES = 48 * 1024;
export const MAX_SIGNATURE_TEMPLATES = 20;
export const MAX_SIGNATURE_BLOCKS = 12;
export const MAX_SIGNATURE_IMAGES = 2;
/** The maximum lengths of a template's name and texts, of a picture's description and of an account's fields. */
export const SIGNATURE_LENGTHS = { name: 80, text: 1_000, alt: 160, title: 160, address: 500 };

const MAX_SETTINGS_BYTES = 192 * 1024;
/** The longest possible text: a template full of the shortest variable, each replaced by the longest value. */
const MAX_RESOLVED_TEXT = Math.ceil(SIGNATURE_LENGTHS.text / '{{email}}'.length) * SIGNATURE_LENGTHS.address;
const IMAGE_STARTS = { 'image/png': '\x89PNG\r\n\x1a\n', 'image/jpeg': '\xff\xd8\xff' };

/** Returns whether a signature may link to this web or mail address. */
export function isSignatureUrl(value: string): boolean {
  if (!/^(?:https?:\/\/|mailto:)[^\s\u0000-\u001f]+$/i.test(value)) return false;
  const url = URL.parse(value);
  if (!url || url.username || url.password) return false;
  return (url.protocol === 'mailto:' ? url.pathname : url.host) !== '';
}

/** Undefined stays undefined. */
export function normalizeMessageSignature(value: unknown): MessageSignature | undefined {
  if (value === undefined) return undefined;
  const { choice, blocks } = readObject(value);
  if (choice !== undefined && choice !== null && !isLowerCaseUuid(choice)) throw malformed();
  return { ...(choice !== undefined && { choice }), blocks: readBlocks(blocks, false) };
}

/** Undefined means no templates. The entries are sorted, so that equal settings give equal JSON. */
export function normalizeSignatureSettings(value: unknown): SignatureSettings {
  if (value === undefined) return { templates: [], accounts: {}, groups: {} };
  const source = readObject(value);
  if (!Array.isArray(source.templates) || source.templates.length > MAX_SIGNATURE_TEMPLATES) {
    throw new UserError('Можно сохранить до 20 шаблонов подписей.');
  }
  const templates = source.templates.map(readTemplate);
  const readTemplateId = templateIdIn(templates);
  const settings = {
    templates,
    accounts: readMap(source.accounts, (entry) => readAccountFields(entry, readTemplateId)),
    groups: readMap(source.groups, readTemplateId),
  };
  if (new TextEncoder().encode(JSON.stringify(settings)).length > MAX_SETTINGS_BYTES) {
    throw new UserError('Общий размер подписей превышает 192 КБ. Уменьшите или удалите изображения.');
  }
  return settings;
}

/** Leaves out choices of signatures that aren't there: another computer has deleted them, or has yet to send them. */
export function withoutMissing<Settings extends SignatureSettings>(settings: Settings): Settings {
  // Other versions may have left out something.
  const { templates = [], accounts = {}, groups = {} } = settings;
  const ids = new Set<unknown>(templates.map((template) => template?.id));
  const isMissing = (id: unknown) => typeof id === 'string' && !ids.has(id);
  const present = (fields: AccountSignatureFields): AccountSignatureFields => {
    if (!isMissing(fields?.templateId)) return fields;
    const { templateId: _, ...others } = fields;
    return others;
  };
  return {
    ...settings,
    accounts: Object.fromEntries(Object.entries(accounts).map(([id, fields]) => [id, present(fields)])),
    groups: Object.fromEntries(Object.entries(groups).filter(([, id]) => !isMissing(id))),
  };
}

function templateIdIn(templates: readonly SignatureTemplate[]): (id: unknown) => string {
  const ids = new Set<unknown>(templates.map(({ id }) => id));
  if (ids.size !== templates.length) throw malformed();
  return (id) => {
    if (typeof id !== 'string' || !ids.has(id)) throw malformed();
    return id;
  };
}

function readTemplate(value: unknown): SignatureTemplate {
  const template = readObject(value);
  const name = readText(template.name, SIGNATURE_LENGTHS.name);
  if (!isLowerCaseUuid(template.id) || name === '') throw malformed();
  const blocks = readBlocks(template.blocks, true);
  if (blocks.every((block) => block.type === 'text' && block.text === '')) throw malformed();
  return { id: template.id, name, blocks };
}

function readAccountFields(value: unknown, readTemplateId: (id: unknown) => string): AccountSignatureFields {
  const { templateId, title = '', website = '', personalUrl = '' } = readObject(value);
  const fields = {
    title: readText(title, SIGNATURE_LENGTHS.title),
    website: readText(website, SIGNATURE_LENGTHS.address),
    personalUrl: readText(personalUrl, SIGNATURE_LENGTHS.address),
  };
  for (const address of [fields.website, fields.personalUrl]) {
    if (address && !(/^https?:/i.test(address) && isSignatureUrl(address))) {
      throw new UserError('Укажите полный адрес сайта и личной ссылки, начиная с https:// или http://.');
    }
  }
  if (templateId === undefined) return fields;
  return { templateId: templateId === null ? null : readTemplateId(templateId), ...fields };
}

function readBlocks(value: unknown, isTemplate: boolean): SignatureBlock[] {
  if (!Array.isArray(value) || value.length > MAX_SIGNATURE_BLOCKS) throw malformed();
  const blocks = value.map((block) => readBlock(readObject(block), isTemplate));
  if (blocks.filter(({ type }) => type === 'image').length > MAX_SIGNATURE_IMAGES) throw malformed();
  return blocks;
}

function readBlock(block: JsonRecord, isTemplate: boolean): SignatureBlock {
  const maxLength = isTemplate ? SIGNATURE_LENGTHS.text : MAX_RESOLVED_TEXT;
  const { type, style, mimeType } = block;
  if (type === 'text' && (style === 'normal' || style === 'bold' || style === 'italic')) {
    return { type, text: readText(block.text, maxLength), style };
  }
  if (type === 'link') {
    const link = {
      type,
      text: readText(block.text, maxLength),
      href: readText(block.href, maxLength),
    } as const;
    if (isTemplate ? isTemplateUrl(link.href) : isSignatureUrl(link.href)) return link;
    throw new UserError(
      'Для ссылки укажите адрес https://, http://, mailto: либо переменную сайта или личной ссылки.',
    );
  }
  if (type === 'image' && (mimeType === 'image/png' || mimeType === 'image/jpeg')) {
    return {
      type,
      mimeType,
      content: readImage(block.content, mimeType),
      alt: readText(block.alt, SIGNATURE_LENGTHS.alt),
    };
  }
  throw malformed();
}

/** Variables may stand for a host name, and those of the two web addresses for a whole address. */
function isTemplateUrl(href: string): boolean {
  if (href === '{{website}}' || href === '{{personalUrl}}') return true;
  return isSignatureUrl(href.replace(SIGNATURE_VARIABLE, 'example.com'));
}

function readImage(value: unknown, mimeType: keyof typeof IMAGE_STARTS): string {
  const content = readText(value, Number.POSITIVE_INFINITY);
  const isSmall = content.length <= Math.ceil(SIGNATURE_IMAGE_MAX_BYTES / 3) * 4;
  if (isSmall && decodeBase64(content).startsWith(IMAGE_STARTS[mimeType])) return content;
  throw new UserError('Изображение подписи должно быть файлом PNG или JPEG размером до 48 КБ.');
}

/** Returns one character per byte; empty unless the text is canonical Base64. */
function decodeBase64(content: string): string {
  try {
    const bytes = atob(content);
    return btoa(bytes) === content ? bytes : '';
  } catch {
    return '';
  }
}

function readMap<Entry>(value: unknown, readEntry: (entry: unknown) => Entry): Record<string, Entry> {
  const keys = Object.keys(readObject(value)).sort();
  if (keys.some((key) => key === '' || key.length > 128 || key.includes('\0') || key !== key.trim())) {
    throw malformed();
  }
  return Object.fromEntries(keys.map((key) => [key, readEntry(readObject(value)[key])]));
}

function readText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string' || value.length > maxLength || value.includes('\0')) throw malformed();
  return value.trim();
}

function readObject(value: unknown): JsonRecord {
  if (!isRecord(value)) throw malformed();
  return value;
}

const malformed = () => new UserError('Проверьте поля и формат подписи.');
