import { type ReactNode, useSyncExternalStore } from 'react';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { AttachmentRows, SourceAttachmentChoice } from './compose-attachments.tsx';
import type { ComposeSessionState } from './compose-session.ts';
import type { Composer } from './composer.ts';
import { SharedDraftLock } from './shared-draft-lock.tsx';
import { ComposeSignature } from './signature/compose-signature.tsx';

type Props = {
  composer: Composer;
  state: ComposeSessionState;
  showsSignature: boolean;
  showsFiles: boolean;
  onSignatureSettings: () => void;
  /** Called after the saved draft has replaced the composer's content. */
  onReloaded: () => void;
  children: ReactNode;
};

/** Parts with a use of their own for a press. The text of an error can be selected. */
const CONTROLS = 'button, input, select, label, .inline-error';

/** The part below the letter's text: its signature and files, and the reason why it can't be sent. */
export function ComposeAdditions(props: Props) {
  const { composer, state, showsSignature, showsFiles, onSignatureSettings, onReloaded, children } = props;
  const { signature, actions, sources } = composer;
  const { settings, error: settingsError } = useSyncExternalStore(signature.subscribe, signature.get);
  const { draft, running, sharedState, error } = state;
  const isOff = running !== undefined || sharedState !== undefined;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the caret where it is
    <div
      className="compose-additions"
      // The signature looks like a part of the text: a press beside its controls doesn't take the caret away.
      onMouseDown={(event) => {
        if (!(event.target as Element).closest(CONTROLS)) event.preventDefault();
      }}
    >
      {showsSignature && (
        <ComposeSignature
          signature={draft.mailSignature}
          settings={settings}
          error={settingsError}
          disabled={isOff}
          onRetry={signature.loadSettings}
          onChange={signature.choose}
          onSettings={onSignatureSettings}
        />
      )}
      {sources && showsFiles && (
        <SourceAttachmentChoice
          sources={sources}
          draft={draft}
          disabled={isOff}
          onAttach={actions.attachChosen}
        />
      )}
      {showsFiles && (
        <AttachmentRows
          attachments={draft.attachments}
          disabled={isOff}
          onRemove={actions.removeAttachment}
        />
      )}
      {error && <InlineError>{error}</InlineError>}
      {sharedState && (
        <SharedDraftLock
          state={sharedState}
          disabled={running !== undefined}
          onCopy={actions.saveCopy}
          onReload={async () => {
            await actions.reload();
            signature.addDefault();
            onReloaded();
          }}
        />
      )}
      {children}
    </div>
  );
}
