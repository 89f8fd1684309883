/*
 * Draws the header of a message group with its rows below, and the control that switches between
 * the list and its groupings. Both components are driven by their props: clicks only call onToggle
 * or onChange, and the parent answers with a new expanded or mode.
 */
import { ChevronDown, Folder, List, type LucideIcon, UserRound } from 'lucide-react';
import type { ReactNode } from 'react';
import type { GroupingMode, MessageGroup } from '../../model/grouping.ts';
import './group-section.css';

type MessageGroupSectionProps = {
  group: MessageGroup;
  mode: GroupingMode;
  expanded: boolean;
  current: boolean;
  /**
   * Used in the button's spoken label only; the visible number is messages.length.
   */
  countLabel: string;
  onToggle: () => void;
  children: ReactNode;
};

/**
 * Rows exist only while the group is expanded, but the count in the header comes from the group
 * itself and shows either way.
 */
export function MessageGroupSection(props: MessageGroupSectionProps) {
  const { group, mode, expanded, current, countLabel, onToggle, children } = props;
  // The detail may be missing, and filter(Boolean) then drops it along with its separator: "Anna"
  // with "3 письма" is read as "Anna, 3 письма".
  const { label, detail, messages } = group;
  const Icon = mode === 'folder' ? Folder : UserRound;
  return (
    <section className="message-group">
      <button
        type="button"
        aria-label={[label, detail, countLabel].filter(Boolean).join(', ')}
        aria-expanded={expanded}
        aria-current={current}
        onClick={onToggle}
      >
        <Icon />
        <span title={[label, detail].filter(Boolean).join(' · ')}>
          <b className="ellipsis">{label}</b>
          {detail && <small className="ellipsis">{detail}</small>}
        </span>
        <span className="count">{messages.length}</span>
        <ChevronDown className="chevron" />
      </button>
      {expanded && children}
    </section>
  );
}

/**
 * The order here is the order of the buttons. Each mode may occur once, because it's also the
 * React key.
 */
const GROUPING_MODES: { mode: GroupingMode; label: string; icon: LucideIcon }[] = [
  { mode: 'list', label: 'Списком', icon: List },
  { mode: 'sender', label: 'По отправителям', icon: UserRound },
  { mode: 'folder', label: 'По папкам', icon: Folder },
];

type GroupingControlProps = { mode: GroupingMode; onChange: (mode: GroupingMode) => void };

export function GroupingControl({ mode, onChange }: GroupingControlProps) {
  return (
    <div className="grouping-control" role="group" aria-label="Группировка писем">
      {GROUPING_MODES.map((choice) => (
        <button
          key={choice.mode}
          type="button"
          aria-pressed={choice.mode === mode}
          onClick={() => onChange(choice.mode)}
        >
          <choice.icon />
          {choice.label}
        </button>
      ))}
    </div>
  );
}
