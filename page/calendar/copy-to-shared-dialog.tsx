import { type FormEvent, useSyncExternalStore } from 'react';
import type { CalendarCopyPreview } from '../../shared/calendar/calendar-event.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import type { CalendarScreen } from './calendar-screen.ts';

/** Asks before the events of this computer are copied to the shared calendar. */
export function CopyToSharedDialog({ screen, copy }: { screen: CalendarScreen; copy: CalendarCopyPreview }) {
  const { isBusy, error } = useSyncExternalStore(screen.subscribe, screen.get);

  function submit(event: FormEvent) {
    event.preventDefault();
    void screen.copyToShared(copy);
  }

  return (
    <Modal title="Скопировать локальные события" inPlace onClose={screen.back}>
      <form onSubmit={submit}>
        <p>
          События появятся в общем календаре Velmora Sync аккаунта <b>{copy.email}</b>.
        </p>
        <p>К копированию: {copy.eventCount}. Исходные события останутся на этом компьютере.</p>
        {error && <InlineError>{error}</InlineError>}
        <FormButtons busy={isBusy} onCancel={screen.back}>
          {isBusy ? 'Копируем…' : 'Скопировать'}
        </FormButtons>
      </form>
    </Modal>
  );
}
