/*
 * Shows the body of a letter in a frame and falls back in steps when that fails. The letter is
 * built from the document's nodes or from the plain text and handed to FormattedMailBody, which
 * reports trouble through callbacks. A letter that is too heavy goes from design to text, and then
 * to a notice alone, while a silent frame leads to the raw text in the page itself. This state is
 * not tied to the letter in the props, so a fresh start for another letter needs a new instance.
 */
import { useMemo, useState } from 'react';
import type { MailDocumentAppearance, MailDocumentNode } from '../../shared/mail/document.ts';
import type { ExternalImageSource } from './external-images.ts';
import { FormattedMailBody } from './formatted-mail-body.tsx';
import type { ShownLetter } from './frame/messages.ts';
import { Loading } from './loading.tsx';
import { plainLetter } from './plain-letter.ts';
import { withTypedLinks } from './written-links.ts';
import './reading.css';

export type MessageBodyProps = {
  /** True while the letter is loading; its frame is prepared meanwhile. */
  loading?: boolean;
  document: MailDocumentNode[] | undefined;
  appearance: MailDocumentAppearance | undefined;
  text: string;
  /** The language of the text, if known. */
  textLanguage?: string;
  openLink: (address: string) => void;
  /** Undefined if no pictures may be loaded. */
  externalImages: ExternalImageSource | undefined;
  searchQuery?: string;
};

export function MessageBody(props: MessageBodyProps) {
  const { loading, document, appearance, text, textLanguage } = props;
  const { openLink, externalImages, searchQuery = '' } = props;
  // An empty node list counts as no document: the text is shown and no toggle is offered.
  const hasDocument = document !== undefined && document.length > 0;
  const [plain, setPlain] = useState(false);
  const [tooHeavy, setTooHeavy] = useState<'design' | 'text'>();
  const [frameFails, setFrameFails] = useState(false);
  const isPlain = plain || !hasDocument;
  // Undefined while loading, so FormattedMailBody is mounted before there is a letter. Memoised so
  // that a new search query does not build the letter again.
  const letter = useMemo((): ShownLetter | undefined => {
    if (loading) return undefined;
    return isPlain
      ? plainLetter(text, textLanguage)
      : { nodes: withTypedLinks(document), appearance, isDesigned: true };
  }, [loading, isPlain, text, textLanguage, document, appearance]);

  // The first call on a designed letter records 'design' and switches to the text. If that is too
  // heavy as well, isPlain is true by then, so the second call records 'text' and no frame is
  // rendered.
  function giveUp() {
    setTooHeavy(isPlain ? 'text' : 'design');
    setPlain(true);
  }

  if (frameFails) {
    return (
      <>
        <p className="status-line letter-warning" role="status">
          Письмо не удалось показать как обычно, поэтому показан только его текст.
        </p>
        {loading ? <Loading /> : <div className="letter-text">{text}</div>}
      </>
    );
  }
  return (
    <>
      {tooHeavy && (
        <p className="status-line letter-warning" role="status">
          {tooHeavy === 'design'
            ? 'Оформление этого письма перегружает компьютер, поэтому показан только текст.'
            : 'Это письмо перегружает компьютер, поэтому его текст не показан.'}
        </p>
      )}
      {tooHeavy !== 'text' && (
        <FormattedMailBody
          // The frame of a letter that was given up disappears with its process, so the next needs a new component.
          key={tooHeavy ?? 'fine'}
          letter={letter}
          plain={isPlain}
          openLink={openLink}
          externalImages={isPlain ? undefined : externalImages}
          searchQuery={searchQuery}
          onToggle={
            hasDocument
              ? () => {
                  setPlain(!plain);
                  // Removes the notice and turns the key back to 'fine', so the design gets
                  // another try in a new component.
                  setTooHeavy(undefined);
                }
              : undefined
          }
          onTooHeavy={giveUp}
          onSilent={() => setFrameFails(true)}
        />
      )}
    </>
  );
}
