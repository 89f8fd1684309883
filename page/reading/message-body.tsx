import { memo, useMemo, useRef, useState } from 'react';
import type { MailDocumentAppearance, MailDocumentNode } from '../../shared/mail/document.ts';
import { searchHitRanges } from '../kit/search-hits.ts';
import type { ExternalImageSource } from './external-images.ts';
import { FormattedMailBody } from './formatted-mail-body.tsx';
import { LinkedText } from './linked-text.tsx';
import { MailBodyControls } from './mail-body-controls.tsx';
import './reading.css';

export type MessageBodyProps = {
  document: MailDocumentNode[] | undefined;
  appearance: MailDocumentAppearance | undefined;
  text: string;
  openLink: (address: string) => void;
  /** Absent: no image is loaded. */
  externalImages: ExternalImageSource | undefined;
  searchQuery?: string;
};

export function MessageBody(props: MessageBodyProps) {
  const { document, appearance, text, openLink, externalImages, searchQuery = '' } = props;
  const [plain, setPlain] = useState(false);
  const hasDocument = document !== undefined && document.length > 0;
  if (hasDocument && !plain) {
    return (
      <FormattedMailBody
        nodes={document}
        appearance={appearance}
        openLink={openLink}
        externalImages={externalImages}
        searchQuery={searchQuery}
        onToggle={() => setPlain(true)}
      />
    );
  }
  return (
    <PlainBody
      text={text}
      query={searchQuery}
      openLink={openLink}
      onToggle={hasDocument ? () => setPlain(false) : undefined}
    />
  );
}

const LINES_PER_PART = 500;

/** The browser lays out only the parts that are near: a long log in one piece would stop the window for seconds. */
function textParts(text: string): { part: string; lines: number }[] {
  const lines = text.split('\n');
  return Array.from({ length: Math.ceil(lines.length / LINES_PER_PART) }, (_, index) => {
    const own = lines.slice(index * LINES_PER_PART, (index + 1) * LINES_PER_PART);
    // The last line end of a block is not shown.
    return { part: `${own.join('\n')}\n`, lines: own.length };
  });
}

type PlainTextProps = Pick<MessageBodyProps, 'text' | 'openLink'> & { query: string };

function PlainBody({ onToggle, ...letter }: PlainTextProps & { onToggle: (() => void) | undefined }) {
  const { text, query } = letter;
  const body = useRef<HTMLDivElement>(null);
  const hasHits = useMemo(() => searchHitRanges(text, query).length > 0, [text, query]);
  const jump = () => body.current?.querySelector('.search-match')?.scrollIntoView({ block: 'center' });
  return (
    <>
      <MailBodyControls plain onToggle={onToggle} onJump={hasHits ? jump : undefined} />
      <div ref={body} className="plain-letter">
        <PlainText {...letter} />
      </div>
    </>
  );
}

/** Every change of the window draws the reader anew, which mustn't wait for a long text. */
const PlainText = memo(function PlainText({ text, query, openLink }: PlainTextProps) {
  return textParts(text).map(({ part, lines }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other name
    <div key={index} style={{ containIntrinsicBlockSize: `auto ${lines}lh` }}>
      <LinkedText text={part} query={query} openLink={openLink} />
    </div>
  ));
});
