/*
 * Loads the folders of an account through the desktop bridge and offers them in a select. The hook
 * ties each answer to the account and attempt that asked for it, so folders of one mailbox are
 * never offered for another. The field only displays the hook's result and reports the chosen
 * path.
 */
import { useEffect, useState } from 'react';
import { takesMail } from '../../shared/mail/folder.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';

/**
 * `paths` is `undefined` until the current request succeeds, and an empty array means that the
 * account has no suitable folder. `error` is empty unless that request failed.
 */
type Destinations = { paths: string[] | undefined; error: string; retry: () => void };
type DestinationProps = Destinations & {
  value: string;
  disabled: boolean;
  onChange: (path: string) => void;
};

/**
 * A chosen path that isn't among the folders is still listed, but disabled. Without that option
 * the select couldn't show the rule's present value.
 */
export function DestinationField({ paths, value, disabled, onChange }: DestinationProps) {
  const prompt = paths?.length ? 'Выберите папку' : paths ? 'Нет доступных папок' : 'Загружаем папки…';
  return (
    <label className="field">
      Папка назначения
      <select
        value={value}
        disabled={disabled || !paths?.length}
        onChange={({ target }) => onChange(target.value)}
      >
        <option value="">{prompt}</option>
        {value && !paths?.includes(value) && (
          <option value={value} disabled>
            {value}
          </option>
        )}
        {paths?.map((path) => (
          <option key={path} value={path}>
            {path}
          </option>
        ))}
      </select>
    </label>
  );
}

/** The folders that a letter can be moved to. Loaded only when a move is chosen. */
export function useDestinations(accountId: string, isWanted: boolean): Destinations {
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; paths?: string[]; error?: string }>();
  // The attempt is part of the key, so a retry changes it from `a 0` to `a 1`, which runs the
  // effect again for the same account.
  const key = `${accountId} ${attempt}`;

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    requireDesktopBridge()
      .listFolders(accountId)
      .then(
        (folders) => {
          if (isCurrent) setAnswer({ key, paths: folders.filter(takesMail).map(({ path }) => path) });
        },
        (error) => {
          if (isCurrent) setAnswer({ key, error: errorMessage(error) });
        },
      );
    // An answer that arrives after a change of account, a retry or unmounting is dropped.
    return () => {
      isCurrent = false;
    };
  }, [accountId, isWanted, key]);

  // Right after a change of account the state still holds the previous answer. Comparing keys
  // hides it at once, before the new answer arrives.
  const current = isWanted && answer?.key === key ? answer : undefined;
  return {
    paths: current?.paths,
    error: current?.error ?? '',
    retry: () => setAttempt(attempt + 1),
  };
}
