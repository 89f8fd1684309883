/*
 * Shows each draft as one button with its recipient, date, tag, subject, text and account address.
 * Empty fields get a placeholder, so a draft without any content still has a readable row.
 */
import { Paperclip } from 'lucide-react';
import type { PublicDraft } from '../../../shared/compose/draft.ts';
import { formatListDate } from '../../kit/format.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import './draft-rows.css';

/** The drafts of the view. A click opens the composer. */
export function DraftRows({ drafts }: { drafts: readonly PublicDraft[] }) {
  const { workspace, state, view } = useWorkspace();
  const compact = state.appearance.messageListView === 'compact';
  // A draft whose account isn't among the view's accounts still gets its row, only with an empty
  // address line.
  return drafts.map((draft) => (
    <button
      key={draft.id}
      type="button"
      className="draft-row"
      onClick={() => void workspace.openDraft(draft.id)}
    >
      <span>
        <b className="ellipsis">{draft.to || 'Без получателя'}</b>
        {draft.attachments.length > 0 && <Paperclip aria-label="Есть вложения" />}
        <time dateTime={draft.updatedAt}>{formatListDate(draft.updatedAt)}</time>
      </span>
      <span>
        <small className="tag">{draftTag(draft)}</small>
        <span className="ellipsis">{draft.subject || 'Без темы'}</span>
      </span>
      {!compact && <small className="ellipsis">{draft.text || 'Пустое письмо'}</small>}
      <small className="ellipsis">{view.accounts.find(({ id }) => id === draft.accountId)?.email}</small>
    </button>
  ));
}

/**
 * The order decides when several flags are set: an unknown delivery hides the other two, and a
 * shared draft that is being sent reads "Отправляется", not "Общий черновик".
 */
function draftTag({ shared, sharedSending, deliveryUnknown }: PublicDraft): string {
  if (deliveryUnknown) return 'Проверьте отправку';
  if (sharedSending) return 'Отправляется';
  return shared ? 'Общий черновик' : 'Черновик';
}
