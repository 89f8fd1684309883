import { readStoredJson, store } from '../kit/process/page-storage.ts';

export type EmojiEntry = { value: string; label: string; group: number; search: string };

type SourceEmoji = { unicode: string; label: string; tags?: string[]; group?: number };

/** The groups of Unicode. Group 2 has only parts of emoji, such as skin tones. */
export const EMOJI_CATEGORIES = [
  { id: 'recent', label: 'Недавние', groups: [] },
  { id: 'people', label: 'Люди и эмоции', groups: [0, 1] },
  { id: 'nature', label: 'Животные и природа', groups: [3] },
  { id: 'food', label: 'Еда и напитки', groups: [4] },
  { id: 'travel', label: 'Путешествия и места', groups: [5] },
  { id: 'activities', label: 'Спорт и занятия', groups: [6] },
  { id: 'objects', label: 'Предметы', groups: [7] },
  { id: 'symbols', label: 'Символы', groups: [8] },
  { id: 'flags', label: 'Флаги', groups: [9] },
] as const satisfies { id: string; label: string; groups: number[] }[];
export type EmojiCategory = (typeof EMOJI_CATEGORIES)[number]['id'];

export const EMOJI_PLACEHOLDER = 'Вставьте эмодзи или нажмите Win + .';

const PARTS_GROUP = 2;
const RECENT_EMOJI_LIMIT = 24;
const RECENT_EMOJI_STORAGE_KEY = 'velmora-recent-emoji';
// These characters are drawn as pictures anyway. With the selector, one emoji would have two spellings.
const NEEDLESS_SELECTOR = /(?<=\p{Emoji_Presentation})\uFE0F/gu;
/** The ranges where Unicode adds new emoji. Measuring all emoji would take ten times as long. */
const NEWEST = /[\u{1F6D5}-\u{1F6DF}\u{1FA70}-\u{1FAFF}]/u;
const UNKNOWN = '\u{1F8FF}';

/** The names are loaded only for the picker. */
export async function loadEmojiCatalog(): Promise<EmojiEntry[]> {
  const { default: records } = await import('emojibase-data/ru/compact.json');
  return buildEmojiCatalog(records as SourceEmoji[]);
}

function buildEmojiCatalog(records: readonly SourceEmoji[]): EmojiEntry[] {
  const widthOf = createTextMeasure();
  const missing = widthOf(UNKNOWN);
  // Emoji that this computer's fonts lack would be empty boxes, so they are left out.
  const isSeen = (emoji: string) => !NEWEST.test(emoji) || widthOf(emoji) !== missing;
  return records.flatMap(({ unicode, label, tags = [], group }) => {
    if (group === undefined || group === PARTS_GROUP || !isSeen(unicode)) return [];
    const value = unicode.replace(NEEDLESS_SELECTOR, '');
    return {
      value,
      label: label.charAt(0).toLocaleUpperCase('ru') + label.slice(1),
      group,
      search: normalizeEmojiSearch([value, label, ...tags].join(' ')),
    };
  });
}

export function createTextMeasure(): (text: string) => number | undefined {
  const context = new OffscreenCanvas(1, 1).getContext('2d');
  return (text) => context?.measureText(text).width;
}

/** People often type «е» for «ё». */
function normalizeEmojiSearch(text: string): string {
  return text.toLocaleLowerCase('ru').replaceAll('ё', 'е');
}

export function emojiSearchTerms(search: string): string[] {
  return normalizeEmojiSearch(search).split(/\s+/).filter(Boolean);
}

/** The emoji that match every word of the search, or without a search those of the category. */
export function findEmoji(
  catalog: readonly EmojiEntry[],
  search: string,
  category: EmojiCategory,
  recent: readonly string[],
): EmojiEntry[] {
  const terms = emojiSearchTerms(search);
  if (terms.length > 0) return catalog.filter((entry) => terms.every((term) => entry.search.includes(term)));
  if (category === 'recent') {
    return recent.flatMap((value) => catalog.find((entry) => entry.value === value) ?? []);
  }
  const groups: readonly number[] = EMOJI_CATEGORIES.find(({ id }) => id === category)?.groups ?? [];
  return catalog.filter(({ group }) => groups.includes(group));
}

/** The last chosen emoji, newest first. */
export function loadRecentEmoji(): string[] {
  const stored = readStoredJson(RECENT_EMOJI_STORAGE_KEY);
  const texts = Array.isArray(stored) ? stored.filter((value) => typeof value === 'string') : [];
  return texts.slice(0, RECENT_EMOJI_LIMIT);
}

export function rememberEmoji(recent: readonly string[], emoji: string): string[] {
  const kept = [emoji, ...recent.filter((value) => value !== emoji)].slice(0, RECENT_EMOJI_LIMIT);
  store(RECENT_EMOJI_STORAGE_KEY, JSON.stringify(kept));
  return kept;
}
