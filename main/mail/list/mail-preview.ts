/*
 * Fills in the preview and search snippet of listed messages from the first bytes of one text part
 * per message. withPreviews picks the part with previewPart, requests the beginnings through
 * fetchPreviewParts while the summaries are being built, and joins both by UID. With a matcher,
 * messages whose hit is still unexplained are read a second time under another byte limit, as far
 * as the budget allows. Each text passes through transfer encoding, charset and, for HTML, text
 * extraction before it reaches a callback.
 */
import { setImmediate as otherWork } from 'node:timers/promises';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { MAX_SEARCH_SNIPPET_EXPANSIONS, PREVIEW_BYTES, SEARCH_SNIPPET_BYTES } from '../access/mail-limits.ts';
import type { BodyStructure, FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { encodedLength } from '../letter/base64-text.ts';
import { htmlText } from '../letter/html-text.ts';
import { decodeShortText } from '../letter/letter-text.ts';
import { headerMatches, matchSnippet, normalizeText } from './search-snippet.ts';

const MAX_PREVIEW_LENGTH = 240;

/** How many messages per listing may be read further to show where the search matched. */
export type SnippetBudget = { remaining: number };
export const newSnippetBudget = (): SnippetBudget => ({ remaining: MAX_SEARCH_SNIPPET_EXPANSIONS });

export type PreviewPart = { section: string; type: string; encoding: string; charset: string };
type PartOfMessage = { uid: number; part: PreviewPart };
type OnText = (message: PartOfMessage, text: string, isWhole: boolean) => void;

/**
 * Adds previews to summaries, which are built while the server sends the texts. After a failure, only the missing
 * previews are left out.
 */
export async function withPreviews(
  client: ImapClient,
  rows: readonly FetchedMessage[],
  summarize: () => MessageSummary[],
  matcher: RegExp | null = null,
  budget = newSnippetBudget(),
): Promise<MessageSummary[]> {
  // Messages without a usable text part drop out here and keep the preview that summarize gave
  // them.
  const messages = rows.flatMap(({ uid, bodyStructure }) => {
    const part = previewPart(bodyStructure);
    return part ? [{ uid, part }] : [];
  });
  // Texts are only collected at first, because a summary may not exist yet when its text arrives.
  const beginnings: { message: PartOfMessage; text: string; isWhole: boolean }[] = [];
  // setImmediate puts the synchronous summarizing off to a later turn of the event loop. The
  // fetches below are therefore started first, and the summaries are built while the answers are
  // on their way.
  const [summaries] = await Promise.all([
    otherWork().then(summarize),
    fetchPreviewParts(client, messages, PREVIEW_BYTES, (message, text, isWhole) => {
      beginnings.push({ message, text, isWhole });
    }),
  ]);
  const byUid = new Map(summaries.map((summary) => [summary.uid, summary]));
  const unexplained: PartOfMessage[] = [];
  for (const { message, text, isWhole } of beginnings) {
    const summary = byUid.get(message.uid);
    if (!summary) continue;
    summary.preview = previewOf(text);
    if (!matcher || addSnippet(summary, text, matcher)) continue;
    // Reading further is pointless if the whole part was already searched, or if the subject or an
    // address explains the hit.
    if (!isWhole && !headerMatches(summary, matcher)) unexplained.push(message);
  }
  if (!matcher) return summaries;
  // Higher UIDs were assigned later. With 2 reads remaining and the UIDs 5, 9 and 7, only 9 and 7
  // are read, and the budget drops to 0.
  const newestFirst = unexplained.sort((a, b) => b.uid - a.uid);
  const deeper = newestFirst.slice(0, budget.remaining);
  // Deducted before the request is awaited, so that calls sharing this budget can't spend the same
  // reads twice.
  budget.remaining -= deeper.length;
  // This reads from byte 0 again, so the decoding starts at a clean boundary. Only the snippet is
  // set; the preview stays as it is.
  await fetchPreviewParts(client, deeper, SEARCH_SNIPPET_BYTES, ({ uid }, text) => {
    const summary = byUid.get(uid);
    if (summary) addSnippet(summary, text, matcher);
  });
  return summaries;
}

export function previewOf(text: string): string {
  // Enough for nearly all texts.
  const beginning = normalizeText(text.slice(0, 2 * MAX_PREVIEW_LENGTH));
  // Collapsed white space can leave too little. If 400 line breaks precede the words, the 480
  // characters shrink to 80, so the whole text is normalized instead.
  const preview = beginning.length < MAX_PREVIEW_LENGTH ? normalizeText(text) : beginning;
  return preview.slice(0, MAX_PREVIEW_LENGTH);
}

function addSnippet(summary: MessageSummary, text: string, matcher: RegExp): boolean {
  const snippet = matchSnippet(text, matcher);
  if (snippet !== '') summary.searchSnippet = snippet;
  return snippet !== '';
}

/** Reads the beginning of each part, with one request for all messages that have it at the same place. */
export async function fetchPreviewParts(
  client: ImapClient,
  messages: readonly PartOfMessage[],
  maxLength: number,
  onText: OnText,
): Promise<void> {
  // A request names one section for all its UIDs, so parts at '1' and '1.1' need two requests.
  const groups = Map.groupBy(messages, ({ part }) => part.section);
  // All requests are sent at once, to save round trips.
  const answers = [...groups].map(async ([key, group]) => {
    const uids = group.map(({ uid }) => uid);
    const items = { uid: true, bodyParts: [{ key, start: 0, maxLength }] } as const;
    try {
      return { key, group, rows: await client.fetch(uids, items) };
    } catch {
      // After a cancellation all requests fail at once. Their errors are caught here, because nothing awaits all of them.
      return { key, group, rows: undefined };
    }
  });
  // Texts are delivered group by group in this order, even if a later answer arrives sooner.
  for (const answer of answers) {
    const { key, group, rows } = await answer;
    // The first failed group ends the delivery, also for the groups after it. The call still
    // resolves, so callers keep the texts they already received.
    if (!rows) return;
    const byUid = new Map(group.map((message) => [message.uid, message]));
    for (const { uid, bodyParts } of rows) {
      const message = byUid.get(uid);
      const bytes = bodyParts?.get(key);
      // Fewer bytes than requested mean that the part has ended. Exactly maxLength bytes count as
      // cut, because more could follow.
      if (message && bytes) onText(message, await partText(bytes, message.part), bytes.length < maxLength);
    }
  }
}

/** Plain text is preferred to HTML, regardless of their order. */
export function previewPart(structure: BodyStructure | undefined): PreviewPart | undefined {
  const part = textPart(structure);
  const section = part?.part ?? '1';
  // The section becomes the key of the fetch request, so only numbers joined by dots pass, such as
  // '2.1'. A structure without a part number is read as '1'.
  if (!part || !/^\d+(\.\d+)*$/.test(section)) return undefined;
  return {
    section,
    type: part.type,
    encoding: part.encoding?.toLowerCase() ?? '',
    charset: part.parameters?.charset ?? '',
  };
}

function textPart(part: BodyStructure | undefined): BodyStructure | undefined {
  if (!part || part.disposition?.toLowerCase() === 'attachment') return undefined;
  if (part.type === 'text/plain') return part;
  // Each child offers at most one candidate, and an attachment is skipped with everything inside
  // it. For an HTML child followed by a plain one, the second candidate wins.
  const choices = (part.childNodes ?? []).flatMap((child) => textPart(child) ?? []);
  const plain = choices.find(({ type }) => type === 'text/plain');
  return plain ?? choices[0] ?? (part.type === 'text/html' ? part : undefined);
}

async function partText(bytes: Buffer, { type, encoding, charset }: PreviewPart): Promise<string> {
  // Bytes after the length that encodedLength finds are kept as unencoded text and joined on a new
  // line, instead of being run through the base64 decoder.
  const end = encoding === 'base64' ? encodedLength(bytes) : bytes.length;
  const pieces = [transferDecoded(bytes.subarray(0, end), encoding), bytes.subarray(end)];
  const written = pieces.filter(({ length }) => length > 0);
  const text = written.map((piece) => decodeShortText(piece, charset)).join('\n');
  return type === 'text/html' ? htmlText(text) : text;
}

function transferDecoded(bytes: Buffer, encoding: string): Buffer {
  // In latin1 each byte is one character, so the conversion loses nothing. Node's decoder skips
  // line breaks and accepts an end that was cut off.
  if (encoding === 'base64') return Buffer.from(bytes.toString('latin1'), 'base64');
  if (encoding !== 'quoted-printable') return bytes;
  // Removes soft line breaks, and also an escape that the byte limit cut in half: 'abc=D' becomes
  // 'abc'.
  const text = bytes.toString('latin1').replace(/=[ \t]*\r?\n|=.?$/g, '');
  const octet = (_: string, hex: string) => String.fromCharCode(Number.parseInt(hex, 16));
  // Escapes become bytes, not letters, so that the charset is applied afterwards: '=D0=90' gives
  // two bytes, which are one 'А' in UTF-8.
  return Buffer.from(text.replace(/=([0-9a-f]{2})/gi, octet), 'latin1');
}
