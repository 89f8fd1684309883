import { isRecord } from '../../../shared/records.ts';
import { type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { createSessionRequests } from '../service/session-requests.ts';
import { connectionFailure } from '../service/transport-problem.ts';
import type { SyncSession } from '../session/sync-session.ts';

const PATH = '/v1/mail-rules';
const DEADLINE_MS = 15_000;
const FOLDER_DEADLINE_MS = 60_000;
const MAX_BYTES = 262_144;
const UNREACHED = 'Не удалось связаться с сервером правил почты. Повторите попытку.';
const TEXTS: Readonly<Record<string, string>> = {
  mail_rules_conflict: 'Правила изменились на другом устройстве. Обновите список перед сохранением.',
  mail_folder_used_by_rule: 'Эта папка используется в правилах. Измените правила перед удалением.',
  mail_rule_folder_update_failed: 'Проверьте список папок и правила после изменения папки.',
  mail_rules_limit: 'Объединение превысит лимит в 50 правил. Удалите лишние правила.',
};

/** The rules that the sync service applies. `accountId` is a connection id. */
export type SharedMailRulesSnapshot = {
  accountIds: string[];
  /** The mailboxes that have handed their rules over. */
  imported: string[];
  revision: number;
  rules: MailRule[];
  /** Whether the service supports rules for contact folders. */
  contactFolderRules?: boolean;
};

export const connectionChanged = () => new UserError('Подключение изменилось. Откройте правила снова.');
export const rulesConflict = () => new UserError(TEXTS.mail_rules_conflict ?? '');

type Dependencies = Pick<ProfileStore, 'load'> & { origin: string; fetchImpl: typeof fetch };

export function createRulesClient(dependencies: Dependencies) {
  const { isUsable, request } = createSessionRequests({
    ...dependencies,
    isServed: ({ dataKeyLocked, userId }) => !dataKeyLocked && userId !== undefined,
    ownerChanged: connectionChanged,
  });

  async function ask(
    session: SyncSession,
    method: 'GET' | 'POST' | 'PUT',
    body?: object,
    { timeoutMs = DEADLINE_MS, refused = 'Не удалось обновить общие правила почты.' } = {},
  ): Promise<unknown> {
    const reply = await request(session, PATH, {
      method,
      timeoutMs,
      maxBytes: MAX_BYTES,
      maxRefusalBytes: 16_384,
      body,
    });
    if (reply.ok) return reply.value;
    const { error, status, problem } = reply;
    if (status === 0) throw connectionFailure(problem, UNREACHED);
    if (method === 'GET' && (status === 404 || status === 405)) return undefined;
    const text = TEXTS[error];
    if (text) throw new UserError(text, { code: error });
    if (status === 401) throw new UserError('Войдите в Velmora Sync снова, чтобы открыть правила.');
    throw new UserError(refused);
  }

  return {
    isUsable,
    /** Returns undefined if the service doesn't support rules. */
    async read(session: SyncSession) {
      const answer = await ask(session, 'GET');
      return answer === undefined ? undefined : readSnapshot(answer);
    },
    /** Gives the service the first rules of mailboxes. A profile has no more mailboxes than one request may name. */
    async handOver(session: SyncSession, rules: MailRule[]) {
      const accountIds = [...new Set(rules.map(({ accountId }) => accountId))];
      return readSnapshot(await ask(session, 'POST', { accountIds, rules }));
    },
    /** Replaces the service's list, if it is still this one. */
    save: async (session: SyncSession, { revision }: SharedMailRulesSnapshot, rules: MailRule[]) =>
      readSnapshot(await ask(session, 'PUT', { baseRevision: revision, rules })),
    /** Changes a folder on its mail server together with the rules that name it. */
    async changeFolder(
      session: SyncSession,
      change: { operation: string; accountId: string; options: object },
    ) {
      const refused = 'Не удалось изменить папку на почтовом сервере.';
      const answer = await ask(session, 'POST', change, { timeoutMs: FOLDER_DEADLINE_MS, refused });
      return isRecord(answer) ? answer.result : undefined;
    },
  };
}

/** Returns the rules with their known fields only, for comparisons. */
export function checkedRules({ rules, accountIds }: SharedMailRulesSnapshot): MailRule[] {
  return mailRules(
    rules,
    accountIds.map((id) => ({ id })),
    true,
  );
}

function readSnapshot(value: unknown): SharedMailRulesSnapshot {
  const { accountIds, imported, revision, rules } = isRecord(value) ? value : {};
  const areTexts = (list: unknown): list is string[] =>
    Array.isArray(list) && list.every((entry) => typeof entry === 'string');
  const isSound =
    areTexts(accountIds) &&
    new Set(accountIds).size === accountIds.length &&
    areTexts(imported) &&
    imported.every((id) => accountIds.includes(id)) &&
    Number.isSafeInteger(revision) &&
    Number(revision) >= 0 &&
    Array.isArray(rules);
  if (!isSound) throw new UserError('Сервер вернул некорректные правила почты.');
  const snapshot = value as SharedMailRulesSnapshot;
  checkedRules(snapshot);
  return snapshot;
}
