import { Fragment, type ReactNode, useMemo } from 'react';
import { HighlightedText } from '../kit/highlighted-text.tsx';

type Props = { text: string; query: string; openLink: (address: string) => void };

/** A plain text whose web addresses can be followed, with its search hits marked. */
export function LinkedText({ text, query, openLink }: Props): ReactNode {
  const parts = useMemo(() => splitAtAddresses(text), [text]);
  const marked = (part: string) => <HighlightedText text={part} query={query} />;
  return parts.map((part, index) => {
    // Every second part is an address.
    return index % 2 === 1 ? (
      <a
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts have nothing but their place
        key={index}
        href={part}
        onClick={(event) => {
          event.preventDefault();
          openLink(part);
        }}
      >
        {marked(part)}
      </a>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts have nothing but their place
      <Fragment key={index}>{marked(part)}</Fragment>
    );
  });
}

/** Text and addresses by turns, beginning and ending with text. */
function splitAtAddresses(text: string): string[] {
  const parts: string[] = [];
  let position = 0;
  for (const found of text.matchAll(/\bhttps?:\/\/[^\s<>"«»“”]+/gi)) {
    const address = withoutSentenceEnd(found[0]);
    parts.push(text.slice(position, found.index), address);
    position = found.index + address.length;
  }
  return [...parts, text.slice(position)];
}

/** A full stop behind an address belongs to the sentence, and so does a bracket that was not opened in it. */
function withoutSentenceEnd(address: string): string {
  const marks = address.includes('(') ? ".,;:!?'*" : ".,;:!?'*)]";
  let end = address.length;
  while (marks.includes(address.charAt(end - 1))) end -= 1;
  return address.slice(0, end);
}
