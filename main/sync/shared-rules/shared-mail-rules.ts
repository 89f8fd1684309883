import { liveConnection } from '../../../shared/accounts/account.ts';
import { isRecord } from '../../../shared/records.ts';
import { MAIL_RULE_LIMIT, type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { FolderOperation } from '../../changes/mail-mutation.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import { isHandedOver } from '../../settings/handed-over-rules.ts';
import { sameSession } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { compareRules, mergedRules } from './compared-rules.ts';
import { comparedMailboxes, listForService, localRulesOf, serviceRules } from './rule-scopes.ts';
import {
  checkedRules,
  connectionChanged,
  createRulesClient,
  rulesConflict,
  type SharedMailRulesSnapshot,
} from './rules-client.ts';

const REFRESH_MS = 60_000;
const MAX_EDITED = 100;

type Dependencies = ProfileStore & {
  origin: string;
  fetchImpl: typeof fetch;
  /** Syncs the server copy. */
  syncCopy?: () => Promise<void>;
  /** Called when this computer may have to apply other rules than before. */
  onHandoff?: () => void;
  now?: () => number;
};
/** The data from which the shown list was made. */
type Shown = { token: string | undefined; snapshot: SharedMailRulesSnapshot | undefined; local: MailRule[] };

/** Manages the rules for new mail as one list, whether this computer or the sync service applies them. */
export function createSharedMailRules(dependencies: Dependencies) {
  const { load, mutate, syncCopy, onHandoff, now = Date.now } = dependencies;
  const client = createRulesClient(dependencies);
  const inTurn = createSerialQueue();
  let shown: Shown | undefined;
  let refreshed: { token: string | undefined; at: number } | undefined;

  async function refresh(): Promise<SharedMailRulesSnapshot | undefined> {
    const profile = await load();
    const { sync: session } = profile;
    if (!session || !client.isUsable(session) || comparedMailboxes(profile).size === 0) return undefined;
    const snapshot = await client.read(session);
    return snapshot && exchange(session, snapshot);
  }

  /** Gives the service the rules that it lacks, and keeps its rules here as well, for the time after a disconnection. */
  async function exchange(
    session: SyncSession,
    snapshot: SharedMailRulesSnapshot,
  ): Promise<SharedMailRulesSnapshot> {
    const change = (apply: (profile: ProfileDocument) => boolean) =>
      changeIf(mutate, (profile) => {
        if (!sameSession(profile.sync, session)) throw connectionChanged();
        return apply(profile);
      });
    await change((profile) => settle(profile, snapshot));
    const profile = await load();
    const { mailRulesCloudAccounts: mailboxes } = compareRules(profile, snapshot).kept;
    // The server copy knows which rules of a newly connected mailbox other computers have deleted.
    if (!sameJson(mailboxes, profile.mailRulesCloudAccounts ?? {})) await syncCopy?.();

    let latest = snapshot;
    // The service takes over the first rules of a mailbox in another way than later ones.
    const isFirst = (rule: MailRule) =>
      !snapshot.imported.includes(rule.accountId) && !snapshot.rules.some(({ id }) => id === rule.id);
    const first = compareRules(await load(), snapshot).cloud?.filter(isFirst) ?? [];
    if (first.length > 0) latest = await client.handOver(session, first);
    const { cloud } = compareRules(await load(), latest);
    // The user hasn't asked for this. What isn't saved, for example because another computer was faster, is sent again later.
    if (cloud) latest = await client.save(session, latest, cloud).catch(() => latest);
    const isChanged = await change((profile) => {
      const { kept } = compareRules(profile, latest);
      if (sameJson({ ...profile, ...kept }, profile)) return false;
      Object.assign(profile, kept);
      return true;
    });
    if (isChanged) onHandoff?.();
    return latest;
  }

  async function show(snapshot: SharedMailRulesSnapshot | undefined, token: string | undefined) {
    const profile = await load();
    if (profile.sync?.token !== token) throw connectionChanged();
    const local = localRulesOf(profile);
    shown = { token, snapshot, local };
    return [...local, ...servedRules(profile, snapshot, local)];
  }

  /** Splits the user's list into local rules and the list for the service, and fails if either can't be saved. */
  function planSave(profile: ProfileDocument, edited: MailRule[]) {
    if (shown && shown.token !== profile.sync?.token) throw connectionChanged();
    const isList = Array.isArray(edited) && edited.length <= MAX_EDITED && edited.every(isRecord);
    if (!isList || new Set(edited.map(({ id }) => id)).size !== edited.length) {
      throw new UserError('Некорректный список правил почты.');
    }
    const current = localRulesOf(profile);
    const { snapshot, local: shownLocal } = shown ?? { snapshot: undefined, local: current };
    const staysHere = (rule: MailRule) =>
      current.some(({ id, accountId }) => id === rule.id && accountId === rule.accountId);
    const shared = edited.filter((rule) => isHandedOver(profile, rule.accountId) && !staysHere(rule));
    const connections = comparedMailboxes(profile);
    if (!shared.every(({ accountId }) => snapshot?.accountIds.includes(connections.get(accountId) ?? ''))) {
      throw new UserError('Войдите в Velmora Sync, чтобы изменить общие правила.');
    }

    const others = edited.filter((rule) => !shared.includes(rule));
    const local = mailRules(others, profile.accounts, true, Math.max(MAIL_RULE_LIMIT, current.length));
    if (!sameJson(shownLocal, current)) throw rulesConflict();

    const shownShared = servedRules(profile, snapshot, shownLocal);
    const cloud = snapshot && listForService(profile, snapshot, shownShared, shared);
    const changesCloud = snapshot !== undefined && !sameJson(cloud, checkedRules(snapshot));
    if (changesCloud && !snapshot.contactFolderRules && cloud?.some(({ fromMatch }) => fromMatch)) {
      throw new UserError('Для папок контактов требуется обновление сервера Velmora Sync.');
    }
    if (profile.mailRulesPending) {
      throw new UserError('Откройте правила снова, чтобы проверить предыдущее сохранение.');
    }
    return { current, local, cloud: changesCloud ? cloud : undefined };
  }

  async function save(edited: MailRule[]): Promise<MailRule[]> {
    const profile = await load();
    const { sync: session = {} } = profile;
    const { current, local, cloud } = planSave(profile, edited);
    if (!sameJson(local, current)) {
      await mutate((document) => {
        const isSame = document.sync?.token === session.token && sameJson(localRulesOf(document), current);
        if (!isSame) throw rulesConflict();
        if (cloud) document.mailRulesPending = { cloud, local, before: current };
        else storeMailRules(document, mailRules(local, document.accounts));
      });
    }
    const snapshot = shown?.snapshot;
    if (!cloud || !snapshot) return show(snapshot, session.token);
    const saved = await client.save(session, snapshot, cloud).catch(async (error: unknown) => {
      await refresh().catch(() => {});
      throw error;
    });
    return show(await exchange(session, saved).catch(() => saved), session.token);
  }

  return {
    read: () =>
      inTurn(async () => {
        const { sync } = await load();
        return show(await refresh(), sync?.token);
      }),
    save: (edited: MailRule[]) => inTurn(() => save(edited)),

    /** Returns a function that changes a folder with the service's rules for it; undefined if there are none. */
    async folderFor(
      accountId: string,
    ): Promise<((operation: FolderOperation, options: object) => Promise<unknown>) | undefined> {
      const before = await load();
      const connection = liveConnection(before.accounts.find(({ id }) => id === accountId));
      if (!connection) return undefined;
      const snapshot = await inTurn(refresh);
      const profile = await load();
      const { sync: session } = before;
      if (!session || !snapshot?.accountIds.includes(connection.id)) {
        if (!isHandedOver(profile, accountId)) return undefined;
        throw new UserError('Подключитесь к Velmora Sync, чтобы обновить папку и её правила.');
      }
      if (comparedMailboxes(profile).get(accountId) !== connection.id) throw connectionChanged();
      return (operation, options) =>
        client.changeFolder(session, { operation, accountId: connection.id, options });
    },

    /** Returns the folders into which the service files new letters of this mailbox. */
    async destinations(accountId: string): Promise<string[]> {
      const connectionId = comparedMailboxes(await load()).get(accountId);
      const snapshot = connectionId && (await inTurn(refresh));
      const own = snapshot ? snapshot.rules.filter((rule) => rule.accountId === connectionId) : [];
      return own.flatMap(({ action, destination }) => (action === 'move' && destination ? destination : []));
    },

    /** Returns the profile with only the rules that this computer applies. */
    async notificationState(): Promise<ProfileDocument> {
      const { sync } = await load();
      const isDue =
        refreshed?.token !== sync?.token || isPauseOver((refreshed?.at ?? 0) + REFRESH_MS, REFRESH_MS, now());
      if (sync && client.isUsable(sync) && isDue) {
        refreshed = { token: sync.token, at: now() };
        await inTurn(refresh).catch(() => {});
      }
      const profile = await load();
      return { ...profile, mailRules: localRulesOf(profile) };
    },
  };
}

/** Returns the rules that only the service applies. Those of a disconnected mailbox are stored here, and newer than its copies. */
const servedRules = (
  profile: ProfileDocument,
  snapshot: SharedMailRulesSnapshot | undefined,
  local: readonly MailRule[],
): MailRule[] =>
  serviceRules(profile, snapshot?.rules ?? [], local).filter(({ accountId }) =>
    isHandedOver(profile, accountId),
  );

/** Completes or cancels a pending change: the local part is stored only if the service has exactly its part. */
function settle(profile: ProfileDocument, snapshot: SharedMailRulesSnapshot): boolean {
  const { mailRulesPending: pending } = profile;
  if (!pending) return false;
  delete profile.mailRulesPending;
  if (!sameJson(checkedRules(snapshot), pending.cloud)) return true;
  const edited = mailRules(pending.local, profile.accounts);
  const before = mailRules(pending.before, profile.accounts);
  storeMailRules(profile, mergedRules(localRulesOf(profile), edited, before));
  return true;
}
