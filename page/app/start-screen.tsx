import { LoaderCircle, RotateCw } from 'lucide-react';
import { BrandLockup } from '../kit/look/brand.tsx';
import { useWorkspace } from '../workspace/workspace.ts';
import './start-screen.css';

/** Shown until the profile is open: a locked mailbox must not look like an empty one. */
export function StartScreen() {
  const { starting, startFailure } = useWorkspace().state;
  if (!startFailure) {
    return (
      <main className="start-screen">
        <LoaderCircle className="spin" />
        <p role="status">Открываем почту…</p>
        <p className="late">
          Если система просит пароль связки ключей, введите его. Её окно может быть позади этого.
        </p>
      </main>
    );
  }
  return (
    <main className="start-screen">
      <BrandLockup />
      <h1>Почта пока не открывается</h1>
      <p role="alert">{startFailure.text}</p>
      <p>Ваши письма остались на месте.</p>
      <button
        type="button"
        className="button primary"
        // biome-ignore lint/a11y/noAutofocus: there is nothing else to do here
        autoFocus
        disabled={starting}
        onClick={startFailure.retry}
      >
        {starting ? <LoaderCircle className="spin" /> : <RotateCw />}
        Повторить
      </button>
    </main>
  );
}
