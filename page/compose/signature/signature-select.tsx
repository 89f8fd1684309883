import type { SignatureTemplate } from '../../../shared/compose/signature.ts';

const DEFAULT = 'auto';
const NONE = 'none';

type Props = {
  /** The list is named by `label`, or by a label on the screen that belongs to `id`. */
  label?: string;
  id?: string;
  /** Nothing for the default, null for no signature. */
  choice: string | null | undefined;
  defaultLabel: string;
  templates: readonly SignatureTemplate[];
  disabled?: boolean;
  onChange: (choice: string | null | undefined) => void;
};

export function SignatureSelect(props: Props) {
  const { label, id, choice, defaultLabel, templates, disabled, onChange } = props;
  const isForeign = typeof choice === 'string' && !templates.some(({ id }) => id === choice);
  return (
    <select
      id={id}
      aria-label={label}
      value={choice === undefined ? DEFAULT : (choice ?? NONE)}
      disabled={disabled}
      onChange={({ target: { value } }) =>
        onChange(value === DEFAULT ? undefined : value === NONE ? null : value)
      }
    >
      <option value={DEFAULT}>{defaultLabel}</option>
      <option value={NONE}>Без подписи</option>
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
