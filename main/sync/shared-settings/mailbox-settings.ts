import {
  MAILBOX_APPEARANCE_CHANGED,
  normalizeMailboxAppearance,
} from '../../../shared/accounts/mailbox-appearance.ts';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { storedMailboxAppearance } from '../../settings/mailbox-appearances.ts';
import { accountRefs, withSharedEntry } from '../../settings/mailbox-scope.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { sameDataKey } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { hashOf } from '../settings/agreement.ts';
import { refFor } from '../settings/stored-settings.ts';
import { canShareSettings } from './settings-run.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  onChange(): void;
  /** Resolves after a run that can have sent the stored change. */
  carry(): Promise<void>;
  conflictText(profile: ProfileDocument): string | undefined;
};

type Mailbox = { session: SyncSession; connectionId: string; ref: string };

/** Changes the name, mark and sender name of a connected mailbox on all devices at once. */
export function createMailboxSettings({ load, mutate, onChange, carry, conflictText }: Dependencies) {
  async function findMailbox(accountId: string, missing: string): Promise<Mailbox> {
    const profile = await load();
    const connectionId = accountRefs(profile).get(accountId);
    if (!profile.sync || !connectionId || !canShareSettings(profile)) throw new UserError(missing);
    const email = profile.accounts.find(({ id }) => id === accountId)?.email ?? '';
    return { session: profile.sync, connectionId, ref: refFor({ email }) };
  }

  function requireSame(
    profile: ProfileDocument,
    accountId: string,
    { session, connectionId }: Mailbox,
  ): void {
    const isSame =
      canShareSettings(profile) &&
      sameDataKey(profile.sync, session) &&
      accountRefs(profile).get(accountId) === connectionId;
    if (!isSame) throw new UserError('Подключение ящика изменилось. Откройте настройки заново.');
  }

  /** Stores the change and sends it. If sending fails, a later run sends it. */
  async function share(
    accountId: string,
    mailbox: Mailbox,
    {
      change,
      values,
      kept,
    }: {
      change(profile: ProfileDocument, scope: { ownerId: string; id: string }): void;
      /** The values that must be agreed on then. */
      values: [address: string, value: unknown][];
      kept: string;
    },
  ): Promise<void> {
    const ownerId = mailbox.session.userId ?? '';
    await mutate((profile) => {
      requireSame(profile, accountId, mailbox);
      change(profile, { ownerId, id: mailbox.connectionId });
    });
    onChange();
    await carry();
    const profile = await load();
    requireSame(profile, accountId, mailbox);
    const { workspaceSync } = profile;
    const agreed = workspaceSync?.ownerId === ownerId ? workspaceSync.agreed?.remote : undefined;
    if (agreed && values.every(([address, value]) => agreed[address] === hashOf(value))) return;
    throw new UserError(conflictText(profile) ?? `${kept} Проверьте подключение к Velmora Sync.`);
  }

  return {
    async setMailboxAppearance({ accountId, appearance, base }) {
      const patch = normalizeMailboxAppearance(appearance);
      const shown = normalizeMailboxAppearance(base);
      const fields = Object.keys(patch) as (keyof typeof patch)[];
      const mailbox = await findMailbox(
        accountId,
        'Чтобы сохранить оформление, войдите в Velmora Sync и откройте общие настройки почты.',
      );
      if (fields.length === 0) return;
      const { connectionId } = mailbox;
      await share(accountId, mailbox, {
        change(profile, scope) {
          const stored = storedMailboxAppearance(profile, connectionId);
          if (fields.some((field) => stored[field] !== shown[field])) {
            throw new UserError(MAILBOX_APPEARANCE_CHANGED);
          }
          const { ownerId, entries } = withSharedEntry(profile.sharedMailboxAppearance, scope, {
            ...stored,
            ...patch,
          });
          profile.sharedMailboxAppearance = { ownerId, entries };
        },
        values: fields.map((field) => [`mailboxAppearance\n${mailbox.ref}\n${field}`, patch[field]]),
        kept: 'Оформление сохранено на этом компьютере.',
      });
    },

    async setSenderDisplayName({ accountId, displayName, base }) {
      const name = normalizeSenderDisplayName(displayName);
      const shown = normalizeSenderDisplayName(base);
      if (name === undefined || name === null || shown === null) {
        throw new UserError('Некорректное имя отправителя.');
      }
      const mailbox = await findMailbox(
        accountId,
        'Войдите в Velmora Sync, чтобы сохранить имя отправителя для общего ящика.',
      );
      await share(accountId, mailbox, {
        change(profile, scope) {
          if (shown !== undefined && (accountSenderDisplayName(profile, accountId) ?? '') !== shown) {
            throw new UserError(
              'Имя отправителя изменилось на другом устройстве. Загрузите сохранённую версию.',
            );
          }
          profile.sharedSenderDisplayNames = withSharedEntry(profile.sharedSenderDisplayNames, scope, name);
        },
        values: [[`senderDisplayNames\n${mailbox.ref}`, name]],
        kept: 'Имя отправителя сохранено на этом компьютере.',
      });
      return name;
    },
  } satisfies Partial<OperationTable>;
}
