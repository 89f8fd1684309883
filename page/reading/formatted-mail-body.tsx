import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { MailDocumentAppearance, MailDocumentNode } from '../../shared/mail/document.ts';
import { offers } from '../kit/bridge.ts';
import { messageKey } from '../model/message-keys.ts';
import { type ExternalImageSource, loadExternalImages } from './external-images.ts';
import { keepFrameFitting } from './frame-height.ts';
import { forwardFrameKeys } from './frame-keys.ts';
import { keepFrameLook } from './frame-look.ts';
import { markSearchHits, scrollToFirstMatch } from './frame-search.ts';
import {
  buildMailNode,
  fillLetter,
  type ImagePlaceholder,
  readerDocumentTemplate,
} from './letter-document.ts';
import { MailBodyControls } from './mail-body-controls.tsx';

type Props = {
  nodes: MailDocumentNode[];
  appearance: MailDocumentAppearance | undefined;
  openLink: (address: string) => void;
  /** Absent: no picture is loaded. */
  externalImages: ExternalImageSource | undefined;
  searchQuery: string;
  /** Shows the plain text instead. */
  onToggle: () => void;
};

/** A letter as its sender designed it, in a frame without scripts, forms or a way to the network. */
export function FormattedMailBody(props: Props) {
  const { nodes, appearance, externalImages, searchQuery, onToggle } = props;
  const frame = useRef<HTMLIFrameElement>(null);
  const [letter, setLetter] = useState<Document>();
  const [hits, setHits] = useState<readonly Range[]>([]);
  const openLink = useEffectEvent(props.openLink);

  const { accountId, sender, allowForMessage } = externalImages ?? {};
  const allowedKey = allowForMessage && messageKey(allowForMessage);
  const loadsImages = externalImages !== undefined && offers('loadExternalMailImage');

  // biome-ignore lint/correctness/useExhaustiveDependencies: the source of the pictures is new at every render, but rarely different
  useEffect(() => {
    if (!letter || !frame.current) return;
    const ended = new AbortController();
    const placeholders: ImagePlaceholder[] = [];
    const content = nodes.map((node) =>
      buildMailNode(letter, node, (address) => openLink(address), placeholders),
    );
    const empty = fillLetter(letter, content, appearance);
    const endLook = keepFrameLook(frame.current, letter);
    const endFitting = keepFrameFitting(frame.current, letter);
    forwardFrameKeys(frame.current, letter, ended.signal);
    if (externalImages && loadsImages) {
      void loadExternalImages(letter, placeholders, externalImages, ended.signal);
    }
    return () => {
      ended.abort();
      endFitting();
      endLook();
      empty();
    };
  }, [letter, nodes, appearance, accountId, sender, allowedKey, loadsImages]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: hits are places in what the effect above has built
  useEffect(() => {
    if (letter) setHits(markSearchHits(letter, searchQuery));
  }, [letter, nodes, appearance, accountId, sender, allowedKey, loadsImages, searchQuery]);

  return (
    <>
      <MailBodyControls
        plain={false}
        onToggle={onToggle}
        onJump={hits.length > 0 ? () => frame.current && scrollToFirstMatch(frame.current, hits) : undefined}
      />
      <iframe
        ref={frame}
        className="mail-frame"
        title="Содержимое письма"
        sandbox="allow-same-origin"
        srcDoc={readerDocumentTemplate}
        onLoad={() => {
          const loaded = frame.current?.contentDocument;
          if (loaded?.URL === 'about:srcdoc') setLetter(loaded);
        }}
      />
    </>
  );
}
