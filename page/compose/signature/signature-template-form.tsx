/*
 * Edits the name and blocks of one signature template, including pictures picked from disk.
 * Changes leave as functions over the current template, so an edit that ends after a wait builds
 * on the latest blocks. Blocks are known only by their position, which serves as the key and as
 * the target of edits and removals. The form also steers the focus: to an empty name when it
 * opens, and later into a block that has just been added.
 */
import { Trash2 } from 'lucide-react';
import { Fragment, useCallback, useEffect, useRef } from 'react';
import {
  MAX_SIGNATURE_BLOCKS,
  MAX_SIGNATURE_IMAGES,
  SIGNATURE_LENGTHS,
  SIGNATURE_VARIABLES,
  type SignatureBlock,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { FIELDS } from '../../kit/hands/focus.ts';
import { SignatureBlockFields } from './signature-block-fields.tsx';
import { encodeBase64, shrinkSignatureImage } from './signature-image.ts';

/**
 * Limits the file as picked, before it is decoded. The far smaller limit for the stored picture is
 * met by shrinking.
 */
const MAX_IMAGE_FILE_BYTES = 8 * 1024 * 1024;

type TemplateFormProps = {
  template: SignatureTemplate;
  /** Runs an action while the whole editor is disabled. */
  run: (action: () => Promise<unknown>) => void;
  onChange: (edit: (template: SignatureTemplate) => SignatureTemplate) => void;
};

/** The name and the blocks of one signature. */
export function TemplateForm({ template, run, onChange }: TemplateFormProps) {
  const { name, blocks } = template;
  const isFull = blocks.length >= MAX_SIGNATURE_BLOCKS;
  // Pictures have a limit of their own on top of the one for blocks, so the file input can be
  // disabled while text and links can still be added.
  const images = blocks.filter(({ type }) => type === 'image').length;
  const nameField = useRef<HTMLInputElement>(null);
  // Tells the blocks that were there when the form opened from those added later. React attaches
  // refs before it runs effects, so enterAdded sees false for the first blocks and true for later
  // ones.
  const isShown = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once: only a new signature opens without a name
  useEffect(() => {
    if (name === '') nameField.current?.focus();
    isShown.current = true;
  }, []);
  /** The focus goes into an added block. */
  const enterAdded = useCallback((block: HTMLElement | null) => {
    // The callback has to stay the same between renders: React would detach and attach a new one
    // each time, and typing in one block would throw the focus into another. It gets null when a
    // block goes away.
    if (isShown.current) block?.querySelector<HTMLElement>(FIELDS)?.focus();
  }, []);
  const append = (block: SignatureBlock) =>
    onChange((current) => ({ ...current, blocks: [...current.blocks, block] }));

  // Runs as an action of the editor, so an error thrown here or while shrinking rejects that
  // action, and no block is added.
  async function addPicture(file: File): Promise<void> {
    const { type } = file;
    // The test of the type also narrows it to the two values that are passed on as mimeType below.
    // A file of exactly 8 MB is still accepted.
    if ((type !== 'image/png' && type !== 'image/jpeg') || file.size > MAX_IMAGE_FILE_BYTES) {
      throw new Error('Выберите изображение PNG или JPEG размером до 8 МБ.');
    }
    const content = encodeBase64(await shrinkSignatureImage(file, type));
    // Appended only after the picture is ready, so a half-finished block never shows. The
    // description starts empty for the user to fill in.
    append({ type: 'image', mimeType: type, content, alt: '' });
  }

  return (
    <>
      <label className="field">
        Название подписи
        <input
          ref={nameField}
          name="signature-name"
          maxLength={SIGNATURE_LENGTHS.name}
          value={name}
          onChange={({ target }) => onChange((current) => ({ ...current, name: target.value }))}
        />
      </label>
      <p className="note">
        Переменные для текста и ссылок
        {SIGNATURE_VARIABLES.map((variable) => (
          <Fragment key={variable}>
            {' '}
            <code>{`{{${variable}}}`}</code>
          </Fragment>
        ))}
      </p>
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks of a signature have no id, only a position
        <div key={index} ref={enterAdded} className="signature-block">
          <SignatureBlockFields
            block={block}
            onChange={(changed) =>
              onChange((current) => ({ ...current, blocks: current.blocks.with(index, changed) }))
            }
          />
          <IconButton
            label={`Удалить блок ${index + 1}`}
            className="danger"
            onClick={() =>
              onChange((current) => ({ ...current, blocks: current.blocks.toSpliced(index, 1) }))
            }
          >
            <Trash2 />
          </IconButton>
        </div>
      ))}
      <div className="option-buttons">
        <button
          type="button"
          className="button"
          disabled={isFull}
          onClick={() => append({ type: 'text', text: '', style: 'normal' })}
        >
          Добавить текст
        </button>
        <button
          type="button"
          className="button"
          disabled={isFull}
          onClick={() => append({ type: 'link', text: '', href: '' })}
        >
          Добавить ссылку
        </button>
        <label className="button file-button">
          Фото или логотип
          <input
            type="file"
            className="visually-hidden"
            accept="image/png,image/jpeg"
            disabled={isFull || images >= MAX_SIGNATURE_IMAGES}
            onChange={({ target }) => {
              // The file has to be read first, because resetting the value also empties the list
              // of files.
              const file = target.files?.[0];
              // Without this, choosing the same file again would fire no event.
              target.value = '';
              // No file is left when the choice was cleared, and then no action starts.
              if (file) run(() => addPicture(file));
            }}
          />
        </label>
      </div>
    </>
  );
}
