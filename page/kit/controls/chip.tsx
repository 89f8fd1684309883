import { accountInitials } from '../format.ts';

type Props = { name: string; emoji?: string | undefined; color?: string | undefined };

/** The avatar of a mailbox, group or person: emoji or initials. The name stands beside it. */
export function Chip({ name, emoji, color }: Props) {
  return (
    <span className="chip" style={{ '--chip': color || undefined }} aria-hidden="true">
      {emoji || accountInitials(name)}
    </span>
  );
}
