import type { MailAddress } from '../../shared/mail/message.ts';

export const senderNameOf = ({ name, address }: MailAddress) => name || address || 'Неизвестный отправитель';
