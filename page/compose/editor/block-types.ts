/*
 * Holds the table of block types with their Russian labels and searches it for the block menu.
 * When the module loads, the table is turned into a map from type to label and into a list of
 * normalized search texts. A search normalizes the query in the same way, tests its words against
 * these texts and returns rows in the order of the table. A row and its search text are tied only
 * by their position, so neither list may be sorted or filtered alone.
 */
import type { ComposeBlockType } from '../../../shared/compose/compose-document.ts';

export type BlockCategory = 'text' | 'list' | 'structure' | 'media' | 'format';
export type ComposeBlockTypeRow = {
  type: ComposeBlockType;
  label: string;
  description: string;
  /** Only chooses the icon. */
  category: BlockCategory;
  /** Other words that find the block in the menu. */
  keywords: string;
};

/**
 * Label, description and keywords are all strings, so the compiler doesn't notice when two of them
 * are swapped.
 */
const row = (
  type: ComposeBlockType,
  label: string,
  description: string,
  category: BlockCategory,
  keywords: string,
): ComposeBlockTypeRow => ({ type, label, description, category, keywords });

/** All block types, in the order of the menu. */
const COMPOSE_BLOCK_TYPES: readonly ComposeBlockTypeRow[] = [
  row('paragraph', 'Текст', 'Обычный абзац', 'text', 'p paragraph text абзац'),
  row('heading1', 'Заголовок 1', 'Основной заголовок', 'text', 'h1 heading title заголовок большой'),
  row('heading2', 'Заголовок 2', 'Заголовок раздела', 'text', 'h2 heading subtitle подзаголовок'),
  row('heading3', 'Заголовок 3', 'Заголовок подраздела', 'text', 'h3 heading subtitle подзаголовок'),
  row(
    'bulleted-list',
    'Маркированный список',
    'Пункты с маркерами',
    'list',
    'ul list bullets bulleted unordered точки перечень',
  ),
  row(
    'numbered-list',
    'Нумерованный список',
    'Пункты по порядку',
    'list',
    'ol list numbered ordered цифры номер перечень',
  ),
  row(
    'checklist',
    'Список задач',
    'Пункты с отметками',
    'list',
    'checklist checkbox todo task список дел чеклист чек-лист галочка',
  ),
  row('quote', 'Цитата', 'Выделенный фрагмент текста', 'text', 'blockquote quote цитирование'),
  row(
    'callout',
    'Заметка',
    'Акцентный блок для важной информации',
    'structure',
    'callout aside note заметка примечание важно',
  ),
  row(
    'divider',
    'Разделитель',
    'Горизонтальная линия',
    'structure',
    'hr horizontal divider линия черта разделить',
  ),
  row('table', 'Таблица', 'Данные в строках и столбцах', 'structure', 'table grid таблица ячейка сетка'),
  row(
    'columns',
    'Колонки',
    'Несколько блоков рядом',
    'structure',
    'columns layout столбцы колонки две сетка',
  ),
  row(
    'definition-list',
    'Список определений',
    'Термины и пояснения к ним',
    'list',
    'dl definitions glossary термины словарь определения',
  ),
  row(
    'details',
    'Раздел с пояснением',
    'Заголовок и пояснение под ним',
    'structure',
    'details disclosure summary раздел описание подробности пояснение',
  ),
  row(
    'code',
    'Блок кода',
    'Код с моноширинным шрифтом',
    'text',
    'code programming код сниппет программирование моно',
  ),
  row(
    'preformatted',
    'Предформатированный текст',
    'Сохраняет пробелы и переносы строк',
    'text',
    'pre monospace fixed обычный пробел формат моно перенос',
  ),
  row('link', 'Ссылка', 'Текст с адресом ссылки', 'media', 'link href url ссылка гиперссылка адрес'),
  row(
    'button',
    'Кнопка со ссылкой',
    'Заметная ссылка в виде кнопки',
    'media',
    'button cta link url кнопка действие',
  ),
  row(
    'image',
    'Изображение по ссылке',
    'Картинка из интернета с подписью',
    'media',
    'image img picture photo картинка фото иллюстрация',
  ),
  row('video', 'Ссылка на видео', 'Ссылка для просмотра видео', 'media', 'video youtube vimeo ролик видео'),
  row(
    'audio',
    'Ссылка на аудио',
    'Ссылка для прослушивания аудио',
    'media',
    'audio sound music podcast музыка подкаст звук аудио',
  ),
  row(
    'file',
    'Ссылка на файл',
    'Ссылка для открытия или скачивания файла',
    'media',
    'file download pdf document документ скачать файл',
  ),
  row('bold', 'Жирный текст', 'Выделение полужирным шрифтом', 'format', 'bold strong b жирный полужирный'),
  row('italic', 'Курсив', 'Текст с наклоном', 'format', 'italic em i курсив наклон'),
  row(
    'underline',
    'Подчёркнутый текст',
    'Линия под текстом',
    'format',
    'underline u подчеркнуть подчеркивание',
  ),
  row(
    'strike',
    'Зачёркнутый текст',
    'Линия через текст',
    'format',
    'strike strikethrough s del зачеркнуть зачеркивание',
  ),
  row(
    'highlight',
    'Выделение цветом',
    'Текст на цветном фоне',
    'format',
    'mark highlight marker подсветка маркер выделить',
  ),
  row(
    'small',
    'Мелкий текст',
    'Подпись или сноска',
    'format',
    'small footnote caption мелкий подпись сноска',
  ),
  row(
    'superscript',
    'Верхний индекс',
    'Текст над строкой',
    'format',
    'sup superscript надстрочный верхний индекс степень',
  ),
  row('subscript', 'Нижний индекс', 'Текст под строкой', 'format', 'sub subscript подстрочный нижний индекс'),
  row('heading4', 'Заголовок 4', 'Заголовок четвёртого уровня', 'text', 'h4 heading subtitle подзаголовок'),
  row('heading5', 'Заголовок 5', 'Заголовок пятого уровня', 'text', 'h5 heading subtitle подзаголовок'),
  row('heading6', 'Заголовок 6', 'Заголовок шестого уровня', 'text', 'h6 heading subtitle подзаголовок'),
];

