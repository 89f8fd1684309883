/*
 * Edits the external image policy of one account: a mode plus lists of sender addresses and
 * domains. `load` fetches the policy and keeps it twice, untouched in `stored` and as editable
 * text in `form`. Submitting turns the text back into lists and sends them with `stored` as the
 * base, so a policy changed elsewhere in the meantime can be refused instead of overwritten. After
 * such a refusal the user has to load the saved version before a save can succeed.
 */
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useEffect, useEffectEvent, useState } from 'react';
import { type ExternalImagePreferences, IMAGE_POLICY_CHANGED } from '../../shared/mail/external-images.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import './account-list.css';

const IMAGE_POLICY_MODES = [
  { mode: 'block', label: 'Блокировать' },
  { mode: 'trusted', label: 'Только доверенные отправители' },
  { mode: 'allow', label: 'Разрешать всегда' },
] as const;

/** The lists as typed, one entry per line. */
type ImagePolicyForm = { mode: ExternalImagePreferences['mode']; senders: string; domains: string };

/** Chooses whose letters may load external images without asking. */
export default function ExternalImageSettingsDialog(props: DialogProps<'externalImages'>) {
  const { workspace, request, onClose } = props;
  const { accountId } = request;
  // May be undefined if the snapshot has no such account; the email line is then empty and the
  // form still works by `accountId`.
  const account = useWorkspace().state.snapshot.accounts.find(({ id }) => id === accountId);
  // The policy exactly as the bridge returned it. It is sent back as `base`, so edits must go to
  // `form` and never into this object.
  const [stored, setStored] = useState<ExternalImagePreferences>();
  const [form, setForm] = useState<ImagePolicyForm>();
  // Starts as true so that the first render already shows progress, before the effect has called
  // `load`.
  const [loading, setLoading] = useState(true);
  const { busy, failure, setFailure, run } = useSingleAction();

  // Serves the first load, the retry and the reload after a conflict. Success replaces `stored`
  // and `form` together, which discards whatever was typed; the two must come from the same
  // answer, or old text would be saved against a new base. A failure leaves both as they were, so
  // `form` stays undefined only if no load has succeeded yet.
  async function load() {
    setLoading(true);
    setFailure('');
    try {
      const preferences = await requireDesktopBridge().getExternalImagePreferences(accountId);
      const { mode, senders, domains } = preferences;
      setStored(preferences);
      setForm({ mode, senders: senders.join('\n'), domains: domains.join('\n') });
    } catch (error) {
      setFailure(errorMessage(error));
    }
    // Reached after success and failure alike, since the catch swallows the error; the reload link
    // and the save button both wait for it.
    setLoading(false);
  }
  // `load` is a new function on every render and sets state itself. As an effect dependency it
  // would start another load after each one; the effect event lets the effect run on mount only.
  const loadFirst = useEffectEvent(load);
  useEffect(() => void loadFirst(), []);

  function submit(event: FormEvent) {
    event.preventDefault();
    // Nothing can be saved without a loaded base. The lists are sent in every mode, even though
    // their fields are disabled outside `trusted`, so switching to `block` and back does not lose
    // them.
    if (!form || !stored) return;
    void run(async () => {
      await requireDesktopBridge().setExternalImagePreferences({
        accountId,
        base: stored,
        mode: form.mode,
        senders: splitLines(form.senders),
        domains: splitLines(form.domains),
      });
      // Reached only when the save was accepted; a rejected one skips these steps and leaves the
      // dialog open with the typed text. The refresh comes last, so closing does not wait for it.
      onClose();
      workspace.showToast('Настройки внешних изображений сохранены');
      await workspace.reporting(workspace.refreshStateSnapshot());
    });
  }

  // The link under an error appears in two cases: no form has loaded yet, where it retries, or the
  // save was refused with `IMAGE_POLICY_CHANGED`, where it loads the stored version. After other
  // save errors the form is still based on the loaded policy, so the user can simply submit again.
  return (
    <Modal title="Внешние изображения" inPlace busy={busy} onClose={onClose}>
      <form onSubmit={submit}>
        <p className="note">{account?.email}</p>
        <p>При загрузке картинок отправитель может узнать, что письмо открыли.</p>
        {form && (
          <fieldset className="image-policy" disabled={busy}>
            <legend>Автоматическая загрузка</legend>
            {IMAGE_POLICY_MODES.map(({ mode, label }) => (
              <label key={mode} className="check">
                <input
                  type="radio"
                  name="image-policy"
                  data-focus-first={form.mode === mode || undefined}
                  checked={form.mode === mode}
                  onChange={() => setForm({ ...form, mode })}
                />
                {label}
              </label>
            ))}
            <p className="note">
              Списки действуют в режиме «Только доверенные отправители». Укажите точные адреса и домены, по
              одному на строку.
            </p>
            <TrustedList
              label="Адреса отправителей"
              placeholder="news@example.com"
              value={form.senders}
              disabled={form.mode !== 'trusted'}
              onChange={(senders) => setForm({ ...form, senders })}
            />
            <TrustedList
              label="Домены отправителей"
              placeholder="example.com"
              value={form.domains}
              disabled={form.mode !== 'trusted'}
              onChange={(domains) => setForm({ ...form, domains })}
            />
          </fieldset>
        )}
        {loading && <ProgressLine>Загружаем настройки…</ProgressLine>}
        {failure && <InlineError>{failure}</InlineError>}
        {failure && !loading && (!form || failure === IMAGE_POLICY_CHANGED) && (
          <button type="button" className="link-button" onClick={load}>
            {form ? 'Загрузить сохранённую версию' : 'Повторить'}
          </button>
        )}
        <FormButtons busy={busy} disabled={!form || loading} onCancel={onClose}>
          {busy && <LoaderCircle className="spin" />}
          Сохранить
        </FormButtons>
      </form>
    </Modal>
  );
}

type TrustedListProps = {
  label: string;
  placeholder: string;
  value: string;
  disabled: boolean;
  onChange: (lines: string) => void;
};

/**
 * `field` carries the placeholder, value and disabled flag to the textarea; `label` and `onChange`
 * are taken out because the first is rendered as text and the second expects a string, not an
 * event.
 */
function TrustedList({ label, onChange, ...field }: TrustedListProps) {
  return (
    <label className="field">
      {label}
      <textarea {...field} rows={3} spellCheck={false} onChange={({ target }) => onChange(target.value)} />
    </label>
  );
}

function splitLines(text: string): string[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
}
