import { type FormEvent, useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import { AddressBookRecipientPicker } from '../contacts/recipient-picker.tsx';
import type { RecipientTarget } from '../contacts/recipients.ts';
import { Modal } from '../kit/overlays/modal.tsx';
import type { DialogProps } from '../workspace/dialog-props.ts';
import type { DialogRequests } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { ComposeAdditions } from './compose-additions.tsx';
import type { ComposeDraftState } from './compose-draft.ts';
import { ComposeFooter } from './compose-footer.tsx';
import { ComposeHeader } from './compose-header.tsx';
import { handleEnter } from './compose-keys.ts';
import { ComposeOptions } from './compose-options.tsx';
import { useComposePreferences } from './compose-preferences.ts';
import type { ComposeSession } from './compose-session.ts';
import { createComposer } from './composer.ts';
import { ComposeEditor } from './editor/compose-editor.tsx';
import { misspeltAddress } from './misspelt-address.ts';
import { SchedulePanel, useSendingPlan } from './schedule-panel.tsx';
import { SignatureSettingsEditor } from './signature/signature-settings-editor.tsx';
import './compose.css';

const ACTION_TITLES = { reply: 'Ответить на письмо', replyAll: 'Ответить всем', forward: 'Переслать письмо' };

function composerTitle({ draft, action }: DialogRequests['compose']): string {
  if (draft) return 'Черновик письма';
  return action ? ACTION_TITLES[action.mode] : 'Новое письмо';
}

const hasCopies = ({ cc, bcc }: ComposeDraftState) => cc !== '' || bcc !== '';

/** The panel shown in place of the letter's text. */
type Panel = 'options' | 'signatures' | undefined;

export default function ComposeDialog({ workspace, request, onClose }: DialogProps<'compose'>) {
  const { state: workspaceState, view } = useWorkspace();
  const { snapshot } = workspaceState;
  const [composer] = useState(() =>
    createComposer(request, {
      accounts: () => workspace.get().snapshot.accounts,
      groups: () => workspace.get().snapshot.accountGroups,
      isSignedIn: () => workspace.get().snapshot.sync.connected,
      initialAccountId: workspace.get().scope.accountId,
      onClose,
      onLeft: (saving) => void workspace.reporting(saving.finally(workspace.refreshStateSnapshot)),
      onSaved(notice) {
        onClose();
        if (notice) workspace.showToast(notice);
        workspace.raiseReload();
        void workspace.reporting(workspace.refreshStateSnapshot());
      },
    }),
  );
  const { session, signature, body, actions } = composer;
  useEffect(() => composer.start(), [composer]);
  const state = useSyncExternalStore(session.subscribe, session.get);
  const signatures = useSyncExternalStore(signature.subscribe, signature.get);
  const [openPanel, setPanel] = useState<Panel>();
  /** The address book covers any other panel, which is shown again afterwards. */
  const [isBookOpen, setBookOpen] = useState(false);
  const plan = useSendingPlan();
  const [showsCopies, setShowsCopies] = useState(() => hasCopies(session.get().draft));
  const showFilledCopies = useCallback(() => {
    if (hasCopies(session.get().draft)) setShowsCopies(true);
  }, [session]);
  useEffect(() => void catchUp(session, showFilledCopies), [session, showFilledCopies]);
  const [isAddressed] = useState(() => session.get().draft.to.trim() !== '');
  const { draft, running, sharedState } = state;
  const preferences = useComposePreferences(draft.accountId);

  const form = useRef<HTMLFormElement>(null);

  const account = snapshot.accounts.find(({ id }) => id === draft.accountId);
  const isOff = running !== undefined || sharedState !== undefined;
  const isShared = session.isShared();
  const bookOwner = view.addressBookAvailable ? view.syncOwner : undefined;
  // If the account disappears while a panel is open, the letter's text is shown again.
  const panel = account ? openPanel : undefined;
  const isPicking = isBookOpen && bookOwner !== undefined;
  const isSigning = panel === 'signatures';
  const canLeave = !isOff && account !== undefined && !isSigning && !isPicking && !signature.isPending();
  const offersSchedule = !isShared || account?.sharedScheduling === true;

  function closeSignatures(): void {
    setPanel(undefined);
    void signature.loadSettings();
  }

  /** Closes the innermost open part first. */
  function close(): void {
    if (isPicking) setBookOpen(false);
    else if (isSigning) closeSignatures();
    else void actions.close();
  }

  /** After a refusal the first misspelt address is selected, so that it can be typed again. */
  async function leave(leaving: Promise<void>): Promise<void> {
    await leaving;
    const misspelt = session.get().error && misspeltAddress(session.get().draft);
    if (!misspelt) return;
    // The fields are enabled again only after the page is drawn.
    flushSync(showFilledCopies);
    const field = form.current?.elements.namedItem(misspelt.field);
    if (!(field instanceof HTMLTextAreaElement)) return;
    field.setSelectionRange(misspelt.start, misspelt.end);
    field.focus();
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    if (canLeave) void leave(actions.send());
  }

  const addRecipients = useCallback(
    (target: RecipientTarget, addresses: string[]): number => {
      const added = composer.addRecipients(target, addresses);
      if (added > 0 && target !== 'to') setShowsCopies(true);
      return added;
    },
    [composer],
  );

  function changeAccount(accountId: string): void {
    signature.changeAccount(accountId);
    plan.setConsent(false);
    if (isSigning) setPanel(undefined);
  }

  return (
    <Modal title={composerTitle(request)} wide onClose={close}>
      <form ref={form} className="composer" data-focus-rests onSubmit={submit} onKeyDown={handleEnter}>
        <ComposeHeader
          session={session}
          accounts={snapshot.accounts}
          senderNames={snapshot.senderDisplayNames}
          suggestions={preferences.preferences?.recipients}
          disabled={isOff}
          isSenderFixed={isSigning || (isShared && (state.isSaved || state.isAutosaving))}
          showsCopies={showsCopies}
          isAddressed={isAddressed}
          onAccount={changeAccount}
          onToggleCopies={() => setShowsCopies(!showsCopies)}
          addressBook={
            bookOwner === undefined
              ? undefined
              : {
                  isOpen: isPicking,
                  disabled: isOff || isSigning,
                  toggle: () => setBookOpen(!isPicking),
                }
          }
        />
        <div className="compose-main" data-focus-first={isAddressed || undefined}>
          {isPicking && (
            <AddressBookRecipientPicker
              key={bookOwner}
              onClose={() => setBookOpen(false)}
              onAdd={addRecipients}
              disabled={isOff}
            />
          )}
          {isSigning && signatures.settings && account ? (
            <SignatureSettingsEditor
              settings={signatures.settings}
              account={account}
              groups={snapshot.accountGroups}
              onSave={(settings) => {
                signature.settingsSaved(settings);
                setPanel(undefined);
              }}
              onCancel={closeSignatures}
            />
          ) : (
            panel === 'options' &&
            !isPicking && <ComposeOptions {...preferences} body={body} onDone={() => setPanel(undefined)} />
          )}
          <ComposeEditor
            text={draft.text}
            document={draft.bodyDocument}
            disabled={isOff}
            isHidden={isPicking || panel !== undefined}
            onTextChange={body.changeText}
            onDocumentChange={body.changeDocument}
            onCaret={body.reportCaret}
            onLimit={body.reportBlockLimit}
            onExcess={body.reportExcess}
            onUndo={body.undo}
            onRedo={body.redo}
          />
        </div>
        <ComposeAdditions
          composer={composer}
          state={state}
          showsSignature={!isPicking && panel === undefined}
          showsFiles={!isPicking}
          onSignatureSettings={() => setPanel('signatures')}
          onReloaded={showFilledCopies}
        >
          {plan.isOpen && offersSchedule && !sharedState && !isPicking && (
            <SchedulePanel
              plan={plan}
              isShared={session.isScheduledThere(account)}
              isBusy={running !== undefined}
              canSchedule={canLeave}
              onSchedule={() => void leave(actions.schedule(plan.time, plan.hasConsent))}
            />
          )}
        </ComposeAdditions>
        <ComposeFooter
          state={state}
          isShared={isShared}
          canSend={canLeave}
          isSigning={isSigning}
          isPicking={isPicking}
          hasAccount={account !== undefined}
          isContinued={request.draft !== undefined}
          actions={actions}
          options={{
            isOpen: panel === 'options',
            toggle: () => setPanel(panel === 'options' ? undefined : 'options'),
          }}
          schedule={offersSchedule ? plan : undefined}
        />
      </form>
    </Modal>
  );
}

/** Loads changes that another device has saved since the drafts were listed. */
async function catchUp(session: ComposeSession, onCaughtUp: () => void): Promise<void> {
  if (!(await session.catchUp())) return;
  onCaughtUp();
  // When a field's text is replaced, the browser puts the caret at its end.
  flushSync(() => {});
  const field = document.activeElement;
  if (field instanceof HTMLTextAreaElement) field.setSelectionRange(0, 0);
}
