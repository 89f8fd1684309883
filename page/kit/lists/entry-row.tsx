import type { ReactNode } from 'react';

type Props = {
  mark?: ReactNode;
  title: ReactNode;
  detail?: ReactNode;
  aside?: ReactNode;
  /** Icon buttons, a switch or plain buttons. */
  actions?: ReactNode;
  /** Content below the row, for example an error. */
  children?: ReactNode;
};

/** A row in a list of people, devices, mailboxes, rules or reminders. Use it inside `<ul className="entries">`. */
export function EntryRow({ mark, title, detail, aside, actions, children }: Props) {
  return (
    <li className="entry-row">
      {mark}
      <div className="entry-text">
        <b className="ellipsis">{title}</b>
        {detail && <small className="ellipsis">{detail}</small>}
      </div>
      {aside && <span className="entry-aside ellipsis">{aside}</span>}
      {actions && <div className="entry-tools">{actions}</div>}
      {children}
    </li>
  );
}
