/*
 * Splits typed text into guest addresses and rejects the whole text with a `UserError` if one is
 * malformed or repeated, or if there are too many.
 */
import { UserError } from '../../../shared/user-error.ts';

const MAX_INVITEES = 20;
const SEPARATORS = /[\s,;]+/;

/**
 * Separators alone do not count: ', ' splits into two empty strings, which gives false.
 */
export const hasInvitees = (text: string): boolean => text.split(SEPARATORS).some(Boolean);

/** The distinct addresses in a text, without the user's own, who is the host. */
export function parseAttendeeEmails(text: string, ownAddress: string | undefined): string[] {
  const addresses = text.toLowerCase().split(SEPARATORS).filter(Boolean);
  const isAddress = (address: string) =>
    address.length <= 254 && /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/.test(address);
  if (addresses.length > MAX_INVITEES || !addresses.every(isAddress)) {
    throw new UserError(
      'Укажите до 20 адресов электронной почты. Разделяйте адреса запятыми или переносами строки.',
    );
  }
  // Two distinct guests and the own address make a set of 3, which is 2 + 1. A repeat or the own
  // address among them makes it smaller.
  if (new Set([...addresses, ownAddress?.toLowerCase() ?? '']).size !== addresses.length + 1) {
    throw new UserError('Уберите повторяющиеся адреса и адрес подключённого аккаунта Google.');
  }
  return addresses;
}
