/*
 * Supplies the controls and prop types from which the fields of one block of a letter are put
 * together. Values come in through props and changes go out through callbacks, so nothing here
 * keeps state. The text area passes on the plain string, not the event.
 */
import { Plus, X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { COMPOSE_TEXT_MAX, type ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { IconButton } from '../../kit/icon-button.tsx';

/** What the editor adds to the field in which blocks are named and left. */
export type PrimaryProps = Omit<ComponentProps<'textarea'>, 'value' | 'onChange' | 'children'> & {
  'data-primary': true;
};

export type FieldProps = {
  label: string;
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  rows?: number;
  disabled: boolean;
  primary?: PrimaryProps | undefined;
};

/** A field that is as high as its text. */
export function ComposeBlockInput({ label, value, onChange, primary, ...rest }: FieldProps) {
  // The order of the spreads counts. A caller's rows replaces the 1, while label, limit and value
  // come after the caller's props. The primary props come last, but their type leaves out value
  // and onChange.
  return (
    <textarea
      rows={1}
      {...rest}
      aria-label={label}
      maxLength={COMPOSE_TEXT_MAX}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      {...primary}
    />
  );
}

export type BlockFieldsProps<Block extends ComposeBlock = ComposeBlock> = {
  block: Block;
  disabled: boolean;
  primary: PrimaryProps;
  onChange: (block: ComposeBlock) => void;
};
/**
 * Picks the members of the union whose type tag fits. A member whose tag covers several types is
 * picked only if Type covers all of them.
 */
export type BlockOf<Type extends ComposeBlock['type']> = Extract<ComposeBlock, { type: Type }>;
/** A list or columns. */
export type ItemsBlock = Extract<ComposeBlock, { items: string[] }>;

export type ButtonProps = { label: string; disabled: boolean; onClick: () => void };

export const AddButton = ({ label, disabled, onClick }: ButtonProps) => (
  <button type="button" className="block-add" disabled={disabled} data-adds onClick={onClick}>
    <Plus />
    {label}
  </button>
);

export const RemoveButton = ({
  label,
  disabled,
  onClick,
  icon = <X />,
}: ButtonProps & { icon?: ReactNode }) => (
  <IconButton label={label} className="small" disabled={disabled} onClick={onClick}>
    {icon}
  </IconButton>
);
