import {
  MAILBOX_APPEARANCE_CHANGED,
  normalizeMailboxAppearance,
} from '../../../shared/accounts/mailbox-appearance.ts';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { storedMailboxAppearance } from '../../settings/mailbox-appearances.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { sameDataKey } from '../session/session-keeper.ts';
import { hashOf } from '../settings/agreement.ts';
import { refFor, valuesOf } from '../settings/stored-settings.ts';
import type { SETTINGS } from '../settings/synced-settings.ts';
import { addressOf, isUnder } from '../settings/values.ts';
import { canShareSettings } from './settings-run.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  onChange(): void;
  /** Resolves after a run that can have sent the stored change. */
  carry(): Promise<void>;
  conflictText(profile: ProfileDocument): string | undefined;
};

/** Changes the name, mark and sender name of a connected mailbox on all devices at once. */
export function createMailboxSettings({ load, mutate, onChange, carry, conflictText }: Dependencies) {
  /** Stores a mailbox's setting and sends it. If sending fails, a later run sends it. */
  async function share(
    accountId: string,
    setting: keyof typeof SETTINGS,
    texts: { notConnected: string; notSent: string },
    change: (profile: ProfileDocument) => void,
  ): Promise<void> {
    const before = await load();
    const connection = connectionOf(before, accountId);
    if (!connection) throw new UserError(texts.notConnected);
    const requireSame = (profile: ProfileDocument) => {
      if (sameDataKey(profile.sync, before.sync) && connectionOf(profile, accountId) === connection) return;
      throw new UserError('Подключение ящика изменилось. Откройте настройки заново.');
    };
    await mutate((profile) => {
      requireSame(profile);
      change(profile);
    });
    onChange();
    await carry();
    const profile = await load();
    requireSame(profile);
    if (isAgreed(profile, accountId, setting)) return;
    throw new UserError(conflictText(profile) ?? `${texts.notSent} Проверьте подключение к Velmora Sync.`);
  }

  return {
    async setMailboxAppearance({ accountId, appearance, base }) {
      const patch = normalizeMailboxAppearance(appearance);
      const shown = normalizeMailboxAppearance(base);
      const fields = Object.keys(patch) as (keyof typeof patch)[];
      if (fields.length === 0 && connectionOf(await load(), accountId)) return;
      const texts = {
        notConnected: 'Чтобы сохранить оформление, войдите в Velmora Sync и откройте общие настройки почты.',
        notSent: 'Оформление сохранено на этом компьютере.',
      };
      await share(accountId, 'mailboxAppearance', texts, (profile) => {
        const stored = storedMailboxAppearance(profile, accountId);
        if (fields.some((field) => stored[field] !== shown[field])) {
          throw new UserError(MAILBOX_APPEARANCE_CHANGED);
        }
        profile.mailboxAppearance = { ...profile.mailboxAppearance, [accountId]: { ...stored, ...patch } };
      });
    },

    async setSenderDisplayName({ accountId, displayName, base }) {
      const name = normalizeSenderDisplayName(displayName);
      const shown = normalizeSenderDisplayName(base);
      if (name === undefined || name === null || shown === null) {
        throw new UserError('Некорректное имя отправителя.');
      }
      const texts = {
        notConnected: 'Войдите в Velmora Sync, чтобы сохранить имя отправителя для общего ящика.',
        notSent: 'Имя отправителя сохранено на этом компьютере.',
      };
      await share(accountId, 'senderDisplayNames', texts, (profile) => {
        if (shown !== undefined && (accountSenderDisplayName(profile, accountId) ?? '') !== shown) {
          throw new UserError(
            'Имя отправителя изменилось на другом устройстве. Загрузите сохранённую версию.',
          );
        }
        profile.senderDisplayNames = { ...profile.senderDisplayNames, [accountId]: name };
      });
      return name;
    },
  } satisfies Partial<OperationTable>;
}

const connectionOf = (profile: ProfileDocument, accountId: string) =>
  canShareSettings(profile) ? accountRefs(profile).get(accountId) : undefined;

/** Returns whether the shared document has this computer's values of a mailbox's setting. */
function isAgreed(profile: ProfileDocument, accountId: string, setting: string): boolean {
  const { accounts, workspaceSync } = profile;
  const place = addressOf([setting, ...accounts.filter(({ id }) => id === accountId).map(refFor)]);
  return [...valuesOf(profile)].every(
    ([address, value]) =>
      !isUnder(place, address) || workspaceSync?.agreed?.remote[address] === hashOf(value),
  );
}
