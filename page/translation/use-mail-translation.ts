import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { messageKey } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { canTranslateHere, deviceTranslationEnvironment } from './device-translator.ts';
import { createLetterTranslation } from './letter-translation.ts';

const NONE = () => undefined;
const NEVER = () => () => {};

/** Undefined if there is nothing to translate or no translator. */
export function useMailTranslation(message: OpenMessage) {
  const { state, view } = useWorkspace();
  const { syncOwner } = view;
  const { subject, text = '' } = message;
  const canTranslate = view.desktop && state.reading !== 'loading' && `${subject}${text}`.trim() !== '';
  const offered = syncOwner ? state.snapshot.mailConnections.mailTranslation : undefined;
  const languages = offered?.languages.join(' ') ?? '';
  const device = useDeviceTranslation();
  const key = messageKey(message);

  const translation = useMemo(
    () =>
      canTranslate && key && (device || languages)
        ? createLetterTranslation({
            subject,
            text,
            syncOwner,
            device,
            languages: languages ? languages.split(' ') : [],
          })
        : undefined,
    [canTranslate, key, subject, text, syncOwner, device, languages],
  );
  useEffect(() => () => translation?.cancel(), [translation]);
  const shown = useSyncExternalStore(translation?.subscribe ?? NEVER, translation?.get ?? NONE);
  return {
    translation,
    /** Set while the translation is shown in place of the letter. */
    translated: shown && !shown.original ? shown.result : undefined,
  };
}

let probe: Promise<boolean> | undefined;

function useDeviceTranslation(): boolean {
  const [isThere, setThere] = useState(false);
  useEffect(() => {
    probe ??= canTranslateHere(deviceTranslationEnvironment());
    void probe.then(setThere);
  }, []);
  return isThere;
}
