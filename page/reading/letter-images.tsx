/*
 * Decides whether the remote pictures of an open letter may load and shows the line below the
 * letter that reports or changes this. The stored rules of the account give the default, and a
 * choice made for one letter outranks them. The letter's body and the switch both take their
 * answer from `loadedImages`, so they can't disagree.
 */
import { ShieldCheck } from 'lucide-react';
import { allowsExternalMailImage, exactSender } from '../../shared/mail/external-images.ts';
import { memoizeLast } from '../kit/state/memoize.ts';
import { letterKey, messageKey, messageRef } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import { documentHasRemoteImages, type ExternalImageSource } from './external-images.ts';
import { ReaderImageControls } from './reader-image-controls.tsx';

// Cached, because this is asked at every change of the window and a long letter takes a while to search.
const hasRemoteImages = memoizeLast((document: OpenMessage['document']) =>
  documentHasRemoteImages(document ?? []),
);

/** Returns the letter as a source of pictures if its pictures may be loaded. */
export function loadedImages(message: OpenMessage, state: WorkspaceState): ExternalImageSource | undefined {
  const allowed = allowedByRule(message, state);
  const { imageOverride, reading } = state;
  // The state holds one override, which may belong to another letter and then counts as undefined.
  // Because of `??` below, false still beats a rule that allows pictures.
  const override = imageOverride?.key === messageKey(message) ? imageOverride.enabled : undefined;
  if (reading === 'loading' || !(override ?? allowed)) return undefined;
  const source = { accountId: message.accountId, sender: message.from.address };
  // `allowForMessage` is added only when the override alone permits the pictures. With a matching
  // rule the account and sender are enough.
  return allowed ? source : { ...source, allowForMessage: messageRef(message) };
}

function allowedByRule({ accountId, from }: OpenMessage, { snapshot }: WorkspaceState): boolean {
  const policy = snapshot.externalImagePreferences[accountId];
  // An account without stored preferences allows nothing.
  return policy !== undefined && allowsExternalMailImage(policy, from.address);
}

export function ImageLine({ message }: { message: OpenMessage }) {
  const { workspace, state, view } = useWorkspace();
  if (!view.desktop || state.reading === 'loading') {
    return (
      <p className="letter-note">
        <ShieldCheck />
        Внешние изображения и скрипты заблокированы
      </p>
    );
  }
  const enabled = loadedImages(message, state) !== undefined;
  return (
    <ReaderImageControls
      key={letterKey(message)}
      hasImages={hasRemoteImages(message.document)}
      enabled={enabled}
      sender={exactSender(message.from.address)}
      preferences={state.snapshot.externalImagePreferences[message.accountId]}
      onToggle={() => workspace.reading.overrideImages(message, !enabled)}
      onRule={(kind) => workspace.reading.toggleImageRule(message, kind)}
    />
  );
}
