import type { MailDocumentNode } from '../../shared/mail/document.ts';
import { breakLongLines } from '../kit/lists/long-lines.ts';
import type { ShownLetter } from './frame/messages.ts';
import { withLinks } from './written-links.ts';

const LINES_PER_PART = 500;
const CHARACTERS_PER_PART = 20_000;

/** Turns plain text into a letter with links for its web addresses. */
export function plainLetter(text: string, language?: string): ShownLetter {
  return {
    nodes: textParts(text),
    appearance: {
      ...(language && { body: { lang: language, dir: 'auto' } }),
      // The reading direction of each line follows from its letters alone.
      styles: ['body { max-width: 76ch; white-space: pre-wrap } div { unicode-bidi: plaintext }'],
    },
    isDesigned: false,
  };
}

/** The browser lays out only parts near the visible area; a long log in one piece would take seconds. */
function textParts(text: string): MailDocumentNode[] {
  const parts: MailDocumentNode[] = [];
  let lines: string[] = [];
  let length = 0;
  const endPart = () => {
    const style = `content-visibility: auto; contain-intrinsic-block-size: auto ${lines.length}lh`;
    // The last line break of a block is not shown.
    parts.push({ tag: 'div', children: withLinks(`${lines.join('\n')}\n`), attributes: { style } });
    lines = [];
    length = 0;
  };
  for (const line of breakLongLines(text)) {
    if (lines.length === LINES_PER_PART || length + line.length > CHARACTERS_PER_PART) endPart();
    lines.push(line);
    length += line.length;
  }
  endPart();
  return parts;
}
