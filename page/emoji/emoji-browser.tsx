import {
  Cat,
  Clock,
  Flag,
  Hash,
  Lightbulb,
  type LucideIcon,
  Plane,
  Smile,
  Trophy,
  UtensilsCrossed,
} from 'lucide-react';
import {
  type KeyboardEvent,
  memo,
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { handleGridArrowKeys } from '../kit/lists/grid-keys.ts';
import {
  EMOJI_CATEGORIES,
  EMOJI_PLACEHOLDER,
  type EmojiCategory,
  type EmojiEntry,
  emojiSearchTerms,
  findEmoji,
  loadEmojiCatalog,
  loadRecentEmoji,
  rememberEmoji,
} from './emoji-catalog.ts';

const ICONS: Readonly<Record<EmojiCategory, LucideIcon>> = {
  recent: Clock,
  people: Smile,
  nature: Cat,
  food: UtensilsCrossed,
  travel: Plane,
  activities: Trophy,
  objects: Lightbulb,
  symbols: Hash,
  flags: Flag,
};

type Props = { value: string; onChange: (emoji: string) => void; disabled: boolean };

export function EmojiBrowser({ value, onChange, disabled }: Props) {
  const { catalog, failed } = useEmojiCatalog();
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState<EmojiCategory>('people');
  const [recent, setRecent] = useState(loadRecentEmoji);
  const results = useRef<HTMLDivElement>(null);

  const searching = emojiSearchTerms(search).length > 0;
  // Typing stays responsive while the hundreds of buttons of the last search are drawn.
  const deferred = useDeferredValue(search);
  const found = useMemo(
    () => (catalog ? findEmoji(catalog, deferred, category, recent) : []),
    [catalog, deferred, category, recent],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: other results begin at their top
  useEffect(() => {
    if (results.current) results.current.scrollTop = 0;
  }, [category, search]);

  const latestChange = useRef(onChange);
  useEffect(() => {
    latestChange.current = onChange;
  });
  const choose = useCallback((emoji: string) => {
    latestChange.current(emoji);
    setRecent((known) => rememberEmoji(known, emoji));
  }, []);

  function onSearchKey(event: KeyboardEvent) {
    if (event.key === 'Enter') event.preventDefault();
    if (event.key !== 'ArrowDown') return;
    event.preventDefault();
    results.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus();
  }

  return (
    <>
      <div className="picker-heading">
        <b>Эмодзи</b>
        <button
          type="button"
          className="button plain"
          disabled={disabled || value === ''}
          onClick={() => onChange('')}
        >
          Удалить эмодзи
        </button>
      </div>
      <input
        type="search"
        aria-label="Поиск эмодзи"
        placeholder={EMOJI_PLACEHOLDER}
        autoComplete="off"
        value={search}
        disabled={disabled}
        onChange={({ target }) => setSearch(target.value)}
        onKeyDown={onSearchKey}
      />
      <div role="group" className="emoji-categories" aria-label="Категории эмодзи">
        {EMOJI_CATEGORIES.map(({ id, label }) => {
          const Icon = ICONS[id];
          return (
            <IconButton
              key={id}
              label={label}
              pressed={id === category && !searching}
              disabled={disabled}
              onClick={() => {
                setCategory(id);
                setSearch('');
              }}
            >
              <Icon />
            </IconButton>
          );
        })}
      </div>
      <small className="note">
        {searching ? 'Результаты поиска' : EMOJI_CATEGORIES.find(({ id }) => id === category)?.label}
      </small>
      <div ref={results} className="emoji-results">
        <EmojiGrid key={category} entries={found} value={value} disabled={disabled} onChoose={choose} />
        {found.length === 0 && (
          <p className="note" role="status">
            {emptyText({ failed, loading: !catalog, searching })}
          </p>
        )}
      </div>
    </>
  );
}

function emptyText({
  failed,
  loading,
  searching,
}: Record<'failed' | 'loading' | 'searching', boolean>): string {
  if (failed) return 'Не удалось загрузить список эмодзи.';
  if (loading) return 'Загружаем эмодзи…';
  return searching ? 'Ничего не найдено.' : 'Недавних эмодзи пока нет.';
}

type GridProps = {
  entries: readonly EmojiEntry[];
  value: string;
  disabled: boolean;
  onChoose: (emoji: string) => void;
};

const EmojiGrid = memo(function EmojiGrid({ entries, value, disabled, onChoose }: GridProps) {
  const [focused, setFocused] = useState<string>();
  const listed = (emoji: string | undefined) => entries.some((entry) => entry.value === emoji);
  const reachable = [focused, value].find(listed) ?? entries[0]?.value;
  return (
    <div role="group" className="emoji-grid" aria-label="Эмодзи" onKeyDown={handleGridArrowKeys}>
      {entries.map(({ value: emoji, label }) => (
        <button
          key={emoji}
          type="button"
          title={label}
          aria-label={label}
          aria-pressed={emoji === value}
          tabIndex={emoji === reachable ? 0 : -1}
          disabled={disabled}
          onFocus={() => setFocused(emoji)}
          // Choosing an emoji reorders the recent ones, so the second click of a double click would hit another one.
          onClick={({ detail }) => detail < 2 && onChoose(emoji)}
        >
          {emoji}
        </button>
      ))}
    </div>
  );
});

// Shared by all pickers. After a failed load, the next picker tries again.
let loadedCatalog: EmojiEntry[] | undefined;

function useEmojiCatalog() {
  const [catalog, setCatalog] = useState(loadedCatalog);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    if (loadedCatalog) return;
    setFailed(false);
    loadEmojiCatalog().then(
      (loaded) => {
        loadedCatalog = loaded;
        setCatalog(loaded);
      },
      () => setFailed(true),
    );
  }, []);
  return { catalog, failed };
}
