import type { MailAddress } from '../../shared/mail/message.ts';

/** What a sender is called: by the name, else by the address; some letters have neither. */
export const senderNameOf = ({ name, address }: MailAddress) => name || address || 'Неизвестный отправитель';
