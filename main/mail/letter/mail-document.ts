/*
 * Builds a tree of plain nodes from a letter's HTML while the reader reports tags and text one
 * after another. `mailDocument` first indexes the attached images by content id, then lets
 * `readHtml` drive a `DocumentBuilder`, whose stack of open elements decides where each piece
 * goes. Nodes enter their parent's array when they open and are filled afterwards through the same
 * array. Budgets shared by the whole letter shrink along the way. Exceeding those for nodes, text
 * or depth rejects the letter, while images and style sheets over their limits are just left out.
 */
import {
  LETTER_TAGS,
  type MailDocument,
  type MailDocumentAppearance,
  type MailDocumentNode,
} from '../../../shared/mail/document.ts';
import { MAX_IMAGE_BYTES, rasterImageType } from '../../../shared/mail/raster-image.ts';
import { safeExternalImageUrl } from './external-images.ts';
import { type Attributes, isOnePixel, layoutAttributes, withTextColor } from './layout-attributes.ts';
import { type HtmlReader, readHtml } from './read-html.ts';

const MAX_HTML_BYTES = 2_000_000;
const MAX_NODES = 4_096;
const MAX_LEVEL = 48;
const MAX_TEXT = 250_000;
/**
 * Applies separately to embedded and to remote images.
 */
const MAX_IMAGES = 8;
const MAX_ALT = 300;
const MAX_STYLES = 32;
const MAX_STYLE_TEXT = 128_000;

/**
 * These vanish with everything inside them. Other unknown elements lose only their tags, and their
 * content moves up to the parent.
 */
const omittedTags = new Set(
  'applet audio canvas embed iframe math noscript object script select svg template textarea video'.split(
    ' ',
  ),
);

type ParsedAttachment = { cid?: string; contentId?: string; content?: unknown };
type Nodes = MailDocumentNode[];
type ImageNode = Extract<MailDocumentNode, { alt: string }>;

/**
 * Converts a letter's HTML to the parts that the page may show: known elements and attributes, web links and checked
 * images. Undefined if the letter is empty or too large; then its plain text is shown.
 */
export async function mailDocument(
  html: unknown,
  attachments: readonly ParsedAttachment[] = [],
): Promise<MailDocument | undefined> {
  if (typeof html !== 'string' || !/\S/.test(html) || Buffer.byteLength(html) > MAX_HTML_BYTES) {
    return undefined;
  }
  const builder = new DocumentBuilder(inlineImages(attachments));
  const isWhole = await readHtml(html, builder);
  const { finished, document, appearance } = builder;
  // Nodes other than strings count as content, even a lone line break. A letter that went over a
  // limit is refused as a whole, not shown in part.
  if (!isWhole || finished || !document.some((node) => typeof node !== 'string' || /\S/.test(node))) {
    return undefined;
  }
  return { document, ...(Object.keys(appearance).length > 0 && { documentAppearance: appearance }) };
}

type InlineImage = { bytes: Buffer; type: string };

/**
 * The type comes from the bytes, not from what the attachment declares. If two images share an id,
 * the later one wins.
 */
function inlineImages(attachments: readonly ParsedAttachment[]): Map<string, InlineImage> {
  const images = new Map<string, InlineImage>();
  for (const { cid, contentId, content } of attachments) {
    const id = bareContentId(cid || contentId || '');
    if (!id || !Buffer.isBuffer(content) || content.length > MAX_IMAGE_BYTES) continue;
    const type = rasterImageType(content);
    if (type) images.set(id, { bytes: content, type });
  }
  return images;
}

const bareContentId = (id: string) => id.trim().replace(/^</, '').replace(/>$/, '');

/**
 * An entry on the stack. `children` is where content goes: the element's own array, or the
 * parent's if the element itself leaves no node.
 */
type OpenElement = {
  /** `head` only keeps styles, `style` collects a style sheet, and `ignored` drops everything inside. */
  kind: 'content' | 'head' | 'style' | 'ignored';
  children: Nodes;
  level: number;
  close?: (isEnded: boolean) => void;
};

/**
 * Elements count only through their content, so an empty `<b>` shows nothing, while an image
 * always counts.
 */
const showsSomething = (nodes: Nodes): boolean =>
  nodes.some((node) =>
    typeof node === 'string' ? /\S/.test(node) : !('children' in node) || showsSomething(node.children),
  );

