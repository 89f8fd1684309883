/*
 * Rebuilds a sync service connection from an unknown value, field by field, and ends in `fail` at
 * the first field that breaks a rule. The four required fields come first, then the optional ones,
 * which are copied if present. Unknown keys of the connection are therefore dropped, not reported.
 * `managedImap` decides which optional fields are permitted and which way a method switch may
 * lead.
 */
import type { CloudConnection, CloudConnectionStatus, MethodSwitch } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { isIdentifier, matches } from '../../shared/text.ts';
import { fail } from '../kit/input/mail-input.ts';
import { personalImapServers } from './mail-servers.ts';

export const INVALID_CONNECTION = 'Некорректное подключение почты через Velmora.';

const STATUSES: readonly unknown[] = ['connected', 'reconnect_required', 'disconnected'];

/** Checks an account's connection to the sync service. With `managedImap`, the service holds the mailbox password. */
export function validateCloudConnection(connection: unknown, managedImap = false): CloudConnection {
  if (!isRecord(connection)) return fail(INVALID_CONNECTION);
  const { id, ownerId, status, revision, methodEpoch, methodSwitch, archiveMailboxId, imapServers } =
    connection;
  if (!isIdentifier(id) || !isIdentifier(ownerId) || !isStatus(status) || !isWholeNumber(revision, 1)) {
    return fail(INVALID_CONNECTION);
  }
  const result: CloudConnection = { id, ownerId, status, revision };
  if (methodEpoch !== undefined) {
    if (!isWholeNumber(methodEpoch, 0)) return fail('Некорректная версия способа входа в почту.');
    result.methodEpoch = methodEpoch;
  }
  // The target must differ from the method in use: a managed mailbox, held by password, may switch
  // to `oauth`, another connection to `app-password`.
  if (methodSwitch !== undefined) {
    result.methodSwitch = validateMethodSwitch(methodSwitch, managedImap ? 'oauth' : 'app-password');
  }
  if (archiveMailboxId !== undefined) {
    // The form of a SHA-256 digest in lowercase hex, because mailbox identities are compared with
    // this id as plain text.
    if (!managedImap || !matches(archiveMailboxId, /^[0-9a-f]{64}$/)) {
      return fail('Некорректный идентификатор почтового архива.');
    }
    result.archiveMailboxId = archiveMailboxId;
  }
  if (imapServers !== undefined) {
    if (!managedImap) return fail(INVALID_CONNECTION);
    result.imapServers = personalImapServers(imapServers);
  }
  return result;
}

function validateMethodSwitch(value: unknown, target: MethodSwitch['target']): MethodSwitch {
  // An additional key is refused here, whereas the connection around it merely loses one.
  if (isRecord(value) && Object.keys(value).length === 2 && value.target === target) {
    const { provider } = value;
    if (provider === 'gmail' || provider === 'yandex') return { provider, target };
  }
  return fail('Некорректный способ входа в почту.');
}

function isStatus(value: unknown): value is CloudConnectionStatus {
  return STATUSES.includes(value);
}

/**
 * Refuses 1.5, NaN and 2 ** 53, so that counters can be compared exactly.
 */
function isWholeNumber(value: unknown, least: number): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= least;
}
