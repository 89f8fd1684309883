import { Download, ListFilter } from 'lucide-react';
import { MAIL_BACKUP_MAX } from '../../../shared/archive/mail-backup.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { memoizeLast } from '../../kit/state/memoize.ts';
import { messageRef } from '../../model/message-keys.ts';
import { proposeRuleFromMessages } from '../../model/rule-proposal.ts';
import { areMessagesBusy } from '../../model/selection.ts';
import type { Workspace } from '../../workspace/workspace.ts';
import { type BulkAction, type BulkActionId, MESSAGE_ACTIONS } from './message-actions.ts';
import { placeTest } from './message-place.ts';

/** The actions for the selected messages, for toolbar and menu. */
export function bulkActionsFor(workspace: Workspace, selected: readonly MessageSummary[]): BulkAction[] {
  const state = workspace.get();
  const view = workspace.view();
  const liesIn = placeTest(state, view);
  const ids = Object.keys(MESSAGE_ACTIONS) as BulkActionId[];
  const actions = ids.map((id): BulkAction => {
    const { label, icon, applies, primary, destructive } = MESSAGE_ACTIONS[id];
    const concerned = (message: MessageSummary) => applies(message, liesIn);
    return {
      id,
      label,
      icon,
      // Computed only for visible actions, because it may check every message of a long selection.
      get disabled() {
        return state.busy || !selected.some(concerned);
      },
      run: () => {
        const messages = selected.filter(concerned);
        if (id === 'move') workspace.openModal('move', { messages });
        else return workspace.messages.runBulkAction(messages, id);
      },
      ...(primary(selected, liesIn) && { placement: 'primary' }),
      ...(destructive && { destructive }),
    };
  });
  if (view.desktop) actions.push(ruleAction(workspace, selected), backupAction(workspace, selected));
  return actions;
}

/** Cached, because it is needed at every change and the selection may be long. */
const commonCondition = memoizeLast(proposeRuleFromMessages);

function ruleAction(workspace: Workspace, selected: readonly MessageSummary[]): BulkAction {
  const proposal = commonCondition(selected);
  const isUnlike = !proposal && selected.length > 0;
  return {
    id: 'rule',
    label: 'Создать правило…',
    detail: isUnlike ? 'Выберите письма из одного аккаунта с общим отправителем или темой' : undefined,
    icon: ListFilter,
    disabled: workspace.get().busy || !proposal,
    run: () => proposal && workspace.openModal('rules', { initialRule: proposal }),
  };
}

function backupAction(workspace: Workspace, selected: readonly MessageSummary[]): BulkAction {
  const tooMany = selected.length > MAIL_BACKUP_MAX;
  return {
    id: 'backup',
    label: 'Экспортировать выбранные письма…',
    detail: tooMany ? `Выберите до ${MAIL_BACKUP_MAX} писем на один файл` : undefined,
    icon: Download,
    disabled: areMessagesBusy(workspace.get()) || tooMany || selected.length === 0,
    run: () => workspace.openModal('mailBackup', { messages: selected.map(messageRef) }),
  };
}
