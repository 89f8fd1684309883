import { isMailAddress } from '../mail/mail-address.ts';

/** The addresses in a recipient field. Names beside them, as other programs copy them, are left out. */
export function recipientAddresses(text: string): string[] {
  return text
    .replaceAll(/"[^"]*"/g, '')
    .split(/[,;\n]/)
    .map((entry) => (/<([^<>]*)>/.exec(entry)?.[1] ?? entry).trim())
    .filter((address) => address !== '');
}

/** The first address of a recipient field that is none, and what to say of it. */
export function wrongRecipient(text: string): { address: string; problem: string } | undefined {
  const address = recipientAddresses(text).find((candidate) => !isMailAddress(candidate));
  return address === undefined ? undefined : { address, problem: `Проверьте адрес «${address}».` };
}
