import type { InboxPosition } from '../../main/mail/access/mail-access.ts';
import { applyInboxRules, createRuleTally } from '../../main/rules/inbox-rules.ts';
import { type MailRule, type MailRuleOutcome, mailRules } from '../../shared/rules/mail-rule.ts';
import {
  isObject,
  isRevision,
  isText,
  listOf,
  MalformedRequest,
  Refusal,
  readForm,
} from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { knownConnection, mailConnections, mailLogins } from './connections.ts';
import type { MailSettings } from './mail-settings.ts';
import { perUser, type User } from './users.ts';

const MAX_RULES = 50;
const FOLDER_CHANGES = ['renameMailFolder', 'moveMailFolder', 'deleteMailFolder'] as const;

/** The rules that the service keeps for a person, and the mailboxes that have already handed over their own rules. */
export const keptRules = perUser(() => ({
  revision: 0,
  rules: [] as MailRule[],
  imported: new Set<string>(),
  /** The last checked letter of each inbox. */
  positions: new Map<string, InboxPosition>(),
}));

/** Refuses to change a folder into which a rule moves letters; the rule must be changed first. */
export function requireUnusedByRules(user: User, connectionId: string, options: unknown): void {
  const path = isObject(options) ? (options as { path?: unknown }).path : undefined;
  const isUsed = keptRules(user).rules.some(
    ({ accountId, destination }) => accountId === connectionId && destination === path,
  );
  if (isUsed) throw new Refusal(409, 'mail_folder_used_by_rule');
}

/** Updates rules after their folder was renamed or moved. */
export function takeRulesAlong(user: User, connectionId: string, result: unknown): void {
  if (!isObject(result) || !Array.isArray(result.renamedPaths)) return;
  const kept = keptRules(user);
  const paths = new Map<string | undefined, string>(result.renamedPaths);
  kept.rules = kept.rules.map((rule) => {
    const destination = rule.accountId === connectionId ? paths.get(rule.destination) : undefined;
    return destination === undefined ? rule : { ...rule, destination };
  });
  kept.revision += 1;
}

export function createMailRules(now: () => number, settings: MailSettings) {
  const connectionsOf = (user: User) => [...mailConnections(user).values()];

  function snapshot(user: User) {
    const { revision, rules, imported } = keptRules(user);
    const accountIds = connectionsOf(user).map(({ id }) => id);
    return {
      accountIds,
      imported: [...imported].filter((id) => accountIds.includes(id)),
      revision,
      rules: rules.filter(({ accountId }) => accountIds.includes(accountId)),
      contactFolderRules: settings.contactFolderRules || undefined,
    };
  }

  function store(user: User, value: unknown[]) {
    if (value.length > MAX_RULES) throw new Refusal(409, 'mail_rules_limit');
    const kept = keptRules(user);
    try {
      // The rules are kept exactly as sent, because clients compare them with their own list.
      mailRules(value, connectionsOf(user), true);
    } catch (error) {
      throw new MalformedRequest(`a rule: ${error instanceof Error ? error.message : error}`);
    }
    const rules = value as MailRule[];
    if (!settings.contactFolderRules && rules.some(({ fromMatch }) => fromMatch)) {
      throw new MalformedRequest('a rule for the folder of a contact');
    }
    kept.rules = rules;
    kept.revision += 1;
  }

  /** Takes over a mailbox's own rules, which happens only once. */
  function takeOver(user: User, body: unknown) {
    const form = readForm(body, {
      accountIds: listOf(isText, 100),
      rules: listOf(isObject, 100 * MAX_RULES),
    });
    const { imported, rules } = keptRules(user);
    for (const id of form.accountIds) knownId(user, id);
    const isNew = ({ accountId }: { accountId?: unknown }) => !imported.has(String(accountId));
    if (!form.rules.every(({ accountId }) => form.accountIds.includes(String(accountId)))) {
      throw new MalformedRequest('a rule of another mailbox');
    }
    store(user, [...rules, ...form.rules.filter(isNew)]);
    for (const id of form.accountIds) imported.add(id);
    return snapshot(user);
  }

  async function changeFolder(user: User, body: unknown) {
    const form = readForm(body, { operation: isText, accountId: isText, options: isObject });
    const name = FOLDER_CHANGES.find((known) => known === form.operation);
    const login = mailLogins(user).get(knownId(user, form.accountId).id);
    if (!name) throw new MalformedRequest(`no folder change ${form.operation}`);
    if (!login) throw new Refusal(503, 'unavailable');
    if (name === 'deleteMailFolder') requireUnusedByRules(user, form.accountId, form.options);
    const perform = settings.mail[name] as (account: typeof login, options: unknown) => Promise<unknown>;
    const result = await perform(login, form.options);
    takeRulesAlong(user, form.accountId, result);
    return { result };
  }

  const knownId = (user: User, id: string) =>
    knownConnection(user, id, mailConnections(user).get(id)?.methodEpoch);

  /** Applies the rules to all letters that have arrived since the last time. */
  async function applyRules(user: User): Promise<void> {
    const { rules, positions } = keptRules(user);
    for (const [id, account] of mailLogins(user)) {
      const own = rules.filter(({ accountId, enabled }) => accountId === id && enabled);
      if (own.length === 0) continue;
      const page = await settings.mail.inboxNotificationPage(account, positions.get(id), {
        includeRead: true,
      });
      positions.set(id, page.position);
      const reportRule = (ruleId: string, outcome: MailRuleOutcome) => {
        for (const rule of own) if (rule.id === ruleId) rule.outcome = outcome;
      };
      const { messages } = page;
      await applyInboxRules({
        mail: {
          async batchMessages(login, batch, onEnd) {
            const result = await settings.mail.batchMessages(login, batch);
            onEnd(result);
            return result;
          },
        },
        account,
        rules: own,
        messages,
        tally: createRuleTally(reportRule, now),
        onRefused: () => {},
      });
    }
  }

  const chapter: Chapter = {
    signedIn: {
      'GET /v1/mail-rules': ({ user }) => snapshot(user),
      'POST /v1/mail-rules': ({ user, body }) =>
        isObject(body) && 'operation' in body ? changeFolder(user, body) : takeOver(user, body),
      'PUT /v1/mail-rules'({ user, body }) {
        const form = readForm(body, { baseRevision: isRevision, rules: Array.isArray });
        if (form.baseRevision !== keptRules(user).revision) throw new Refusal(409, 'mail_rules_conflict');
        store(user, form.rules);
        return snapshot(user);
      },
    },
  };
  return { chapter, applyRules };
}
