/** Small, valid letters that block a browser for seconds or use up its memory. */
const row = (index: number, style = '') => `<p class="c${index}" style="${style}">Строка ${index}</p>`;
const rows = (count: number, style = '') =>
  Array.from({ length: count }, (_, index) => row(index, style)).join('');
const nested = (depth: number, style: string, inside: string) =>
  `<div style="${style}">`.repeat(depth) + inside + '</div>'.repeat(depth);

/** Each group draws the previous one ten times. */
function multipliedPicture(): string {
  const groups = Array.from({ length: 8 }, (_, level) => {
    const uses = Array.from({ length: 10 }, (_, at) => `<use href="#g${level}" x="${at}"/>`).join('');
    return `<g id="g${level + 1}">${uses}</g>`;
  });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400"><defs><circle id="g0" r="9"/>${groups.join('')}</defs><use href="#g8"/></svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
}

const mixedDirections = (length: number) => 'abc אבג 123 (גד) '.repeat(length / 17);
const shadows = Array.from({ length: 180 }, (_, at) => `${at}px ${at}px 90px red`).join();

const heavyLetters: Record<string, { html: string } | { text: string }> = {
  marks: { html: `<p>Скидка a${'\u0301'.repeat(200_000)}</p>` },
  'marks as text': { text: `Скидка a${'\u0301'.repeat(200_000)}` },
  directions: { html: `<p>${mixedDirections(240_000)}</p>` },
  'directions as text': { text: mixedDirections(1_000_000) },
  columns: { html: nested(40, 'columns:2;column-gap:1px', rows(300)) },
  pictures: { html: `<style>p{background:url(${multipliedPicture()})}</style>${rows(20)}` },
  selectors: {
    html: `<style>${Array.from({ length: 9_000 }, (_, at) => `div p .x${at}`).join()}{color:red}</style>${nested(40, '', rows(1_900))}`,
  },
  shadows: { html: rows(450, `box-shadow:${shadows}`) },
  'text shadows': { html: rows(450, `text-shadow:${shadows}`) },
  blurs: { html: nested(40, 'filter:blur(90px)', rows(1_900)) },
  'many blurs': { html: rows(1_900, 'filter:blur(90px) blur(80px) blur(70px)') },
};

export function heavyLetter(name: string): string {
  const letter = heavyLetters[name];
  if (!letter) throw new Error(`No heavy letter "${name}"`);
  const [type, body] = 'html' in letter ? ['html', letter.html] : ['plain', letter.text];
  return [
    'From: Heavy <heavy@example.test>',
    'To: anna@example.test',
    `Subject: heavy ${name}`,
    `Date: ${new Date().toUTCString()}`,
    `Message-ID: <${encodeURIComponent(name)}@heavy.test>`,
    'MIME-Version: 1.0',
    `Content-Type: text/${type}; charset=utf-8`,
    'Content-Transfer-Encoding: base64',
    '',
    Buffer.from(body).toString('base64').replace(/.{76}/g, '$&\r\n'),
    '',
  ].join('\r\n');
}
