/*
 * Compiles a Gmail search query into a condition on a letter. The query is lower-cased and cut
 * into terms, each term becomes a condition, and a letter is found when all of them hold.
 * Conditions on text share a cache of normalized texts per letter, while labels and times are read
 * from the letter at each check.
 */
import libmime from 'libmime';
import { allParts, headerValue, letterText, readLetter } from './gmail-letter.ts';
import type { GmailMessage } from './gmail-mailbox.ts';

type Condition = (message: GmailMessage) => boolean;

/** The searchable texts, read once for each letter. */
const readTexts = new WeakMap<GmailMessage, ReturnType<typeof readSearched>>();

/**
 * The cache is keyed by the message object and holds nothing that label changes affect, so it
 * stays valid as long as the source isn't replaced. Entries vanish together with their letters.
 */
function searched(message: GmailMessage) {
  const texts = readTexts.get(message) ?? readSearched(message);
  readTexts.set(message, texts);
  return texts;
}

function readSearched({ source }: GmailMessage) {
  const letter = readLetter(source);
  const field = (name: string) => libmime.decodeWords(headerValue(letter.headers, name));
  const [from, to, subject] = [field('From'), field('To'), field('Subject')];
  // An empty filename turns into an empty list, which `flatMap` drops, so what remains are real
  // files.
  const files = allParts(letter).flatMap(({ filename }) => filename || []);
  const all = [from, to, field('Cc'), subject, letterText(letter), ...files].join(' ');
  return {
    from: words(from),
    to: words(to),
    subject: words(subject),
    all: words(all),
    messageId: field('Message-ID').toLowerCase(),
    hasFile: files.length > 0,
  };
}

const labelOf = (name: string) => (name === 'drafts' ? 'DRAFT' : name.toUpperCase());

const operators: Record<string, (value: string) => Condition> = {
  in: (value) => (message) => value === 'anywhere' || message.labelIds.includes(labelOf(value)),
  is: (value) => (message) =>
    value === 'read' ? !message.labelIds.includes('UNREAD') : message.labelIds.includes(labelOf(value)),
  from: (value) => (message) => searched(message).from.includes(words(value)),
  to: (value) => (message) => searched(message).to.includes(words(value)),
  subject: (value) => (message) => searched(message).subject.includes(words(value)),
  // `after` includes its moment and `before` excludes it, so adjoining ranges share no letter.
  after: (value) => (message) => message.internalDate >= momentOf(value),
  before: (value) => (message) => message.internalDate < momentOf(value),
  has: () => (message) => searched(message).hasFile,
  rfc822msgid: (value) => (message) => searched(message).messageId === value,
};

/** Returns the condition for the `q` parameter. All terms must match; a word matches only whole words. */
export function searchCondition(query: string): Condition {
  // A quoted phrase stays in one term with its operator and minus. An empty query has no terms and
  // finds every letter.
  const terms = query.toLowerCase().match(/-?(?:\w+:)?(?:"[^"]*"|[^\s"]+)/g) ?? [];
  const conditions = terms.map(readTerm);
  return (message) => conditions.every((condition) => condition(message));
}

function readTerm(term: string): Condition {
  const [, minus, operator = '', text = ''] = /^(-?)(?:(\w+):)?(.*)$/s.exec(term) ?? [];
  const value = text.replaceAll('"', '');
  // The check for own properties keeps words such as "constructor:" from reaching members
  // inherited from Object.
  const known = Object.hasOwn(operators, operator) ? operators[operator] : undefined;
  // With an unknown operator the prefix is searched as text too: "note:blue" looks for the phrase
  // "note blue".
  const phrase = words(`${operator} ${value}`);
  const condition = known?.(value) ?? ((message) => searched(message).all.includes(phrase));
  return minus ? (message) => !condition(message) : condition;
}

/** Reads a time in seconds since 1970, or a day. */
const momentOf = (value: string) =>
  /^\d{5,}$/.test(value) ? Number(value) * 1000 : Date.parse(value.replaceAll('/', '-'));

/** Joins the words of a text, so that phrases are found but parts of words are not. */
const words = (text: string) => ` ${(text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' ')} `;
