import type { FormEvent } from 'react';
import type { NotificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { applyMailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { Chip } from '../kit/controls/chip.tsx';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { isMacPlatform, isWindowsPlatform } from '../kit/process/platform.ts';
import { useLoaded } from '../kit/state/loaded.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import './notification-settings.css';

const NAMED_SYSTEM = isMacPlatform ? 'macOS' : isWindowsPlatform && 'Windows';
const TITLE = NAMED_SYSTEM ? `Уведомления ${NAMED_SYSTEM}` : 'Уведомления';

/** Chooses which mailboxes announce new letters, what the notices show, and the quiet hours. */
export default function NotificationSettingsDialog(props: DialogProps<'notificationSettings'>) {
  const { workspace, onClose } = props;
  const { accounts, mailboxAppearance } = useWorkspace().state.snapshot;
  const loaded = useLoaded(async () => requireDesktopBridge().getNotificationPreferences());
  const preferences = loaded.value;
  const { busy, failure: saveFailure, run } = useSingleAction();
  const failure = saveFailure || (loaded.failure === undefined ? '' : errorMessage(loaded.failure));

  const { quietEnabled, quietStart, quietEnd, accountIds = [], showPreview } = preferences ?? {};
  const isWholeDay = quietEnabled === true && quietStart === quietEnd;
  const change = (part: Partial<NotificationPreferences>) =>
    preferences && loaded.set({ ...preferences, ...part });

  function submit(event: FormEvent) {
    event.preventDefault();
    if (!preferences || isWholeDay) return;
    void run(async () => {
      await requireDesktopBridge().setNotificationPreferences(preferences);
      onClose();
      workspace.showToast('Настройки уведомлений сохранены');
    });
  }

  return (
    <Modal title={TITLE} busy={busy} onClose={onClose}>
      <form className="notification-settings" onSubmit={submit}>
        {!preferences && !failure && <ProgressLine>Загружаем настройки…</ProgressLine>}
        {preferences && (
          <>
            <fieldset disabled={busy}>
              <legend>Новые письма</legend>
              <div className="panel">
                {accounts
                  .map((account) => applyMailboxAppearance(account, mailboxAppearance[account.id]))
                  .map(({ id, email, displayName, emoji, color }, index) => (
                    <label key={id} className="check">
                      <input
                        type="checkbox"
                        checked={accountIds.includes(id)}
                        onChange={({ target }) => {
                          const others = accountIds.filter((other) => other !== id);
                          change({ accountIds: target.checked ? [...others, id] : others });
                        }}
                      />
                      <Chip name={displayName || email} emoji={emoji} color={color || colorAt(index)} />
                      <span className="ellipsis">{email}</span>
                    </label>
                  ))}
              </div>
            </fieldset>
            <fieldset className="panel" disabled={busy}>
              <label className="check">
                <input
                  type="checkbox"
                  checked={showPreview}
                  onChange={({ target }) => change({ showPreview: target.checked })}
                />
                Показывать отправителя и тему
              </label>
              <label className="check">
                <input
                  type="checkbox"
                  checked={quietEnabled}
                  onChange={({ target }) => change({ quietEnabled: target.checked })}
                />
                Включить тихие часы
              </label>
              {quietEnabled && (
                <div className="quiet-hours">
                  <TextField
                    label="Начало"
                    type="time"
                    required
                    value={quietStart}
                    onChange={(time) => change({ quietStart: time })}
                  />
                  <TextField
                    label="Окончание"
                    type="time"
                    required
                    value={quietEnd}
                    onChange={(time) => change({ quietEnd: time })}
                  />
                  <p className="note">По местному времени компьютера.</p>
                </div>
              )}
              {isWholeDay && <InlineError>Укажите разное время начала и окончания.</InlineError>}
            </fieldset>
          </>
        )}
        {failure && <InlineError>{failure}</InlineError>}
        {failure && !preferences && (
          <button type="button" className="link-button" onClick={loaded.reload}>
            Повторить
          </button>
        )}
        <FormButtons busy={busy} disabled={!preferences || isWholeDay} onCancel={onClose}>
          {busy ? 'Сохраняем…' : 'Сохранить'}
        </FormButtons>
      </form>
    </Modal>
  );
}
