import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react';
import { COMPOSE_TEXT_MAX } from '../../../shared/compose/compose-document.ts';

type Props = Omit<ComponentProps<'textarea'>, 'value' | 'defaultValue' | 'onChange' | 'onInput'> & {
  text: string;
  onText: (text: string) => void;
};

/** Hebrew and Arabic text changes its font at every space. In the system's font, layout is three times as fast. */
const RIGHT_TO_LEFT_WORD = /[\u0590-\u08ff]+/g;
const MANY_WORDS = 1_000;

/** The text field of a letter without blocks. */
export function PlainTextField({ text, onText, ...props }: Props) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [initial] = useState(text);
  const [hasSystemFont] = useState(() => (text.match(RIGHT_TO_LEFT_WORD)?.length ?? 0) > MANY_WORDS);
  // An uncontrolled field: React would read and compare the whole text several times per key press. The value is set
  // only when the text changed from outside.
  const known = useRef(text);
  useLayoutEffect(() => {
    if (field.current && known.current !== text) field.current.value = text;
    known.current = text;
  }, [text]);
  return (
    <textarea
      {...props}
      ref={field}
      className="plain-text"
      data-system-font={hasSystemFont || undefined}
      aria-label="Текст письма"
      placeholder="Напишите что-нибудь хорошее…"
      maxLength={COMPOSE_TEXT_MAX}
      defaultValue={initial}
      onInput={(event) => {
        known.current = event.currentTarget.value;
        onText(known.current);
      }}
    />
  );
}
