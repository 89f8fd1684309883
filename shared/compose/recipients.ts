/** The addresses in a recipient field. Names beside them, as other programs copy them, are left out. */
export function recipientAddresses(text: string): string[] {
  return text
    .replaceAll(/"[^"]*"/g, '')
    .split(/[,;\n]/)
    .map((entry) => (/<([^<>]*)>/.exec(entry)?.[1] ?? entry).trim())
    .filter((address) => address !== '');
}

export const wrongAddressText = (address: string) => `Проверьте адрес «${address}».`;

export const isMailAddress = (text: string): boolean =>
  text.length <= 320 && /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/.test(text);
