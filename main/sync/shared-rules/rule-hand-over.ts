import { type MailRule, mailRules, withoutTwins } from '../../../shared/rules/mail-rule.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { sameSession } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { NOTHING } from '../settings/agreement.ts';
import { stepsOf } from '../settings/values.ts';
import { connectedAccounts } from './rule-scopes.ts';
import {
  checkedRules,
  connectionChanged,
  type createRulesClient,
  type SharedMailRulesSnapshot,
} from './rules-client.ts';

const AT_ONCE = 100;

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  client: Pick<ReturnType<typeof createRulesClient>, 'handOver' | 'save'>;
  onHandoff?: () => void;
};

/** Hands the rules of newly connected mailboxes over to the service, which applies them from then on. */
export function createRuleHandOver({ load, mutate, client, onHandoff }: Dependencies) {
  /** For mailboxes whose rules didn't fit, the refused state, which isn't sent again. */
  const refused = new Map<string, string>();

  async function record(
    session: SyncSession,
    mailboxes: readonly [connectionId: string, accountId: string][],
    isTaken: boolean,
  ): Promise<void> {
    await mutate((profile) => {
      if (!sameSession(profile.sync, session)) throw connectionChanged();
      const present = connectedAccounts(profile);
      const taken = { ...profile.mailRulesCloudAccounts };
      for (const [connectionId, accountId] of mailboxes) {
        if (present.get(connectionId) !== accountId) continue;
        taken[accountId] = isTaken ? connectionId : '';
      }
      profile.mailRulesCloudAccounts = taken;
    });
    onHandoff?.();
  }

  /**
   * Another computer has handed over its rules for these mailboxes, and the service takes over a mailbox only once. Rules that
   * only this computer has had are therefore saved like new ones. Those that have been synced were deleted on the service.
   */
  async function join(
    session: SyncSession,
    snapshot: SharedMailRulesSnapshot,
    mailboxes: readonly [connectionId: string, accountId: string][],
  ): Promise<SharedMailRulesSnapshot> {
    const theirs = checkedRules(snapshot);
    const profile = await load();
    const { local, remote } = profile.syncedCopy?.agreed?.settings ?? NOTHING;
    const synced = new Set(Object.keys({ ...local, ...remote }).flatMap(stepsOf));
    const returned = mailboxes.filter(([, accountId]) => profile.mailRulesCloudAccounts?.[accountId] === '');
    const isOwn = ({ id, accountId }: MailRule) =>
      !synced.has(id) || returned.some(([connectionId]) => connectionId === accountId);
    const missing = sharedRules(profile, session, mailboxes).filter(
      (rule) => isOwn(rule) && !theirs.some(({ id }) => id === rule.id),
    );
    const all = withoutTwins([...theirs, ...missing], [theirs, missing]);
    return all.length > theirs.length ? client.save(session, snapshot.revision, all) : snapshot;
  }

  return async (
    session: SyncSession,
    snapshot: SharedMailRulesSnapshot,
  ): Promise<SharedMailRulesSnapshot> => {
    const profile = await load();
    if (!sameSession(profile.sync, session)) throw connectionChanged();
    const stored = mailRules(profile.mailRules, profile.accounts);
    const rulesOf = (accountId: string) => stored.filter((rule) => rule.accountId === accountId);
    const state = (accountId: string, { revision }: SharedMailRulesSnapshot) =>
      JSON.stringify([revision, rulesOf(accountId)]);
    const staysHere = (accountId: string) =>
      refused.get(accountId) === state(accountId, snapshot) ||
      (!snapshot.contactFolderRules && rulesOf(accountId).some(({ fromMatch }) => fromMatch));
    const candidates = [...connectedAccounts(profile)].filter(
      ([connectionId, accountId]) => snapshot.accountIds.includes(connectionId) && !staysHere(accountId),
    );
    const isRecorded = ([connectionId, accountId]: [string, string]) =>
      profile.mailRulesCloudAccounts?.[accountId] === connectionId;
    const isImported = ([connectionId]: [string, string]) => snapshot.imported.includes(connectionId);
    let latest = snapshot;
    /** Returns false if the rules don't fit on the service. They stay on this computer, where the user can delete some. */
    async function give(mailboxes: [string, string][], send: () => Promise<SharedMailRulesSnapshot>) {
      try {
        latest = await send();
        return true;
      } catch (error) {
        if (errorCode(error) !== 'mail_rules_limit') throw error;
        await record(session, mailboxes, false);
        for (const [, accountId] of mailboxes) refused.set(accountId, state(accountId, latest));
        return false;
      }
    }

    const unrecorded = candidates.filter((mailbox) => !isRecorded(mailbox));
    const joining = unrecorded.filter(isImported);
    const isJoined = joining.length === 0 || (await give(joining, () => join(session, snapshot, joining)));
    const taken = isJoined ? unrecorded : unrecorded.filter((mailbox) => !isImported(mailbox));
    if (taken.length > 0) await record(session, taken, true);

    // A mailbox without rules here is handed over too: rules that the service gets later are then known to be its own.
    const hasRules = ([connectionId, accountId]: [string, string]) =>
      rulesOf(accountId).length > 0 || snapshot.rules.some((rule) => rule.accountId === connectionId);
    const waiting = candidates.filter((mailbox) => !isImported(mailbox) && hasRules(mailbox));
    for (let index = 0; index < waiting.length; index += AT_ONCE) {
      const mailboxes = waiting.slice(index, index + AT_ONCE);
      const rules = sharedRules(await load(), session, mailboxes);
      if (!latest.contactFolderRules && rules.some(({ fromMatch }) => fromMatch)) {
        throw new UserError('Для папок контактов требуется обновление сервера Velmora Sync.');
      }
      const connectionIds = mailboxes.map(([connectionId]) => connectionId);
      await give(mailboxes, () => client.handOver(session, connectionIds, rules));
    }
    return latest;
  };
}

/** Returns the stored rules with connection ids, if the mailboxes are still the same. */
function sharedRules(
  profile: ProfileDocument,
  session: SyncSession,
  mailboxes: readonly [connectionId: string, accountId: string][],
): MailRule[] {
  const present = connectedAccounts(profile);
  const areSame = mailboxes.every(([connectionId, accountId]) => present.get(connectionId) === accountId);
  if (!sameSession(profile.sync, session) || !areSame) throw connectionChanged();
  const connections = new Map(mailboxes.map(([connectionId, accountId]) => [accountId, connectionId]));
  return mailRules(profile.mailRules, profile.accounts).flatMap((rule) => {
    const accountId = connections.get(rule.accountId);
    return accountId === undefined ? [] : [{ ...rule, accountId }];
  });
}
