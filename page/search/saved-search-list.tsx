/*
 * Renders a row per saved search, with one button that opens it and one that removes it. Both
 * report the id to the parent, which holds the state.
 */
import { Search, X } from 'lucide-react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import './search.css';

/**
 * The unavailable text is shown under the name; undefined means that the search can be opened.
 */
type SavedSearchEntry = { id: string; name: string; unavailable?: string };
type Props = {
  searches: readonly SavedSearchEntry[];
  activeId: string | undefined;
  onOpen: (id: string) => void;
  onRemove: (id: string) => void;
  /**
   * While this is set, the remove buttons of all rows are disabled, not just the one with this id.
   */
  removingId: string | undefined;
};

/**
 * An unavailable search gets aria-disabled, not disabled, so its button still takes the focus. The
 * click handler therefore has to check for itself.
 */
export function SavedSearchList({ searches, activeId, onOpen, onRemove, removingId }: Props) {
  return (
    <section className="saved-searches" aria-label="Сохранённые поиски">
      <h3 className="section-label">Сохранённые поиски</h3>
      {searches.map(({ id, name, unavailable }) => (
        <div key={id}>
          <button
            type="button"
            className="folder-entry"
            data-saved-search={id}
            title={name}
            aria-label={name}
            aria-description={unavailable}
            aria-current={id === activeId ? 'page' : undefined}
            aria-disabled={unavailable !== undefined}
            onClick={() => unavailable === undefined && onOpen(id)}
          >
            <Search />
            <span>
              <span className="ellipsis">{name}</span>
              {unavailable && <small className="ellipsis">{unavailable}</small>}
            </span>
          </button>
          <IconButton
            label={`Удалить поиск «${name}»`}
            className="small"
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
