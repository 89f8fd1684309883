/*
 * Shows the files of a letter in two lists: those already attached, and those of the forwarded
 * letter that can still be added. The first list is drawn purely from its props and reports a
 * removal by id. The second reads the ticks from the `sources` store, and its button calls
 * onAttach without arguments, because the ticks are already kept there. Both lists disappear when
 * they have nothing to show.
 */
import { Paperclip, X } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import type { DraftAttachmentRef } from '../../shared/compose/draft.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { formatAttachmentSize, formatFilename } from '../kit/format.ts';
import type { ComposeDraftState } from './compose-draft.ts';
import type { SourceAttachments } from './source-attachments.ts';

type RowsProps = {
  attachments: readonly DraftAttachmentRef[];
  disabled: boolean;
  onRemove: (id: string) => void;
};

/**
 * A file marked `isLost` keeps its row and its remove button, but a request to attach it again
 * takes the place of its size.
 */
export function AttachmentRows({ attachments, disabled, onRemove }: RowsProps) {
  if (attachments.length === 0) return null;
  return (
    <ul className="compose-attachments" aria-label="Вложения">
      {attachments.map(({ id, filename, size, isLost }) => (
        <li key={id} className={isLost ? 'lost' : ''}>
          <Paperclip aria-hidden="true" />
          <span className="ellipsis" title={filename}>
            {formatFilename(filename)}
          </span>
          <small>{isLost ? 'Файл утрачен, прикрепите заново' : formatAttachmentSize(size)}</small>
          <IconButton
            label={`Убрать ${filename}`}
            className="small"
            disabled={disabled}
            onClick={() => onRemove(id)}
          >
            <X />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}

type ChoiceProps = {
  sources: SourceAttachments;
  draft: ComposeDraftState;
  disabled: boolean;
  onAttach: () => void;
};

/** Offers the attachments of the forwarded letter that the draft doesn't have yet. */
export function SourceAttachmentChoice({ sources, draft, disabled, onAttach }: ChoiceProps) {
  // The subscription redraws the boxes after a toggle. It has to stay above the early return,
  // since React needs the same hooks in each render.
  const { chosen } = useSyncExternalStore(sources.subscribe, sources.get);
  // What is offered depends on the draft too, so the list is worked out again whenever a new draft
  // is passed in. Files are identified by `index`, the same number that `chosen` holds.
  const offered = sources.offered(draft);
  if (offered.length === 0) return null;
  return (
    <fieldset className="source-attachments" disabled={disabled}>
      <legend>Вложения исходного письма</legend>
      {offered.map(({ index, filename, size }) => (
        <label key={index} className="check">
          <input type="checkbox" checked={chosen.has(index)} onChange={() => sources.toggle(index)} />
          <span className="ellipsis" title={filename}>
            {formatFilename(filename)}
          </span>
          <small>{formatAttachmentSize(size)}</small>
        </label>
      ))}
      <button type="button" className="button" disabled={chosen.size === 0} onClick={onAttach}>
        <Paperclip />
        Прикрепить выбранные
      </button>
    </fieldset>
  );
}
