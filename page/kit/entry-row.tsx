import type { ReactNode } from 'react';

type Props = {
  /** A chip, an icon or a dot. */
  mark?: ReactNode;
  title: ReactNode;
  /** A second, quieter line. */
  detail?: ReactNode;
  /** A column of its own before the actions. */
  aside?: ReactNode;
  /** Icon buttons, a switch or plain buttons. */
  actions?: ReactNode;
  /** Below all of it, such as why an action failed. */
  children?: ReactNode;
};

/** One thing in a list of people, devices, mailboxes, rules or reminders. It stands in a `<ul className="entries">`. */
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
