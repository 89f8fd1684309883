import { Clock, FileText, LoaderCircle, Paperclip, Save, Send, Trash2 } from 'lucide-react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import type { ComposeActions } from './compose-actions.ts';
import type { ComposeSessionState } from './compose-session.ts';

type Toggle = { isOpen: boolean; toggle: () => void };
type Props = {
  state: ComposeSessionState;
  isShared: boolean;
  canSend: boolean;
  /** True while the signature settings are open in place of the letter. */
  isSigning: boolean;
  /** True while recipients are chosen in the address book. */
  isPicking: boolean;
  hasAccount: boolean;
  /** True if the composer was opened from a draft. */
  isContinued: boolean;
  actions: ComposeActions;
  options: Toggle;
  /** Undefined if this mailbox offers no scheduled sending. */
  schedule: Toggle | undefined;
};

export function ComposeFooter(props: Props) {
  const {
    state,
    isShared,
    canSend,
    isSigning,
    isPicking,
    hasAccount,
    isContinued,
    actions,
    options,
    schedule,
  } = props;
  const { running, sharedState, sendOperationId, isSaved } = state;
  const isOff = running !== undefined || sharedState !== undefined;
  const canEdit = !isOff && !isSigning;
  const canDelete =
    !running && (!sharedState || (sharedState === 'deliveryUnknown' && sendOperationId !== undefined));
  return (
    <div className="compose-footer">
      <button type="submit" className="button primary" disabled={!canSend}>
        {running === 'send' ? <LoaderCircle className="spin" /> : <Send />}
        Отправить
      </button>
      {schedule && (
        <IconButton
          label="Запланировать отправку"
          pressed={schedule.isOpen}
          disabled={isOff || isPicking || !hasAccount}
          onClick={schedule.toggle}
        >
          <Clock />
        </IconButton>
      )}
      <IconButton label="Прикрепить файлы" disabled={!canEdit || isPicking} onClick={actions.attachFiles}>
        {running === 'attach' ? <LoaderCircle className="spin" /> : <Paperclip />}
      </IconButton>
      <button
        type="button"
        className="button plain"
        aria-label="Шаблоны и подпись"
        aria-expanded={options.isOpen}
        disabled={!canEdit || isPicking || !hasAccount}
        onClick={options.toggle}
      >
        <FileText />
        {options.isOpen ? 'К письму' : 'Шаблоны'}
      </button>
      {/* While the user types, a screen reader would announce three changes with every automatic save. */}
      <p role="status" aria-live={running ? 'polite' : 'off'} className="note ellipsis">
        {statusText(state, isShared)}
      </p>
      <button
        type="button"
        className="button plain"
        disabled={!canEdit || !hasAccount}
        onClick={actions.saveDraft}
      >
        <Save />
        Сохранить черновик
      </button>
      {(isContinued || isSaved) && (
        <IconButton
          label="Удалить черновик"
          className="danger"
          disabled={!canDelete}
          onClick={actions.deleteDraft}
        >
          <Trash2 />
        </IconButton>
      )}
    </div>
  );
}

function statusText(state: ComposeSessionState, isShared: boolean): string {
  const { running, isAutosaving, isSaved, draft, baseline } = state;
  if (isAutosaving || running === 'save') return 'Сохраняем черновик…';
  if (running === 'attach') return 'Добавляем вложения…';
  if (isSaved && draft === baseline) return isShared ? 'Сохранено на всех устройствах' : 'Черновик сохранён';
  return draft.bodyDocument ? 'HTML-письмо' : 'Обычный текст';
}
