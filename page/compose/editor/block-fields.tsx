/*
 * Picks the inputs for a block by its type and turns each edit into a whole new block. Link blocks
 * are taken out before the switch, and types without a case of their own get a single text field.
 * The components keep no state: they show what the block prop holds and hand onChange a copy with
 * one property replaced, so typed text appears only once the parent passes the new block back.
 */
import {
  COMPOSE_URL_MAX,
  type ComposeLinkType,
  type LinkBlock,
  type TextBlock,
} from '../../../shared/compose/compose-document.ts';
import { type BlockFieldsProps, type BlockOf, ComposeBlockInput } from './block-input.tsx';
import { BLOCK_TYPE_LABELS } from './block-types.ts';
import { isLinkBlock } from './blocks.ts';
import { ColumnFields } from './column-fields.tsx';
import { DefinitionFields, ListFields } from './list-fields.tsx';
import { TableFields } from './table-fields.tsx';

/** Draws the fields of one block, by its type. */
export function ComposeBlockFields({ block, ...rest }: BlockFieldsProps) {
  // Handled first, so that the default case is left with the types that TextFields accepts.
  if (isLinkBlock(block)) return <LinkFields block={block} {...rest} />;
  switch (block.type) {
    case 'divider':
      return <Divider disabled={rest.disabled} />;
    case 'bulleted-list':
    case 'numbered-list':
    case 'checklist':
      return <ListFields block={block} {...rest} />;
    case 'definition-list':
      return <DefinitionFields block={block} {...rest} />;
    case 'columns':
      return <ColumnFields block={block} {...rest} />;
    case 'table':
      return <TableFields block={block} {...rest} />;
    case 'details':
      return <DetailsFields block={block} {...rest} />;
    default:
      return <TextFields block={block} {...rest} />;
  }
}

/**
 * Only a paragraph in first place is named as the letter's text. Its placeholder still shows the
 * label of its type, and a heading in first place keeps its own name.
 */
function TextFields({ block, isFirst, disabled, onChange }: BlockFieldsProps<TextBlock>) {
  const label = BLOCK_TYPE_LABELS.get(block.type) ?? 'Текст';
  const isCode = block.type === 'code' || block.type === 'preformatted';
  return (
    <ComposeBlockInput
      label={isFirst && block.type === 'paragraph' ? 'Текст письма' : label}
      placeholder={label}
      rows={isCode ? 3 : 1}
      value={block.text}
      disabled={disabled}
      onChange={(text) => onChange({ ...block, text })}
    />
  );
}

function Divider({ disabled }: { disabled: boolean }) {
  // A divider has no input, so the div itself takes the focus. While disabled, -1 takes it out of
  // the tab order.
  return (
    <div role="group" aria-label="Разделитель" tabIndex={disabled ? -1 : 0} className="divider-block">
      <hr />
    </div>
  );
}

/**
 * Each handler spreads the block of the current render, so an edit of the title keeps the text,
 * and the other way round.
 */
function DetailsFields({ block, disabled, onChange }: BlockFieldsProps<BlockOf<'details'>>) {
  return (
    <>
      <ComposeBlockInput
        label="Заголовок пояснения"
        placeholder="Заголовок"
        value={block.title}
        disabled={disabled}
        onChange={(title) => onChange({ ...block, title })}
      />
      <ComposeBlockInput
        label="Пояснение"
        placeholder="Пояснение"
        rows={2}
        value={block.text}
        disabled={disabled}
        onChange={(text) => onChange({ ...block, text })}
      />
    </>
  );
}

/**
 * The Record type makes the compiler demand a label for each link type, so LinkFields needs no
 * fallback.
 */
const LINK_TEXT_LABELS: Record<ComposeLinkType, string> = {
  link: 'Текст ссылки',
  button: 'Текст кнопки',
  image: 'Описание изображения',
  video: 'Название видео',
  audio: 'Название аудио',
  file: 'Название файла',
};

/**
 * The address is passed on as typed; inputMode only selects the on-screen keyboard.
 */
function LinkFields({ block, disabled, onChange }: BlockFieldsProps<LinkBlock>) {
  const label = LINK_TEXT_LABELS[block.type];
  return (
    <>
      <ComposeBlockInput
        label={label}
        placeholder={label}
        value={block.text}
        disabled={disabled}
        onChange={(text) => onChange({ ...block, text })}
      />
      <input
        className="block-address"
        aria-label="Адрес ссылки"
        placeholder="https://"
        inputMode="url"
        autoComplete="off"
        spellCheck={false}
        maxLength={COMPOSE_URL_MAX}
        value={block.url}
        disabled={disabled}
        onChange={(event) => onChange({ ...block, url: event.target.value })}
      />
    </>
  );
}
