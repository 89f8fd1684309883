/*
 * Draws a sample page of the shared controls, so that their look can be judged in one theme and
 * accent at a time. While the module loads, it reads both from the address and writes them to data
 * attributes of the html element. Only then does it render, so the first render already has them.
 * Gallery lays out the fixed samples in one column and places Lists among them. Lists keeps the
 * state of the samples that react: the chosen tab, the search text and whether the dialog is open.
 */
import { Archive, LoaderCircle, Pencil, Plus, Star, Trash2, Users } from 'lucide-react';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import './look.css';
import { Chip } from '../controls/chip.tsx';
import { FindField } from '../controls/find-field.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { InlineError } from '../controls/inline-error.tsx';
import { SectionTabs } from '../controls/section-tabs.tsx';
import { Setting } from '../controls/setting.tsx';
import { TextField } from '../controls/text-field.tsx';
import { EmptyState } from '../lists/empty-state.tsx';
import { EntryRow } from '../lists/entry-row.tsx';
import { Modal } from '../overlays/modal.tsx';
import { BrandMark } from './brand.tsx';

// Shows every control in one theme: gallery.html?theme=cosmos&accent=green
const wanted = new URLSearchParams(location.search);
/**
 * Without a parameter the page is light. The name isn't checked against a list of themes, so an
 * unknown one is passed on as it is.
 */
const theme = wanted.get('theme') ?? 'light';
// The page sets two theme attributes: this one has just two values, the next one has the exact
// name. For example, cosmos gives dark and cosmos, while gray gives light and gray. A name other
// than light or gray counts as dark here.
document.documentElement.dataset.theme = ['light', 'gray'].includes(theme) ? 'light' : 'dark';
document.documentElement.dataset.appearanceTheme = theme;
document.documentElement.dataset.appearanceAccent = wanted.get('accent') ?? 'blue';

/**
 * The state lives here and not inside the dialog, so the tab and the search text are still there
 * when the dialog is closed and opened again.
 */
function Lists() {
  const [tab, setTab] = useState('people');
  // Inside this component the name means the search text and hides the address parameters of the
  // same name above.
  const [wanted, setWanted] = useState('');
  const [open, setOpen] = useState(false);
  // The same element is used on the page and in the dialog. Both copies read and set one state, so
  // a tab chosen in one is also the current one in the other. The choice doesn't change the list
  // below.
  const tabs = (
    <SectionTabs
      label="Разделы"
      tabs={[
        { tab: 'people', label: 'Люди' },
        { tab: 'devices', label: 'Устройства' },
      ]}
      current={tab}
      onChange={setTab}
    />
  );
  // Also used twice, on the page and in the dialog. The two rows fill the slots differently: the
  // first has an aside and two icon buttons, the second has no aside, a plain button with text and
  // a dot whose colour comes from its own --chip value.
  const list = (
    <ul className="entries">
      <EntryRow
        mark={<Chip name="Борис Орлов" />}
        title="Борис Орлов"
        detail="orlov.foto@example.test"
        aside="Папка · Подрядчики"
        actions={
          <>
            <IconButton label="Изменить">
              <Pencil />
            </IconButton>
            <IconButton label="Удалить" className="danger">
              <Trash2 />
            </IconButton>
          </>
        }
      />
      <EntryRow
        mark={<i className="dot" style={{ '--chip': '#c07a35' }} />}
        title="Ноутбук Анны"
        detail="Сессия до 2 апр. 2026 г., 21:47"
        actions={
          <button type="button" className="button plain">
            Отключить
          </button>
        }
      />
    </ul>
  );
  // A fragment adds no element of its own, so the tabs, the list and the sections become separate
  // items of the grid in Gallery and get its gap of 20 between them. In the dialog, any search
  // text replaces the list with the empty state, because nothing is really searched. Clearing the
  // field brings the list back.
  return (
    <>
      {tabs}
      {list}
      <div className="sections">
        <Setting name="Автоматическая синхронизация">
          <p className="state">
            <i className="dot good" /> Синхронизация включена
          </p>
          <div className="buttons">
            <button type="button" className="button" onClick={() => setOpen(true)}>
              Открыть список
            </button>
            <button type="button" className="button tonal">
              Добавить
            </button>
            <button type="button" className="button danger-quiet">
              Удалить
            </button>
          </div>
        </Setting>
        <Setting name="На своём тоне">
          <div className="panel">
            <div className="field-columns">
              <TextField label="Имя" value="Борис" onChange={() => {}} />
              <TextField label="Фамилия" value="Орлов" onChange={() => {}} />
            </div>
          </div>
        </Setting>
      </div>
      {open && (
        <Modal
          title="Адресная книга"
          wide
          tall
          onClose={() => setOpen(false)}
          tools={
            <>
              {tabs}
              <FindField label="Поиск" value={wanted} onChange={setWanted} />
              <button type="button" className="button primary">
                <Plus /> Новый контакт
              </button>
            </>
          }
          footer={
            <>
              <span className="note start">Контактов: 1</span>
              <button type="button" className="button" onClick={() => setOpen(false)}>
                Готово
              </button>
            </>
          }
        >
          {wanted ? <EmptyState icon={Users}>Никого не нашлось.</EmptyState> : list}
        </Modal>
      )}
    </>
  );
}

