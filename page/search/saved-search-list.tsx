import { Search, X } from 'lucide-react';
import { IconButton } from '../kit/icon-button.tsx';

export type SavedSearchEntry = { id: string; name: string; unavailable?: string };
export type SavedSearchListProps = {
  searches: readonly SavedSearchEntry[];
  activeId: string | undefined;
  onOpen: (id: string) => void;
  onRemove: (id: string) => void;
  removingId: string | undefined;
};

export function SavedSearchList({ searches, activeId, onOpen, onRemove, removingId }: SavedSearchListProps) {
  return (
    <section aria-label="Сохранённые поиски">
      {searches.map(({ id, name, unavailable }) => (
        <div key={id} style={{ display: 'flex' }}>
          <button
            type="button"
            className="folder-entry"
            data-saved-search={id}
            title={name}
            aria-current={id === activeId ? 'page' : undefined}
            aria-disabled={Boolean(unavailable)}
            onClick={() => !unavailable && onOpen(id)}
          >
            <Search />
            <span className="ellipsis">{name}</span>
          </button>
          <IconButton
            label={`Удалить поиск «${name}»`}
            disabled={removingId !== undefined}
            onClick={() => onRemove(id)}
          >
            <X />
          </IconButton>
        </div>
      ))}
    </section>
  );
}
