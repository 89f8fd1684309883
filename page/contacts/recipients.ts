export const RECIPIENT_TARGETS = [
  { target: 'to', label: 'Кому' },
  { target: 'cc', label: 'Копия' },
  { target: 'bcc', label: 'Скрытая копия' },
] as const;
export type RecipientTarget = (typeof RECIPIENT_TARGETS)[number]['target'];

const MAX_ADDRESSES = 100;

/** The field's text with all addresses that no field has yet, and their number. */
export function appendRecipients(
  fields: Record<RecipientTarget, string>,
  target: RecipientTarget,
  addresses: readonly string[],
): { added: number; value: string } {
  const known = new Set(
    RECIPIENT_TARGETS.flatMap((field) => addressesOf(fields[field.target].toLowerCase())),
  );
  const text = fields[target];
  const added: string[] = [];
  for (const address of addresses) {
    const key = address.trim().toLowerCase();
    if (!known.has(key)) added.push(address);
    known.add(key);
  }
  if (added.length === 0) return { added: 0, value: text };
  if (addressesOf(text).length + added.length > MAX_ADDRESSES) {
    throw new Error('В одно поле можно добавить до 100 адресов.');
  }
  const isComplete = text.trim() === '' || /[,;]\s*$/.test(text);
  const joint = isComplete ? (/\S$/.test(text) ? ' ' : '') : ', ';
  return { added: added.length, value: text + joint + added.join(', ') };
}

const addressesOf = (text: string) =>
  text
    .split(/[,;]/)
    .map((part) => part.trim())
    .filter(Boolean);
