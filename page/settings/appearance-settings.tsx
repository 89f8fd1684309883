/*
 * Shows the appearance controls under a live preview and writes each choice straight to the
 * workspace; there is no save step and no local copy of the values. Data goes one way: the
 * controls render from `state.appearance`, a handler sends a patch with just the changed fields
 * through `changeAppearance`, and the new state comes back through `useWorkspace`. Theme and
 * system following are linked, because picking a theme by hand also switches following off.
 */
import { Check } from 'lucide-react';
import { useId } from 'react';
import { APPEARANCE_ACCENTS, APPEARANCE_THEMES, type LocalAppearance } from '../model/appearance.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { AppearancePreview } from './appearance-preview.tsx';
import { ScaleSlider } from './scale-slider.tsx';
import './appearance-settings.css';

export function AppearanceSettings() {
  const { workspace, state } = useWorkspace();
  const { appearance } = state;
  const { theme, accent, scale, followSystem, focus, brightCalendar } = appearance;
  // Taken off the workspace object and called bare, so `changeAppearance` has to work without
  // `this`. Callers pass only the fields that change, for example `{ accent: id }`, and rely on
  // the others being kept.
  const onChange = workspace.changeAppearance;
  return (
    <div className="appearance-settings">
      <AppearancePreview focus={focus} />
      <fieldset className="theme-choices">
        <legend>Цветовая тема</legend>
        {APPEARANCE_THEMES.map(({ id, label }) => (
          <label key={id}>
            <input
              type="radio"
              name="theme"
              checked={theme === id}
              onChange={() => onChange({ theme: id, followSystem: false })}
              onClick={() => {
                // A click on a radio that is already checked fires no change event, so this is the
                // only way to keep the current theme while leaving system following. A click on
                // another theme fails the `theme === id` test, as `theme` is still the old value,
                // and `onChange` sends the one patch instead.
                if (theme === id && followSystem) onChange({ followSystem: false });
              }}
            />
            <span className="theme-sample" data-appearance-theme={id} aria-hidden="true">
              <i />А
            </span>
            {label}
          </label>
        ))}
      </fieldset>
      <fieldset className="accent-choices">
        <legend>Акцентный цвет</legend>
        {APPEARANCE_ACCENTS.map(({ id, label, swatch }) => (
          <label key={id} title={label} style={{ '--swatch': swatch }}>
            <input
              type="radio"
              name="accent"
              aria-label={label}
              checked={accent === id}
              onChange={() => onChange({ accent: id })}
            />
            <Check aria-hidden="true" />
          </label>
        ))}
      </fieldset>
      <ScaleSlider scale={scale} onChange={(chosen) => onChange({ scale: chosen })} />
      <label className="setting-row">
        Непрочитанные в боковой панели
        <select
          value={appearance.railUnreadIndicator}
          onChange={({ target }) =>
            onChange({ railUnreadIndicator: target.value as LocalAppearance['railUnreadIndicator'] })
          }
        >
          <option value="count">Показывать количество</option>
          <option value="dot">Показывать индикатор</option>
          <option value="off">Скрыть</option>
        </select>
      </label>
      <label className="setting-row">
        Вид списка писем
        <select
          value={appearance.messageListView}
          onChange={({ target }) =>
            onChange({ messageListView: target.value === 'compact' ? 'compact' : 'regular' })
          }
        >
          <option value="regular">Обычный</option>
          <option value="compact">Компактный</option>
        </select>
      </label>
      <AppearanceSwitch
        label="Тема как в системе"
        description="Переключает светлую и тёмную темы вместе с настройками системы."
        checked={followSystem}
        onChange={(checked) => onChange({ followSystem: checked })}
      />
      <AppearanceSwitch
        label="Фокусироваться на рабочей области"
        description="Приглушает боковые панели во время работы со списком писем или открытым письмом."
        checked={focus}
        onChange={(checked) => onChange({ focus: checked })}
      />
      <AppearanceSwitch
        label="Яркие цвета в календаре"
        description="Выделяет события календаря насыщенным акцентным цветом в любой теме."
        checked={brightCalendar}
        onChange={(checked) => onChange({ brightCalendar: checked })}
      />
    </div>
  );
}

/**
 * `onChange` receives the new checked state rather than the event, so a caller can put it straight
 * into a patch.
 */
type SwitchProps = {
  label: string;
  description: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
};

/**
 * Fully controlled: the box shows `checked` from the props and moves only when the parent renders
 * it with the new value.
 */
function AppearanceSwitch({ label, description, checked, onChange }: SwitchProps) {
  // Several switches share the page, so each needs its own id. The description's id is derived
  // from it. `aria-labelledby` points at the title alone; otherwise the wrapping label would make
  // the description part of the switch's name as well.
  const id = useId();
  return (
    <label className="setting-row">
      <span>
        <span id={id}>{label}</span>
        <small id={`${id}-description`}>{description}</small>
      </span>
      <input
        type="checkbox"
        role="switch"
        aria-checked={checked}
        className="switch"
        aria-labelledby={id}
        aria-describedby={`${id}-description`}
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
      />
    </label>
  );
}
