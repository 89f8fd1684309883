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
import { createRuleHandOver } from './rule-hand-over.ts';
import { connectedAccounts, followService, localRulesOf, splitRules, visibleRules } from './rule-scopes.ts';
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
  /** Called when the service has taken over rules of this computer. */
  onHandoff?: () => void;
  now?: () => number;
};
/** The data from which the shown list was made. */
type Shown = { token: string | undefined; snapshot: SharedMailRulesSnapshot | undefined; local: MailRule[] };

/** Manages the rules for new mail as one list, whether this computer or the sync service applies them. */
export function createSharedMailRules(dependencies: Dependencies) {
  const { load, mutate, now = Date.now } = dependencies;
  const client = createRulesClient(dependencies);
  const handOver = createRuleHandOver({ ...dependencies, client });
  const inTurn = createSerialQueue();
  let shown: Shown | undefined;
  let refreshed: { token: string | undefined; at: number } | undefined;

  async function refresh(): Promise<SharedMailRulesSnapshot | undefined> {
    const profile = await load();
    const { sync: session } = profile;
    if (!session || !client.isUsable(session) || connectedAccounts(profile).size === 0) return undefined;
    const snapshot = await client.read(session);
    if (!snapshot) return undefined;
    await settle(session, snapshot);
    return follow(session, snapshot);
  }

  /** Keeps the service's rules here as well, after it has taken over those that it lacks. */
  async function follow(session: SyncSession, snapshot: SharedMailRulesSnapshot) {
    const latest = await handOver(session, snapshot);
    await changeIf(mutate, (profile) => sameSession(profile.sync, session) && followService(profile, latest));
    return latest;
  }

  /** Completes or cancels a pending change: the local part is stored only if the service has exactly its part. */
  async function settle(session: SyncSession, snapshot: SharedMailRulesSnapshot): Promise<void> {
    const { mailRulesPending: pending } = await load();
    if (!pending || pending.userId !== session.userId || snapshot.revision < pending.baseRevision) return;
    const isApplied =
      snapshot.revision > pending.baseRevision && sameJson(checkedRules(snapshot), pending.cloud);
    await changeIf(mutate, (profile) => {
      if (!sameSession(profile.sync, session)) throw connectionChanged();
      if (!sameJson(profile.mailRulesPending, pending)) return false;
      if (isApplied) storeMailRules(profile, mailRules(pending.local, profile.accounts));
      delete profile.mailRulesPending;
      return true;
    });
  }

  async function show(snapshot: SharedMailRulesSnapshot | undefined, token: string | undefined) {
    const profile = await load();
    if (profile.sync?.token !== token) throw connectionChanged();
    const local = localRulesOf(profile);
    shown = { token, snapshot, local };
    return visibleRules(profile, local, snapshot);
  }

  /** Splits the user's list into local and shared rules, and fails if either can't be saved. */
  function planSave(profile: ProfileDocument, edited: MailRule[]) {
    if (shown && shown.token !== profile.sync?.token) throw connectionChanged();
    const isList = Array.isArray(edited) && edited.length <= MAX_EDITED && edited.every(isRecord);
    if (!isList || new Set(edited.map(({ id }) => id)).size !== edited.length) {
      throw new UserError('Некорректный список правил почты.');
    }
    const snapshot = shown?.snapshot;
    const current = localRulesOf(profile);
    const split = splitRules(profile, edited, shown?.local ?? current, snapshot);
    if (split.local.some((rule) => isHandedOver(profile, rule?.accountId))) {
      throw new UserError('Войдите в Velmora Sync, чтобы изменить общие правила.');
    }
    const local = mailRules(split.local, profile.accounts, true, Math.max(MAIL_RULE_LIMIT, current.length));
    mailRules(split.shared, profile.accounts, true);
    if (shown && !sameJson(shown.local, current)) throw rulesConflict();

    const cloud = snapshot && checkedRules({ ...snapshot, rules: split.cloud });
    const changesCloud = snapshot !== undefined && !sameJson(cloud, checkedRules(snapshot));
    if (changesCloud && !snapshot.contactFolderRules && cloud?.some(({ fromMatch }) => fromMatch)) {
      throw new UserError('Для папок контактов требуется обновление сервера Velmora Sync.');
    }
    if (profile.mailRulesPending) {
      throw new UserError('Откройте правила снова, чтобы проверить предыдущее сохранение.');
    }
    return {
      current,
      local,
      changesLocal: !sameJson(local, current),
      ...(changesCloud && cloud && { service: { baseRevision: snapshot.revision, cloud } }),
    };
  }

  async function save(edited: MailRule[]): Promise<MailRule[]> {
    const profile = await load();
    const { sync: session = {} } = profile;
    const { current, local, changesLocal, service } = planSave(profile, edited);

    /** Changes the profile if the local rules are still the same. */
    const changeLocal = (change: (document: ProfileDocument) => void) =>
      mutate((document) => {
        const isSame = document.sync?.token === session.token && sameJson(localRulesOf(document), current);
        if (!isSame) throw rulesConflict();
        change(document);
      });

    if (!service) {
      if (changesLocal) {
        await changeLocal((document) =>
          storeMailRules(document, mailRules(local, document.accounts, true, Infinity)),
        );
      }
      return show(shown?.snapshot, session.token);
    }
    const { baseRevision, cloud } = service;
    const showSaved = async (saved: SharedMailRulesSnapshot) =>
      show(await follow(session, saved).catch(() => saved), session.token);
    if (!changesLocal) return showSaved(await client.save(session, baseRevision, cloud));

    const moved = new Set(cloud.map(({ id }) => id));
    const suspended = current.filter(({ id }) => moved.has(id)).map(({ id }) => id);
    await changeLocal((document) => {
      document.mailRulesPending = { userId: session.userId ?? '', baseRevision, cloud, local, suspended };
    });
    const saved = await client.save(session, baseRevision, cloud).catch(async (error: unknown) => {
      await refresh().catch(() => {});
      throw error;
    });
    await settle(session, saved);
    return showSaved(saved);
  }

  return {
    read: () =>
      inTurn(async () => {
        const { sync } = await load();
        return show(await refresh(), sync?.token);
      }),
    save: (edited: MailRule[]) => inTurn(() => save(edited)),

    /**
     * Hands over the rules of mailboxes that have just been connected. This comes before the next sync, after which rules of
     * this computer alone look like those that were deleted on the service.
     */
    async settleNewMailboxes(): Promise<void> {
      const profile = await load();
      const isNew = [...connectedAccounts(profile).values()].some((id) => !isHandedOver(profile, id));
      if (isNew) await inTurn(refresh).catch(() => {});
    },

    /** Returns a function that changes a folder with the service's rules for it; undefined if there are none. */
    async folderFor(
      accountId: string,
    ): Promise<((operation: FolderOperation, options: object) => Promise<unknown>) | undefined> {
      const before = await load();
      const connection = before.accounts.find(({ id }) => id === accountId)?.cloudConnection;
      if (!connection) return undefined;
      const snapshot = await inTurn(refresh);
      const profile = await load();
      const { sync: session } = before;
      if (!session || !snapshot?.accountIds.includes(connection.id)) {
        if (!isHandedOver(profile, accountId)) return undefined;
        throw new UserError('Подключитесь к Velmora Sync, чтобы обновить папку и её правила.');
      }
      if (connectedAccounts(profile).get(connection.id) !== accountId) throw connectionChanged();
      return (operation, options) =>
        client.changeFolder(session, { operation, accountId: connection.id, options });
    },

    /** Returns the folders into which the service files new letters of this mailbox. */
    async destinations(accountId: string): Promise<string[]> {
      const profile = await load();
      if (!isHandedOver(profile, accountId)) return [];
      const connection = profile.accounts.find(({ id }) => id === accountId)?.cloudConnection;
      const snapshot = await inTurn(refresh);
      const own = snapshot?.rules.filter((rule) => rule.accountId === connection?.id) ?? [];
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
