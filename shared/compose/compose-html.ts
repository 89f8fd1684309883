import { escapeHtml, escapeHtmlLines as lines } from '../html.ts';
import { UserError } from '../user-error.ts';
import type { ComposeBlock, ComposeDocument, ComposeLinkType, LinkBlock } from './compose-document.ts';

const MAX_HTML_BYTES = 2_000_000;
const tableStyle = 'border-collapse:collapse;margin:0 0 12px;';
const cellStyle = 'border:1px solid #bbc2ca;padding:6px 8px;text-align:left;vertical-align:top;';
const preStyle = 'margin:0 0 12px;white-space:pre-wrap;overflow-wrap:anywhere;';
const buttonStyle =
  'display:inline-block;background:#2563eb;color:#ffffff;padding:8px 14px;text-decoration:none;border-radius:4px;';
const inlineTags = {
  bold: 'strong',
  italic: 'em',
  underline: 'u',
  strike: 's',
  small: 'small',
  superscript: 'sup',
  subscript: 'sub',
};

/** Returns the HTML of a normalised document. Mail programs drop style sheets, so every element has inline styles. */
export function composeDocumentHtml(document: ComposeDocument): string {
  const html = `<div style="line-height:1.5;">${document.blocks.map(blockHtml).join('')}</div>`;
  if (new TextEncoder().encode(html).length > MAX_HTML_BYTES) {
    throw new UserError('Оформление письма превышает допустимый размер.');
  }
  return html;
}

function blockHtml(block: ComposeBlock): string {
  switch (block.type) {
    case 'paragraph':
      return paragraph(lines(block.text));
    case 'heading1':
    case 'heading2':
    case 'heading3':
    case 'heading4':
    case 'heading5':
    case 'heading6': {
      const tag = `h${block.type.at(-1)}`;
      return `<${tag} style="margin:0 0 8px;">${lines(block.text)}</${tag}>`;
    }
    case 'bold':
    case 'italic':
    case 'underline':
    case 'strike':
    case 'small':
    case 'superscript':
    case 'subscript': {
      const tag = inlineTags[block.type];
      return paragraph(`<${tag}>${lines(block.text)}</${tag}>`);
    }
    case 'highlight':
      return paragraph(`<mark style="background:#fff2a8;color:#202938;">${lines(block.text)}</mark>`);
    case 'quote':
      return `<blockquote style="margin:0 0 12px;padding-left:12px;border-left:3px solid #bbc2ca;">${lines(block.text)}</blockquote>`;
    case 'callout':
      return layoutTable(
        `<td style="padding:10px 12px;background:#eef3ff;color:#202938;">${lines(block.text)}</td>`,
      );
    case 'code':
      return `<pre style="${preStyle}"><code>${escapeHtml(block.text)}</code></pre>`;
    case 'preformatted':
      return `<pre style="${preStyle}">${escapeHtml(block.text)}</pre>`;
    case 'divider':
      return '<hr style="border:0;border-top:1px solid #bbc2ca;margin:12px 0;">';
    case 'bulleted-list':
    case 'numbered-list': {
      const tag = block.type === 'bulleted-list' ? 'ul' : 'ol';
      const items = block.items.map((item) => `<li>${lines(item)}</li>`).join('');
      return `<${tag} style="margin:0 0 12px;padding-left:24px;">${items}</${tag}>`;
    }
    case 'checklist': {
      const items = block.items.map(({ text, checked }) => `<li>${checked ? '☑' : '☐'} ${lines(text)}</li>`);
      return `<ul style="list-style:none;margin:0 0 12px;padding-left:0;">${items.join('')}</ul>`;
    }
    case 'table':
      return tableHtml(block.rows);
    case 'definition-list': {
      const items = block.items.map(
        ({ term, definition }) => `<dt><strong>${lines(term)}</strong></dt><dd>${lines(definition)}</dd>`,
      );
      return `<dl style="margin:0 0 12px;">${items.join('')}</dl>`;
    }
    case 'columns': {
      const width = Math.floor(100 / block.items.length);
      const cells = block.items.map(
        (item) => `<td width="${width}%" style="padding:0 8px 0 0;vertical-align:top;">${lines(item)}</td>`,
      );
      return layoutTable(cells.join(''));
    }
    case 'details': {
      const title = block.title === '' ? '' : `<strong>${lines(block.title)}</strong>`;
      return paragraph([title, lines(block.text)].filter((part) => part !== '').join('<br>'));
    }
    default:
      return linkHtml(block);
  }
}

const paragraph = (content: string) => `<p style="margin:0 0 12px;">${content}</p>`;
const layoutTable = (cells: string) =>
  `<table role="presentation" width="100%" style="${tableStyle}"><tr>${cells}</tr></table>`;

function tableHtml([header = [], ...rows]: string[][]): string {
  const headings = header.map((cell) => `<th scope="col" style="${cellStyle}">${lines(cell)}</th>`).join('');
  const body = rows.map(
    (row) => `<tr>${row.map((cell) => `<td style="${cellStyle}">${lines(cell)}</td>`).join('')}</tr>`,
  );
  return `<table cellspacing="0" style="${tableStyle}"><thead><tr>${headings}</tr></thead><tbody>${body.join('')}</tbody></table>`;
}

const LINK_LABELS: Partial<Record<ComposeLinkType, string>> = {
  image: 'Открыть изображение',
  video: 'Открыть видео',
  audio: 'Открыть аудио',
  file: 'Открыть файл',
};

function linkHtml(block: LinkBlock): string {
  const address = addressForLink(block);
  if (address === '') return paragraph(lines(block.text));
  const href = escapeHtml(address);
  const link = (content: string, style = '') => `<a href="${href}"${style}>${content}</a>`;
  const label = lines(block.text || LINK_LABELS[block.type] || address);
  if (block.type === 'image') {
    const image = `<img src="${href}" alt="${escapeHtml(block.text || 'Изображение')}" style="max-width:100%;height:auto;display:block;border:0;">`;
    return paragraph(link(image) + link(label));
  }
  return paragraph(link(label, block.type === 'button' ? ` style="${buttonStyle}"` : ''));
}

/** Returns the normalised address of a link block; empty if it has none. */
function addressForLink({ type, url }: LinkBlock): string {
  const typed = url.trim();
  if (typed === '') return '';
  const address = /[\u0000-\u0020\u007f]/.test(typed) ? null : URL.parse(typed);
  const isWeb =
    (address?.protocol === 'https:' || address?.protocol === 'http:') &&
    !address.username &&
    !address.password;
  const isMail =
    (type === 'link' || type === 'button') &&
    address?.protocol === 'mailto:' &&
    !/[?#]/.test(typed) &&
    /^[^\s@<>%/]+@[^\s@<>%/]+$/.test(address.pathname);
  if (!address || !(isWeb || isMail)) throw new UserError('Укажите допустимый адрес ссылки в блоке письма.');
  return address.href;
}
