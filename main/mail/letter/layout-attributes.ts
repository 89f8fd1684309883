import { type LayoutAttributes, LETTER_ATTRIBUTES } from '../../../shared/mail/document.ts';

export type Attributes = Record<string, string>;

/** An image of one pixel shows nothing and only reports to the sender that the letter was opened. */
export function isOnePixel({ style = '', ...attributes }: Attributes): boolean {
  return ['width', 'height'].every((side) => {
    const [, size = attributes[side]] =
      new RegExp(`(?:^|[;\\s])${side}\\s*:\\s*([^;]*)`, 'i').exec(style) ?? [];
    return /^\s*[01](?:px)?\s*$/i.test(size ?? '');
  });
}

/** Converts the old `text` attribute to a style. Without it, the text could have the colour of its background. */
export function withTextColor({ text = '', ...source }: Attributes): Attributes {
  const [, digits, name] = /^\s*(?:#?([\da-f]{6}|[\da-f]{3})|([a-z]{3,20}))\s*$/i.exec(text) ?? [];
  const color = digits ? `#${digits}` : name;
  return color ? { ...source, style: `color:${color};${source.style ?? ''}` } : source;
}

export function layoutAttributes(source: Attributes): { attributes: LayoutAttributes } | undefined {
  const kept = Array.from(LETTER_ATTRIBUTES, (name) => [name, source[name]] as const).filter(
    (entry): entry is [string, string] => Boolean(entry[1]) && (entry[1]?.length ?? 0) <= 4_096,
  );
  return kept.length > 0 ? { attributes: Object.fromEntries(kept) } : undefined;
}