class DocumentBuilder implements HtmlReader {
  readonly document: Nodes = [];
  readonly appearance: MailDocumentAppearance = {};
  /** Set when the letter exceeds a limit. */
  finished = false;

  readonly #images: Map<string, InlineImage>;
  /**
   * The bottom entry shares its array with `document`, so top-level nodes land directly in the
   * result. `document` must therefore be initialised before this field.
   */
  #open: OpenElement[] = [{ kind: 'content', children: this.document, level: 0 }];
  /** Whether the next piece continues the last text. */
  #inText = false;
  #sheet = '';
  /** The description of an omitted image in the open link. */
  #lostPicture: string | undefined;
  /**
   * What remains of each limit for this letter.
   */
  #left = {
    nodes: MAX_NODES,
    text: MAX_TEXT,
    imageBytes: MAX_IMAGE_BYTES,
    inlineImages: MAX_IMAGES,
    remoteImages: MAX_IMAGES,
    styles: MAX_STYLES,
    styleText: MAX_STYLE_TEXT,
  };

  constructor(images: Map<string, InlineImage>) {
    this.#images = images;
  }

  get #parent(): OpenElement {
    // Reached only if more elements were closed than opened; whatever follows is then dropped.
    return this.#open.at(-1) ?? { kind: 'ignored', children: [], level: 0 };
  }

  open(name: string, attributes: Attributes): void {
    this.#inText = false;
    // Every opened element is pushed, even an ignored one, so that `close` can pop without
    // comparing names.
    this.#open.push(this.#element(name, attributes, this.#parent));
  }

  close(_name: string, isEnded: boolean): void {
    this.#inText = false;
    this.#open.pop()?.close?.(isEnded);
  }

  other(): void {
    this.#inText = false;
    if (this.#parent.kind === 'content') this.#countNode();
  }

  /**
   * Text may arrive in several pieces. `#inText` guarantees that the last child is a string, which
   * is replaced by its extended version. Any tag in between starts a new string and costs another
   * node.
   */
  text(text: string): void {
    const { kind, children } = this.#parent;
    if (kind === 'style') this.#sheet += text;
    if (kind !== 'content') return;
    if (!this.#inText) {
      this.#countNode();
      children.push('');
    }
    this.#inText = true;
    this.#left.text -= text.length;
    if (this.#left.text < 0) this.finished = true;
    children.push(`${children.pop()}${text}`);
  }

  #countNode(): void {
    this.#left.nodes -= 1;
    if (this.#left.nodes < 0) this.finished = true;
  }

  /**
   * Decides what an element becomes and attaches its node to the parent. The order matters:
   * ignored parents come first, so their content costs no nodes, and styles come before the head,
   * so that they work in both places.
   */
  #element(name: string, source: Attributes, parent: OpenElement): OpenElement {
    const inside = (kind: OpenElement['kind'], close?: () => void): OpenElement => ({
      kind,
      children: [],
      level: parent.level + 1,
      ...(close && { close }),
    });
    if (parent.kind === 'content') this.#countNode();
    else if (parent.kind !== 'head' || name !== 'style') return inside('ignored');

    if (name === 'style') {
      this.#sheet = '';
      // The sheet's text is complete only at the end of the element, so it is read when that
      // closes.
      return inside('style', () => this.#addStyle(source, this.#sheet));
    }
    if (name === 'head') return inside('head');
    if (omittedTags.has(name)) return inside('ignored');
    const attributes = layoutAttributes(name === 'body' ? withTextColor(source) : source);
    if (name === 'img') {
      // Tracking pixels are skipped before they can use up an image or serve as a link's lost
      // picture.
      if (!isOnePixel(source)) this.#addImage(source, attributes, parent);
      return inside('ignored');
    }
    // The top level is 0, so the 48th nested element still has a parent at 47 and passes, while
    // the 49th is refused.
    if (parent.level >= MAX_LEVEL) this.finished = true;
    if ((name === 'html' || name === 'body') && attributes) this.appearance[name] = attributes.attributes;

    const element = inside('content');
    const { children } = element;
    // The children are not attached to the tree, so a properly closed button disappears with its
    // label.
    if (name === 'button') {
      // If the element was never closed, the rest of the letter is inside of it and must be kept.
      element.close = (isEnded) => !isEnded && parent.children.push(...children);
      return element;
    }
    const link = name === 'a' ? webAddress(source.href) : undefined;
    if (link) {
      this.#lostPicture = undefined;
      // The image may be the only content of a button.
      element.close = () => {
        // Undefined means that no image was lost. An empty string means that one without a
        // description was, and then the host of the link stands in for it.
        if (this.#lostPicture === undefined || showsSomething(children)) return;
        const text = this.#lostPicture || new URL(link).host;
        this.#left.text -= text.length;
        children.push(text);
      };
      parent.children.push({ link, children, ...attributes });
    } else if (name === 'a' && attributes) parent.children.push({ tag: 'span', children, ...attributes });
    else if (LETTER_TAGS.has(name)) {
      // Accepts 1 to 99; any other value leaves the cell without a span.
      const span = (name === 'td' || name === 'th') && /^[1-9]\d?$/.test(source.colspan ?? '');
      parent.children.push({
        tag: name,
        children,
        ...(span && { span: Number(source.colspan) }),
        ...attributes,
      });
      // The array is changed in place, because the table's node already refers to it.
      if (name === 'table') element.close = () => children.splice(0, Infinity, ...tableSections(children));
    } else element.children = parent.children;
    return element;
  }

  #addImage(source: Attributes, attributes: ReturnType<typeof layoutAttributes>, { children }: OpenElement) {
    const alt = (source.alt ?? '').slice(0, MAX_ALT);
    const image = this.#image(source, alt);
    if (image) children.push({ ...image, ...attributes });
    else this.#lostPicture ||= alt;
  }

  #image({ src = '' }: Attributes, alt: string): ImageNode | undefined {
    if (!/^cid:/i.test(src)) {
      const remoteImage = this.#left.remoteImages > 0 ? safeExternalImageUrl(src) : undefined;
      if (!remoteImage) return undefined;
      this.#left.remoteImages -= 1;
      return { remoteImage, alt };
    }
    // An unknown or oversized image costs nothing, so a smaller one later in the letter can still
    // fit.
    const image = src.length <= 1_024 ? this.#images.get(decodedContentId(src.slice(4))) : undefined;
    if (!image || this.#left.inlineImages === 0 || image.bytes.length > this.#left.imageBytes) {
      return undefined;
    }
    this.#left.inlineImages -= 1;
    this.#left.imageBytes -= image.bytes.length;
    return { image: `data:${image.type};base64,${image.bytes.toString('base64')}`, alt };
  }

  #addStyle({ type = '', media = '' }: Attributes, source: string): void {
    const isSheet = ['', 'text/css'].includes(type.trim().toLowerCase());
    const condition = media.trim();
    if (!isSheet || condition.length > 512 || /[{};]/.test(condition)) return;
    const text = source.trim();
    const sheet = text && condition ? `@media ${condition} {\n${text}\n}` : text;
    if (!sheet || sheet.length > this.#left.styleText || this.#left.styles === 0) return;
    this.#left.styles -= 1;
    this.#left.styleText -= sheet.length;
    this.appearance.styles = [...(this.appearance.styles ?? []), sheet];
  }
}

/**
 * Malformed escapes such as `%` give an empty id, which finds nothing because `inlineImages` never
 * stores one.
 */
function decodedContentId(id: string): string {
  try {
    return bareContentId(decodeURIComponent(id));
  } catch {
    return '';
  }
}

function webAddress(href = ''): string | undefined {
  const url = href && href.length <= 2_048 ? URL.parse(href) : null;
  const isWeb = (url?.protocol === 'https:' || url?.protocol === 'http:') && !url.username && !url.password;
  return isWeb ? url?.href : undefined;
}

/** Rows directly in a table are moved into a <tbody>, as browsers do. */
function tableSections(children: Nodes): Nodes {
  const sections: Nodes = [];
  let rows: Nodes | undefined;
  for (const child of children) {
    if (typeof child === 'string' && !/\S/.test(child)) continue;
    const isRow = typeof child === 'object' && 'tag' in child && child.tag === 'tr';
    if (!isRow) {
      // Anything but a row or white space ends the group, so rows after it start a new `tbody`.
      rows = undefined;
      sections.push(child);
    } else if (rows) rows.push(child);
    else {
      rows = [child];
      sections.push({ tag: 'tbody', children: rows });
    }
  }
  return sections;
}
