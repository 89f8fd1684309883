/*
 * Holds the state shared by the sync controls: which step is running and whether new ones may
 * start. Work passes through take, which marks the step and refreshes the state after a failure,
 * and change adds a refresh after success. Errors are thrown on to the run function given by the
 * settings section. SyncButton reads the same control to show its spinner.
 */
import { LoaderCircle, type LucideIcon } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { SettingsSectionProps } from '../workspace/settings-section.ts';
import { useWorkspace } from '../workspace/workspace.ts';

type SyncStep =
  | 'auth'
  | 'registration'
  | 'recovery'
  | 'logout'
  | 'runAuto'
  | 'enableAuto'
  | 'disableAuto'
  | 'push'
  | 'pull'
  | 'replaceLegacy';
export type SyncControl = ReturnType<typeof useSyncControl>;

/** Runs the sync steps that the user starts, one at a time. */
export function useSyncControl({ busy, run }: Pick<SettingsSectionProps, 'busy' | 'run'>) {
  const { workspace, state } = useWorkspace();
  const [step, setStep] = useState<SyncStep>();

  async function take(next: SyncStep, work: () => Promise<unknown>): Promise<void> {
    // Marks the step before run starts, so that the matching button can show its spinner.
    setStep(next);
    await run(async () => {
      try {
        await work();
      } catch (failure) {
        // The service may have ended the sign-in, so the state is read again after a failure.
        await workspace.refreshStateSnapshot().catch(() => {});
        // The first error is the one passed on; a failed refresh above is dropped so that it can't
        // hide the cause.
        throw failure;
      }
    });
    setStep(undefined);
  }

  /** A step that may change accounts and settings. */
  const change = (next: SyncStep, work: () => Promise<unknown>) =>
    take(next, async () => {
      // Read before the work, to compare with the state afterwards. If it was true and is now
      // false, the session ended during the step, which is an error except for 'logout'. When
      // signing in it starts as false, so the check doesn't apply.
      const { connected } = workspace.get().snapshot.sync;
      await work();
      const { sync } = await workspace.refreshStateSnapshot();
      workspace.raiseReload();
      if (connected && !sync.connected && next !== 'logout') {
        throw new Error('Сессия синхронизации завершилась. Войдите снова.');
      }
    });

  // busy covers running work only; disabled also blocks steps in the demo.
  return { take, change, step, busy, disabled: busy || state.demo };
}

type ButtonProps = {
  control: SyncControl;
  step: SyncStep;
  icon?: LucideIcon;
  look?: 'primary' | 'plain' | '';
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
};

export function SyncButton(props: ButtonProps) {
  // The spinner takes the place of the icon, so a button without an icon shows none. The empty
  // default look would leave 'button ' with a space, hence the trimEnd in the class name.
  const { control, step, icon: Icon, look = '', disabled, onClick, children } = props;
  return (
    <button
      type="button"
      className={`button ${look}`.trimEnd()}
      disabled={control.disabled || disabled}
      onClick={onClick}
    >
      {Icon && (control.step === step ? <LoaderCircle className="spin" /> : <Icon />)}
      {children}
    </button>
  );
}
