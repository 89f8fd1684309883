import type { ServerConfig } from '../../../shared/accounts/presets.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { isLimit, refusalOf } from '../../kit/mail-refusal.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { serverAddress, tlsMode } from '../service/connection-test.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { ownCopyOf } from './own-copy.ts';

/** How much of the letter the server may have received. */
export type HandedOver = 'nothing' | 'a part' | 'all';

/** The letter may have been delivered: the server received all of it but never answered. */
export class UnconfirmedDelivery extends UserError {}

/**
 * Describes in one sentence which step of the sending failed. The server's own text is left out, because it may
 * contain the password. `handedOver` is absent if unknown.
 */
export function smtpSendError(account: DirectAccount, error: unknown, handedOver?: HandedOver): UserError {
  const { smtp } = account;
  const failure = readFailure(account, error, handedOver);
  const { stage, reason } = STAGES.find(({ when }) => when(failure)) ?? UNKNOWN;
  const explained = typeof reason === 'string' ? reason : reason(account);
  const reply = failure.isRefusal ? ` Код SMTP ${failure.replyCode}.` : '';
  const message = `SMTP ${serverAddress(smtp)} (${tlsMode(smtp)}), этап «${stage}». ${explained}${reply}`;
  // Only retried if the server has received nothing. A server that disconnects in the middle may do so every time,
  // and a large letter would be sent over and over.
  const isUnreached = handedOver === 'nothing' && isNetworkFailure(failure);
  const options = { code: 'MAIL_SMTP_SEND', cause: error };
  if (stage === UNCONFIRMED) return new UnconfirmedDelivery(message, options);
  return isUnreached ? new UnreachedServer(message, options) : new UserError(message, options);
}

type Failure = ReturnType<typeof readFailure>;

function readFailure({ oauth }: DirectAccount, error: unknown, handedOver?: HandedOver) {
  const { code, originalCode, command, timeoutType, responseCode, message } = isRecord(error) ? error : {};
  const codes = [code, originalCode].filter((value) => typeof value === 'string');
  const replyCode = Number(responseCode);
  return {
    handedOver,
    hasBrowserSignIn: Boolean(oauth),
    code: typeof code === 'string' ? code : undefined,
    command: String(command ?? ''),
    timeoutType,
    replyCode,
    isRefusal: replyCode >= 400 && replyCode <= 599,
    isPassing: refusalOf(error) === 'for now',
    text: error instanceof Error ? error.message : String(message ?? ''),
    hasCode: (pattern: RegExp) => codes.some((value) => pattern.test(value)),
  };
}

/** Whether the network failed, not the sign-in, the encryption or the server's own checks. */
function isNetworkFailure({ isRefusal, command, hasCode }: Failure): boolean {
  if (isRefusal || /^(?:AUTH|STARTTLS)/.test(command) || hasCode(/CERT|SIGNED|ISSUER|SSL|TLS/)) return false;
  return hasCode(
    /^(?:ENOTFOUND|EAI_AGAIN|ENODATA|EDNS|ETIMEDOUT|ESOCKET|EPIPE|E(?:HOST|NET)\w+|ECONN\w+|EADDRNOTAVAIL)$/,
  );
}

const UNCONFIRMED = 'подтверждение отправки';

type Stage = {
  when: (failure: Failure) => boolean;
  stage: string;
  reason: string | ((account: DirectAccount) => string);
};
const UNKNOWN = {
  stage: 'отправка',
  reason: 'Не удалось завершить отправку. Сверьте настройки SMTP с администратором.',
};

