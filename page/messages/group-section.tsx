/*
 * Draws one collapsible group of messages and the row of buttons that picks the grouping mode.
 * Neither component keeps state of its own: the parent passes expanded and mode and hears of
 * clicks through onToggle and onChange, so the screen changes only when it passes new props.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { GroupingMode, MessageGroup } from './grouping.ts';

export type MessageGroupSectionProps = {
  group: MessageGroup;
  mode: GroupingMode;
  expanded: boolean;
  /** It holds the open message. */
  current: boolean;
  /**
   * Shown as it is; the caller does the counting and the wording.
   */
  countLabel: string;
  onToggle: () => void;
  children: ReactNode;
};

/**
 * The children are rendered only while expanded, so collapsing a group unmounts its rows and drops
 * any state that they hold.
 */
export function MessageGroupSection(props: MessageGroupSectionProps) {
  const { group, expanded, current, countLabel, onToggle, children } = props;
  return (
    <section>
      <button
        type="button"
        className="list-item"
        aria-expanded={expanded}
        aria-current={current}
        onClick={onToggle}
      >
        {expanded ? <ChevronDown /> : <ChevronRight />}
        <b className="ellipsis">{group.label}</b>
        <small>{countLabel}</small>
      </button>
      {expanded && children}
    </section>
  );
}

const MODES: { mode: GroupingMode; label: string }[] = [
  { mode: 'list', label: 'Списком' },
  { mode: 'sender', label: 'По отправителям' },
  { mode: 'folder', label: 'По папкам' },
];

type GroupingControlProps = { mode: GroupingMode; onChange: (mode: GroupingMode) => void };

export function GroupingControl({ mode, onChange }: GroupingControlProps) {
  return (
    <div className="quick-filters" role="group" aria-label="Группировка писем">
      {MODES.map((choice) => (
        <button
          key={choice.mode}
          type="button"
          className="filter"
          aria-pressed={choice.mode === mode}
          onClick={() => onChange(choice.mode)}
        >
          {choice.label}
        </button>
      ))}
    </div>
  );
}
