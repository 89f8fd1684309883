/*
 * Draws a collapsible section for each group and fills it with a MessageList. The expanded groups
 * are kept in the workspace state by group key, not by position, so a group stays open when it
 * moves.
 */
import { memo } from 'react';
import { pluralRu } from '../../kit/format.ts';
import type { MessageGroup } from '../../model/grouping.ts';
import { messageKey } from '../../model/message-keys.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import { MessageGroupSection } from './group-section.tsx';
import { MessageList } from './message-list.tsx';
import { useSteadyTop } from './steady-top.ts';

/** The list grouped by sender or folder. Only expanded groups have rows. */
export const GroupedList = memo(function GroupedList({ groups }: { groups: readonly MessageGroup[] }) {
  const { workspace, state, view } = useWorkspace();
  // The group of a new letter moves to the top.
  useSteadyTop(groups);
  // Without an open message this matches no key, and no group is current. The search goes through
  // the group's messages, not its rows, so a collapsed group is marked too.
  const openKey = state.openMessage && messageKey(state.openMessage);
  return groups.map((group) => (
    <MessageGroupSection
      key={group.key}
      group={group}
      mode={view.listMode}
      expanded={state.expandedGroups.has(group.key)}
      current={group.messages.some((message) => messageKey(message) === openKey)}
      countLabel={pluralRu(group.messages.length, 'письмо', 'письма', 'писем')}
      onToggle={() => workspace.toggleGroup(group.key)}
    >
      <MessageList messages={group.messages} />
    </MessageGroupSection>
  ));
});
