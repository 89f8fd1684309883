import type { ServerConfig } from '../../../shared/accounts/presets.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { isLimit, refusalOf } from '../../kit/mail-refusal.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { serverAddress, tlsMode } from '../service/connection-test.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { ownCopyOf } from './own-copy.ts';

type Stage = { stage: string; reason: string };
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
  const failure = readFailure(error);
  const failed = failedStage(account, failure, handedOver);
  const { stage, reason } = failed;
  const reply = failure.isRefusal ? ` Код SMTP ${failure.replyCode}.` : '';
  const message = `SMTP ${serverAddress(smtp)} (${tlsMode(smtp)}), этап «${stage}». ${reason}${reply}`;
  // Only retried if the server has received nothing. A server that disconnects in the middle may do so every time,
  // and a large letter would be sent over and over.
  const isUnreached = handedOver === 'nothing' && isLostLine(failure);
  return new (failureOf(failed, isUnreached))(message, { code: 'MAIL_SMTP_SEND', cause: error });
}

function failureOf(failed: Stage, isUnreached: boolean) {
  if (failed.stage === UNCONFIRMED) return UnconfirmedDelivery;
  return isUnreached ? UnreachedServer : UserError;
}

type Failure = ReturnType<typeof readFailure>;

function readFailure(error: unknown) {
  const { code, originalCode, command, timeoutType, responseCode, message } = isRecord(error) ? error : {};
  const codes = [code, originalCode].filter((value) => typeof value === 'string');
  const replyCode = Number(responseCode);
  return {
    code: codes[0] === code ? codes[0] : undefined,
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
function isLostLine({ isRefusal, command, hasCode }: Failure): boolean {
  if (isRefusal || /^(?:AUTH|STARTTLS)/.test(command) || hasCode(/CERT|SIGNED|ISSUER|SSL|TLS/)) return false;
  return hasCode(
    /^(?:ENOTFOUND|EAI_AGAIN|ENODATA|EDNS|ETIMEDOUT|ESOCKET|EPIPE|E(?:HOST|NET)\w+|ECONN\w+|EADDRNOTAVAIL)$/,
  );
}

const UNFINISHED: Stage = { stage: 'SMTP-сеанс', reason: 'Сервер не завершил SMTP-операцию.' };
const UNCONFIRMED = 'подтверждение отправки';

/** Only a copy that the provider itself stores can prove the delivery. This program stores its own after the answer. */
function unknownOutcome(account: DirectAccount): Stage {
  const advice =
    ownCopyOf(account) === 'never'
      ? 'Уточните получение у адресата перед повтором.'
      : 'Проверьте «Отправленные» или уточните получение у адресата перед повтором.';
  const reason = `Сервер не подтвердил результат. Письмо могло быть принято. ${advice}`;
  return { stage: UNCONFIRMED, reason };
}

/** The first matching rule determines the stage. */
function failedStage(account: DirectAccount, failure: Failure, handedOver?: HandedOver): Stage {
  const { smtp, oauth } = account;
  const { code, command, timeoutType, replyCode, isRefusal, isPassing, text, hasCode } = failure;
  if (handedOver === 'all' && !isRefusal) return unknownOutcome(account);
  if (hasCode(/^(?:ENOTFOUND|EAI_AGAIN|ENODATA|EDNS)$/)) {
    const reason = 'Не удалось найти SMTP-сервер по имени. Проверьте адрес, рабочую сеть или VPN.';
    return { stage: 'поиск сервера', reason };
  }
  if (
    timeoutType === 'GREETING_TIMEOUT' ||
    (code === 'ETIMEDOUT' && /^Greeting never received[.!]?$/i.test(text))
  ) {
    const reason =
      'TCP-соединение открыто, но SMTP-сервер не прислал приветствие. Уточните у администратора порт и режим шифрования.';
    return { stage: 'приветствие', reason };
  }
  if (
    command === 'GREETING' ||
    (code === 'EPROTOCOL' && /^Invalid greeting[.!]?\s*(?:response=|:|$)/i.test(text))
  ) {
    const reason = 'Сервер не открыл SMTP-сеанс. Уточните у администратора порт и режим шифрования.';
    return { stage: 'приветствие', reason };
  }
  if (hasCode(/CERT|SELF_SIGNED|UNABLE_TO_VERIFY|UNABLE_TO_GET_ISSUER/)) {
    const reason =
      'Не удалось проверить сертификат SMTP-сервера. Уточните имя сервера и настройки доверия у администратора.';
    return { stage: 'проверка сертификата', reason };
  }
  if (
    command === 'STARTTLS' ||
    timeoutType === 'UPGRADE_TIMEOUT' ||
    hasCode(/^(?:ETLS$|ERR_SSL_|ERR_TLS_)/)
  ) {
    return { stage: 'шифрование', reason: tlsAdvice(smtp) };
  }
  if (isRefusal && isLimit(text)) {
    return {
      stage: 'лимит отправки',
      reason: 'Почтовый сервер временно ограничил отправку. Повторите позже.',
    };
  }
  if (code === 'EAUTH' && isPassing) {
    const reason = 'Сервер временно не принимает вход. Повторите позже, пароль менять не нужно.';
    return { stage: 'авторизация', reason };
  }
  if (code === 'EAUTH' || /^AUTH(?: |$)/.test(command) || /^(?:MAIL_OAUTH_|MICROSOFT_)/.test(code ?? '')) {
    const reason = oauth
      ? 'Не удалось подтвердить вход. Проверьте разрешения на отправку или войдите в аккаунт через браузер снова.'
      : 'Не удалось войти на SMTP-сервер. Проверьте имя пользователя, пароль и разрешение на отправку.';
    return { stage: 'авторизация', reason };
  }
  if (command === 'MAIL FROM') {
    const reason =
      code === 'EMESSAGE' && !isRefusal
        ? 'Письмо превышает допустимый размер для этого сервера.'
        : 'Сервер не принял отправителя. Проверьте разрешение на отправку с этого адреса.';
    return { stage: 'отправитель', reason };
  }
  if (command === 'RCPT TO') {
    const reason = 'Сервер не принял получателей. Проверьте адреса и правила отправки.';
    return { stage: 'получатели', reason };
  }
  if (command === 'DATA' && isRefusal) {
    const reason = replyCode < 500 ? 'Сервер временно не принял письмо.' : 'Сервер отклонил письмо.';
    return { stage: 'передача письма', reason };
  }
  if (command === 'EHLO' || command === 'HELO' || isRefusal) {
    const isTemporary = isRefusal && replyCode < 500;
    return isTemporary ? { ...UNFINISHED, reason: 'Сервер временно отклонил SMTP-операцию.' } : UNFINISHED;
  }
  if (
    timeoutType === 'CONNECT_TIMEOUT' ||
    hasCode(/^(?:ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|EADDRNOTAVAIL)$/)
  ) {
    const reason = 'Не удалось установить соединение с SMTP-сервером. Проверьте порт, сеть или VPN.';
    return { stage: 'подключение', reason };
  }
  if (
    command === 'DATA' ||
    command === 'CONN' ||
    hasCode(/^(?:ETIMEDOUT|ESOCKET|EPIPE|ERR_STREAM_PREMATURE_CLOSE|ECONN\w+)$/)
  ) {
    // If the connection broke before the letter was sent, the user needn't check the Sent folder.
    return handedOver ? UNFINISHED : unknownOutcome(account);
  }
  const reason = 'Не удалось завершить отправку. Сверьте настройки SMTP с администратором.';
  return { stage: 'отправка', reason };
}

function tlsAdvice(smtp: ServerConfig): string {
  if (smtp.port === 587 && smtp.secure) {
    return 'Не удалось установить TLS. Если на сервере порт 587 использует STARTTLS, выберите этот режим.';
  }
  return `Не удалось установить ${tlsMode(smtp)}. Сверьте порт и режим шифрования с настройками сервера.`;
}