/** The steps of the sending. The first one that matches has failed. */
const STAGES: readonly Stage[] = [
  {
    when: ({ handedOver, isRefusal }) => handedOver === 'all' && !isRefusal,
    stage: UNCONFIRMED,
    reason: unconfirmedAdvice,
  },
  {
    when: ({ hasCode }) => hasCode(/^(?:ENOTFOUND|EAI_AGAIN|ENODATA|EDNS)$/),
    stage: 'поиск сервера',
    reason: 'Не удалось найти SMTP-сервер по имени. Проверьте адрес, рабочую сеть или VPN.',
  },
  {
    when: ({ timeoutType, code, text }) =>
      timeoutType === 'GREETING_TIMEOUT' ||
      (code === 'ETIMEDOUT' && /^Greeting never received[.!]?$/i.test(text)),
    stage: 'приветствие',
    reason:
      'TCP-соединение открыто, но SMTP-сервер не прислал приветствие. Уточните у администратора порт и режим шифрования.',
  },
  {
    when: ({ command, code, text }) =>
      command === 'GREETING' ||
      (code === 'EPROTOCOL' && /^Invalid greeting[.!]?\s*(?:response=|:|$)/i.test(text)),
    stage: 'приветствие',
    reason: 'Сервер не открыл SMTP-сеанс. Уточните у администратора порт и режим шифрования.',
  },
  {
    when: ({ hasCode }) => hasCode(/CERT|SELF_SIGNED|UNABLE_TO_VERIFY|UNABLE_TO_GET_ISSUER/),
    stage: 'проверка сертификата',
    reason:
      'Не удалось проверить сертификат SMTP-сервера. Уточните имя сервера и настройки доверия у администратора.',
  },
  {
    when: ({ command, timeoutType, hasCode }) =>
      command === 'STARTTLS' || timeoutType === 'UPGRADE_TIMEOUT' || hasCode(/^(?:ETLS$|ERR_SSL_|ERR_TLS_)/),
    stage: 'шифрование',
    reason: ({ smtp }) => tlsAdvice(smtp),
  },
  {
    when: ({ isRefusal, text }) => isRefusal && isLimit(text),
    stage: 'лимит отправки',
    reason: 'Почтовый сервер временно ограничил отправку. Повторите позже.',
  },
  {
    when: ({ code, isPassing }) => code === 'EAUTH' && isPassing,
    stage: 'авторизация',
    reason: 'Сервер временно не принимает вход. Повторите позже, пароль менять не нужно.',
  },
  {
    when: (failure) => isSignIn(failure) && failure.hasBrowserSignIn,
    stage: 'авторизация',
    reason:
      'Не удалось подтвердить вход. Проверьте разрешения на отправку или войдите в аккаунт через браузер снова.',
  },
  {
    when: isSignIn,
    stage: 'авторизация',
    reason: 'Не удалось войти на SMTP-сервер. Проверьте имя пользователя, пароль и разрешение на отправку.',
  },
  {
    when: ({ command, code, isRefusal }) => command === 'MAIL FROM' && code === 'EMESSAGE' && !isRefusal,
    stage: 'отправитель',
    reason: 'Письмо превышает допустимый размер для этого сервера.',
  },
  {
    when: ({ command }) => command === 'MAIL FROM',
    stage: 'отправитель',
    reason: 'Сервер не принял отправителя. Проверьте разрешение на отправку с этого адреса.',
  },
  {
    when: ({ command }) => command === 'RCPT TO',
    stage: 'получатели',
    reason: 'Сервер не принял получателей. Проверьте адреса и правила отправки.',
  },
  {
    when: ({ command, isRefusal, replyCode }) => command === 'DATA' && isRefusal && replyCode < 500,
    stage: 'передача письма',
    reason: 'Сервер временно не принял письмо.',
  },
  {
    when: ({ command, isRefusal }) => command === 'DATA' && isRefusal,
    stage: 'передача письма',
    reason: 'Сервер отклонил письмо.',
  },
  {
    when: ({ isRefusal, replyCode }) => isRefusal && replyCode < 500,
    stage: 'SMTP-сеанс',
    reason: 'Сервер временно отклонил SMTP-операцию.',
  },
  {
    when: ({ command, isRefusal }) => command === 'EHLO' || command === 'HELO' || isRefusal,
    stage: 'SMTP-сеанс',
    reason: 'Сервер не завершил SMTP-операцию.',
  },
  {
    when: ({ timeoutType, hasCode }) =>
      timeoutType === 'CONNECT_TIMEOUT' ||
      hasCode(/^(?:ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|EADDRNOTAVAIL)$/),
    stage: 'подключение',
    reason: 'Не удалось установить соединение с SMTP-сервером. Проверьте порт, сеть или VPN.',
  },
  {
    // Not all of the letter has arrived, or the first stage would match. So the user needn't check the Sent folder.
    when: (failure) => isBrokenOff(failure) && failure.handedOver !== undefined,
    stage: 'SMTP-сеанс',
    reason: 'Сервер не завершил SMTP-операцию.',
  },
  { when: isBrokenOff, stage: UNCONFIRMED, reason: unconfirmedAdvice },
];

function isSignIn({ code, command }: Failure): boolean {
  return code === 'EAUTH' || /^AUTH(?: |$)/.test(command) || /^(?:MAIL_OAUTH_|MICROSOFT_)/.test(code ?? '');
}

function isBrokenOff({ command, hasCode }: Failure): boolean {
  const lost = /^(?:ETIMEDOUT|ESOCKET|EPIPE|ERR_STREAM_PREMATURE_CLOSE|ECONN\w+)$/;
  return command === 'DATA' || command === 'CONN' || hasCode(lost);
}

/** Only a copy that the provider itself stores can prove the delivery. This program stores its own after the answer. */
function unconfirmedAdvice(account: DirectAccount): string {
  const advice =
    ownCopyOf(account) === 'never'
      ? 'Уточните получение у адресата перед повтором.'
      : 'Проверьте «Отправленные» или уточните получение у адресата перед повтором.';
  return `Сервер не подтвердил результат. Письмо могло быть принято. ${advice}`;
}

function tlsAdvice(smtp: ServerConfig): string {
  if (smtp.port === 587 && smtp.secure) {
    return 'Не удалось установить TLS. Если на сервере порт 587 использует STARTTLS, выберите этот режим.';
  }
  return `Не удалось установить ${tlsMode(smtp)}. Сверьте порт и режим шифрования с настройками сервера.`;
}
