import { accountInitials } from './format.ts';

type Props = { name: string; emoji?: string | undefined; color?: string | undefined };

/** The mark of a mailbox, a group or a person: their emoji, else their initials. The name stands beside it. */
export function Chip({ name, emoji, color }: Props) {
  return (
    <span className="chip" style={{ '--chip': color || undefined }} aria-hidden="true">
      {emoji || accountInitials(name)}
    </span>
  );
}
