/*
 * Draws the bar above the panes and, in demo mode, a banner below it. It keeps no state of its
 * own: each press goes through the workspace, and the changed state redraws the bar.
 */
import { PanelLeft, ShieldCheck } from 'lucide-react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { useWorkspace } from '../workspace/workspace.ts';

/**
 * The toggle writes the opposite of the value it was drawn with, and aria-expanded reads that same
 * value. The heading is there for screen readers, as the bar shows a slogan instead.
 */
export function TopBar() {
  const { workspace, state } = useWorkspace();
  return (
    <>
      <header className="top-bar">
        <h1 className="visually-hidden">Velmora Mail</h1>
        <IconButton
          label="Показать папки"
          className="folders-toggle"
          aria-expanded={state.foldersPaneOpen}
          onClick={() => workspace.set({ foldersPaneOpen: !state.foldersPaneOpen })}
        >
          <PanelLeft />
        </IconButton>
        <span className="ellipsis">Ваш день. Ваша почта.</span>
        <button type="button" className="button plain" onClick={() => workspace.openSettings('sync')}>
          <ShieldCheck />
          Личная почта под защитой
        </button>
      </header>
      {state.demo && (
        <section className="demo-banner" aria-label="Демонстрация">
          <span>
            <b>Демонстрация интерфейса</b> · все письма вымышленные, отправка отключена
          </span>
          <button type="button" className="link-button" onClick={() => workspace.setDemo(false)}>
            Выйти из демо
          </button>
        </section>
      )}
    </>
  );
}
