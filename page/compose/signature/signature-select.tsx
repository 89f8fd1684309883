/*
 * Offers the signature templates in a select, together with a default entry and an entry for no
 * signature. Option values are strings, so the choices undefined and null are swapped for marker
 * strings on the way in and swapped back in onChange.
 */
import type { SignatureTemplate } from '../../../shared/compose/signature.ts';

/**
 * These two markers share the value space with template ids, so no template may have either of
 * them as its id.
 */
const SIGNATURE_CHOICE_DEFAULT = 'auto';
const SIGNATURE_CHOICE_NONE = 'none';

type Props = {
  /** The name of the list. Without it, a `<label>` for `id` names it. */
  label?: string;
  id?: string;
  /** Undefined stands for the default, null for no signature. */
  choice: string | null | undefined;
  defaultLabel: string;
  templates: readonly SignatureTemplate[];
  disabled?: boolean;
  onChange: (choice: string | null | undefined) => void;
};

export function SignatureSelect(props: Props) {
  const { label, id, choice, defaultLabel, templates, disabled, onChange } = props;
  // True for a string that matches no listed template. It then gets an option of its own, as the
  // select would otherwise have none for its current value.
  const isForeign = typeof choice === 'string' && !templates.some(({ id }) => id === choice);
  return (
    <select
      id={id}
      aria-label={label}
      value={choice === undefined ? SIGNATURE_CHOICE_DEFAULT : (choice ?? SIGNATURE_CHOICE_NONE)}
      disabled={disabled}
      onChange={({ target: { value } }) =>
        onChange(
          value === SIGNATURE_CHOICE_DEFAULT ? undefined : value === SIGNATURE_CHOICE_NONE ? null : value,
        )
      }
    >
      <option value={SIGNATURE_CHOICE_DEFAULT}>{defaultLabel}</option>
      <option value={SIGNATURE_CHOICE_NONE}>Без подписи</option>
      <TemplateOptions templates={templates} />
      {isForeign && <option value={choice}>Подпись из черновика</option>}
    </select>
  );
}

export const TemplateOptions = ({ templates }: Pick<Props, 'templates'>) =>
  templates.map(({ id, name }) => (
    <option key={id} value={id}>
      {name || 'Новая подпись'}
    </option>
  ));
