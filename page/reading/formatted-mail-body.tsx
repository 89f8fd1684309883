import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { messageKey } from '../model/message-keys.ts';
import { type ExternalImageSource, loadExternalImages } from './external-images.ts';
import type { ShownLetter } from './frame/messages.ts';
import { LetterFrame } from './letter-frame.ts';
import { Loading } from './loading.tsx';
import { MailBodyControls } from './mail-body-controls.tsx';

type Props = {
  /** The letter to show; the same object as long as the letter is the same. Undefined while it is loading. */
  letter: ShownLetter | undefined;
  /** True while the letter is shown as plain text. */
  plain: boolean;
  openLink: (address: string) => void;
  /** Undefined if no pictures may be loaded. */
  externalImages: ExternalImageSource | undefined;
  searchQuery: string;
  /** Switches between the design and the plain text; undefined if there is only text. */
  onToggle: (() => void) | undefined;
  onTooHeavy: () => void;
  onSilent: () => void;
};

/** Shows a letter in a frame without scripts, forms or network. */
export function FormattedMailBody(props: Props) {
  const { letter, plain, externalImages, searchQuery, onToggle } = props;
  const place = useRef<HTMLDivElement>(null);
  const [frame, setFrame] = useState<LetterFrame>();
  const [isDrawn, setDrawn] = useState(false);
  const [hits, setHits] = useState(0);
  const openLink = useEffectEvent(props.openLink);
  const onTooHeavy = useEffectEvent(props.onTooHeavy);
  const onSilent = useEffectEvent(props.onSilent);

  const { accountId, sender, allowForMessage } = externalImages ?? {};
  const allowedKey = allowForMessage && messageKey(allowForMessage);
  const loadsImages = externalImages !== undefined;

  // Closed before React removes the frame, because the removal would look like the end of its process.
  useLayoutEffect(() => {
    if (!place.current) return;
    const opened = new LetterFrame(place.current, {
      openLink: (address) => openLink(address),
      onDrawn: () => setDrawn(true),
      onHits: setHits,
      onTooHeavy: () => onTooHeavy(),
      onSilent: () => onSilent(),
    });
    setFrame(opened);
    return () => opened.close();
  }, []);

  useEffect(() => frame?.search(searchQuery), [frame, searchQuery]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `externalImages` is a new object at every render, so its members are compared
  useEffect(() => {
    if (!frame || !letter) return;
    frame.show(letter);
    const ended = new AbortController();
    if (externalImages && loadsImages) {
      const show = (address: string, image: string) => frame.showPicture(address, image);
      void loadExternalImages(letter.nodes, externalImages, show, ended.signal);
    }
    return () => ended.abort();
  }, [frame, letter, accountId, sender, allowedKey, loadsImages]);

  return (
    <>
      {letter && (
        <MailBodyControls
          plain={plain}
          onToggle={onToggle}
          onJump={hits > 0 ? () => frame?.scrollToFirstHit() : undefined}
        />
      )}
      {!isDrawn && <Loading />}
      <div ref={place} />
    </>
  );
}