/**
 * The inputs here are uncontrolled: defaultChecked sets only the first state, so the checkbox and
 * the switch can be toggled without a handler. The two text fields in Lists differ, as they get a
 * fixed value and a handler that does nothing.
 */
function Gallery() {
  return (
    <main style={{ display: 'grid', gap: 20, padding: 32, maxWidth: 620 }}>
      <h1 style={{ display: 'flex', gap: 12, alignItems: 'center', fontSize: 'var(--text-xl)' }}>
        <BrandMark size={40} /> Письма и настройки
      </h1>
      <p className="note">Пояснение под заголовком, спокойным цветом</p>
      <div style={{ display: 'flex', gap: 8, flexWrap: 'wrap' }}>
        <button type="button" className="button primary">
          Сохранить
        </button>
        <button type="button" className="button">
          Отмена
        </button>
        <button type="button" className="button danger">
          Удалить
        </button>
        <button type="button" className="button plain">
          Сбросить
        </button>
        <button type="button" className="button primary" disabled>
          <LoaderCircle className="spin" /> Сохраняем…
        </button>
        <button type="button" className="link-button">
          Подробнее
        </button>
      </div>
      <div style={{ display: 'flex', gap: 4 }}>
        <IconButton label="В архив">
          <Archive />
        </IconButton>
        <IconButton label="Избранное" pressed>
          <Star />
        </IconButton>
        <IconButton label="В корзину" disabled>
          <Trash2 />
        </IconButton>
      </div>
      <label className="field">
        Название группы
        <input placeholder="Например, работа" />
        <small>До 80 символов</small>
      </label>
      <label className="field">
        Папка
        <select>
          <option>Входящие</option>
        </select>
      </label>
      <label className="check">
        <input type="checkbox" defaultChecked /> Только непрочитанные
      </label>
      <label className="check">
        <input type="checkbox" className="switch" defaultChecked /> Тема как в системе
      </label>
      <div role="group" aria-label="Список">
        <button type="button" className="list-item" aria-current="true">
          <Chip name="Анна Белова" /> Анна Белова
        </button>
        <button type="button" className="list-item">
          <Chip name="Студия" /> Студия <span className="tag">Черновик</span>
        </button>
      </div>
      <Lists />
      <InlineError>Не удалось сохранить. Проверьте подключение.</InlineError>
    </main>
  );
}

const root = document.getElementById('root');
// A page without this element gets the theme attributes but no samples.
if (root) createRoot(root).render(<Gallery />);
