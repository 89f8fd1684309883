const plural = new Intl.PluralRules('ru');
const timeOfDay = new Intl.DateTimeFormat('ru', { hour: '2-digit', minute: '2-digit' });
const dayAndMonth = new Intl.DateTimeFormat('ru', { day: 'numeric', month: 'short' });

/** The number with the form of the word that Russian wants after it: 1 письмо, 3 письма, 5 писем. */
export function pluralRu(count: number, one: string, few: string, many: string): string {
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = { one, few };
  return `${count} ${forms[plural.select(count)] ?? many}`;
}

/** The time for a date of today, else day and month; empty for a date that can't be read. */
export function formatListDate(date: string, now = new Date()): string {
  const moment = new Date(date);
  if (Number.isNaN(moment.getTime())) return '';
  const today = moment.toDateString() === now.toDateString();
  return (today ? timeOfDay : dayAndMonth).format(moment);
}

export function formatAttachmentSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} Б`;
  if (bytes < 1_048_576) return `${Math.ceil(bytes / 1024)} КБ`;
  return `${(bytes / 1_048_576).toFixed(1)} МБ`;
}

/** One or two letters for the avatar of an account, a group or a sender without an emoji. Quotes don't count. */
export function accountInitials(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2);
  const initials = words.map((word) => /[\p{L}\p{N}]/u.exec(word)?.[0] ?? [...word][0] ?? '').join('');
  return initials.toUpperCase() || 'M';
}
