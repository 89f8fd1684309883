type Props = { total?: number | undefined; unread?: number | undefined };

export function FolderCounts({ total, unread }: Props) {
  const count = unread ?? total;
  return count === undefined ? null : <span className="count">{count}</span>;
}