/**
 * The keys are plain strings, so a lookup with an unknown one compiles and gives undefined, and
 * the caller needs a fallback. If a type stood in the table twice, the later label would win.
 */
export const BLOCK_TYPE_LABELS: ReadonlyMap<string, string> = new Map(
  COMPOSE_BLOCK_TYPES.map(({ type, label }) => [type, label]),
);

/**
 * Query and table both go through here, so that «зачеркнутый» finds «Зачёркнутый». Lower case
 * comes first because the replacement knows only the small letter: «Ё» becomes «ё» and then «е».
 */
const normalizeBlockSearchText = (text: string) => text.toLowerCase().replaceAll('ё', 'е');

/**
 * The spaces keep a word of the query from matching across the end of one part and the start of
 * the next. The type is included, so «heading1» finds its row although it isn't among the
 * keywords.
 */
const searchTexts = COMPOSE_BLOCK_TYPES.map(({ type, label, description, keywords }) =>
  normalizeBlockSearchText([type, label, description, keywords].join(' ')),
);

/** Returns the rows that contain every word of the query. */
export function matchComposeBlockTypes(query: string): readonly ComposeBlockTypeRow[] {
  // The trim comes before the slash is dropped, because the pattern looks only at the very start:
  // « /Спис  дел» gives «спис» and «дел». Splitting an empty text leaves one empty string, which
  // the filter removes.
  const words = normalizeBlockSearchText(query).trim().replace(/^\//, '').split(/\s+/).filter(Boolean);
  // An empty query and a lone slash both give the whole menu. This is the shared table itself, not
  // a copy.
  if (words.length === 0) return COMPOSE_BLOCK_TYPES;
  // Words may come in any order and may match inside longer ones. So «спис дел» finds «Список
  // задач» and also «Список определений», because «определений» contains «дел».
  return COMPOSE_BLOCK_TYPES.filter((_, index) => words.every((word) => searchTexts[index]?.includes(word)));
}
