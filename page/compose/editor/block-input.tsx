/*
 * Supplies the textarea and the prop types that block fields are built from. The textarea is
 * controlled: typed text shows only once the parent passes it back as value.
 */
import { COMPOSE_TEXT_MAX, type ComposeBlock } from '../../../shared/compose/compose-document.ts';

type FieldProps = {
  label: string;
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  rows?: number;
  disabled: boolean;
};

/** A text field that grows with its text. */
export function ComposeBlockInput({ label, value, onChange, ...rest }: FieldProps) {
  // The default of one row stands before the spread, so that a caller's rows replaces it.
  return (
    <textarea
      rows={1}
      {...rest}
      aria-label={label}
      maxLength={COMPOSE_TEXT_MAX}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

export type BlockFieldsProps<Block extends ComposeBlock = ComposeBlock> = {
  block: Block;
  disabled: boolean;
  /** True for the first block of the letter. */
  isFirst: boolean;
  onChange: (block: ComposeBlock) => void;
};
export type BlockOf<Type extends ComposeBlock['type']> = Extract<ComposeBlock, { type: Type }>;
