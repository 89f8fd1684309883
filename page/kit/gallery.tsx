import { Archive, LoaderCircle, Star, Trash2 } from 'lucide-react';
import { createRoot } from 'react-dom/client';
import './look.css';
import { BrandMark } from './brand.tsx';
import { IconButton } from './icon-button.tsx';
import { InlineError } from './inline-error.tsx';

// Every control in one theme, for looking at: gallery.html?theme=cosmos&accent=green
const wanted = new URLSearchParams(location.search);
const theme = wanted.get('theme') ?? 'light';
document.documentElement.dataset.theme = ['light', 'gray'].includes(theme) ? 'light' : 'dark';
document.documentElement.dataset.appearanceTheme = theme;
document.documentElement.dataset.appearanceAccent = wanted.get('accent') ?? 'blue';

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
          <span className="chip">АБ</span> Анна Белова
        </button>
        <button type="button" className="list-item">
          <span className="chip">С</span> Студия <span className="tag">Черновик</span>
        </button>
      </div>
      <InlineError>Не удалось сохранить. Проверьте подключение.</InlineError>
    </main>
  );
}

const root = document.getElementById('root');
if (root) createRoot(root).render(<Gallery />);
