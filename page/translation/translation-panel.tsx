import { Languages, X } from 'lucide-react';
import { useId, useSyncExternalStore } from 'react';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { onUse } from '../kit/state/on-use.ts';
import { type LetterTranslation, TRANSLATION_LANGUAGES, type TranslationView } from './letter-translation.ts';
import './translation.css';

const names = onUse(() => new Intl.DisplayNames('ru', { type: 'language' }));

export function TranslationPanel({ translation }: { translation: LetterTranslation }) {
  const view = useSyncExternalStore(translation.subscribe, translation.get);
  const { device, privateLanguages, translate, toggleOriginal, changeLanguage } = translation;
  const { target, source, engine, original, busy, manualSource, result, error, notice } = view;
  const isPrivate = engine === 'private';
  const languages = isPrivate ? privateLanguages : TRANSLATION_LANGUAGES;
  const sources = source === 'auto' || languages.includes(source) ? languages : [...languages, source];
  const isDisclosed = isPrivate && !result;
  const disclosure = useId();

  return (
    <section className="translation" aria-label="Перевод письма">
      {isDisclosed && (
        <p id={disclosure} className="note">
          На сервер Velmora будут переданы только тема и текст этого письма.
        </p>
      )}
      <button
        type="button"
        className="button plain"
        disabled={busy}
        aria-describedby={isDisclosed ? disclosure : undefined}
        onClick={result ? toggleOriginal : translate}
      >
        <Languages />
        {mainLabel(view)}
      </button>
      {(device || isPrivate) && (
        <LanguageField
          label="Язык перевода"
          languages={languages}
          value={target}
          onChange={(language) => changeLanguage('target', language)}
        />
      )}
      {manualSource && (
        <LanguageField
          label="Язык оригинала"
          languages={['auto', ...sources]}
          value={source}
          onChange={(language) => changeLanguage('source', language)}
        />
      )}
      {busy && (
        <button type="button" className="button plain" onClick={translation.cancel}>
          <X />
          Отменить перевод
        </button>
      )}
      {busy && <ProgressLine>{progressText(view)}</ProgressLine>}
      {error && <InlineError>{error}</InlineError>}
      {notice && (
        <p className="note" role="status">
          {notice}
        </p>
      )}
      {device && (isPrivate || privateLanguages.length > 0) && (
        <button
          type="button"
          className="link-button other-engine"
          onClick={isPrivate ? translation.deviceSetup : translation.privateSetup}
        >
          {isPrivate ? 'Выбрать перевод на устройстве' : 'Выбрать перевод на сервере Velmora'}
        </button>
      )}
      {result && !original && (
        <p className="note translated-to" role="status">
          Перевод · {languageLabel(result.targetLanguage)}
        </p>
      )}
    </section>
  );
}

function mainLabel({ result, original, engine }: TranslationView): string {
  if (result) return original ? 'Показать перевод' : 'Показать оригинал';
  return engine === 'private' ? 'Перевести на сервере Velmora' : 'Перевести письмо';
}

function progressText({ active }: TranslationView): string {
  if (!active) return 'Переводим письмо…';
  const what = active.stage === 'detection' ? 'Загружаем распознавание языка' : 'Загружаем языковую модель';
  return `${what} · ${active.percent}%`;
}

type FieldProps = {
  label: string;
  languages: readonly string[];
  value: string;
  onChange: (language: string) => void;
};

function LanguageField({ label, languages, value, onChange }: FieldProps) {
  return (
    <label className="translation-language">
      {label}
      <select value={value} onChange={({ target }) => onChange(target.value)}>
        {languages.map((language) => (
          <option key={language} value={language}>
            {language === 'auto' ? 'Определить автоматически' : languageLabel(language)}
          </option>
        ))}
      </select>
    </label>
  );
}

function languageLabel(code: string): string {
  try {
    const name = names().of(code) ?? code;
    return name.charAt(0).toLocaleUpperCase('ru') + name.slice(1);
  } catch {
    return code;
  }
}
