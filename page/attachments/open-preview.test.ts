import { beforeAll, expect, test, vi } from 'vitest';
import cyrillicPdf from '../../tests/sample-mail/files/hall-plan.pdf?url';
import helveticaPdf from '../../tests/sample-mail/files/loan-agreement.pdf?url';
import { openAttachmentPreview } from './open-preview.ts';
import { pageScale } from './page-scale.ts';
import { isPreviewableAttachment, PREVIEW_MAX_BYTES } from './preview-data.ts';

const GIF = 'R0lGODlhAQABAAAAACw=';
const never = new AbortController().signal;
const unsupported = {
  code: 'ATTACHMENT_PREVIEW_UNSUPPORTED',
  message: 'Предпросмотр этого вложения недоступен.',
};

test.each([
  { filename: 'scan.PDF', contentType: 'application/octet-stream', offered: true },
  { filename: 'scan.PDF', contentType: 'text/plain', offered: false },
  { filename: 'без имени', contentType: 'IMAGE/JPG; name="a"', offered: true },
  { filename: 'notes.txt', contentType: '', offered: false },
  { filename: 'a.png', contentType: 'image/png', size: PREVIEW_MAX_BYTES, offered: true },
  { filename: 'a.png', contentType: 'image/png', size: PREVIEW_MAX_BYTES + 1, offered: false },
])('$filename of type $contentType and size $size has a preview: $offered', ({ offered, ...file }) => {
  expect(isPreviewableAttachment(file)).toBe(offered);
});

test('a picture is opened according to its bytes, not its declared type', async () => {
  const data = 'R0lGODlhAgABAIAAAP///wAAACwAAAAAAgABAAACAoQKADs=';
  const preview = await openAttachmentPreview({ data, contentType: 'application/octet-stream' }, never);
  expect(preview).toMatchObject({ kind: 'image', width: 2, height: 1 });
  preview.close();
});

test('a picture cut off after its header is not shown', async () => {
  const opening = openAttachmentPreview({ data: GIF, contentType: 'image/gif' }, never);
  await expect(opening).rejects.toThrow('Предпросмотр этого изображения недоступен.');
});

test.each([
  ['a picture under another type', GIF, 'image/png'],
  ['text', btoa('просто текст'.replace(/[^ ]/g, 'a')), ''],
  ['broken lines', `${GIF.slice(0, 8)}\n\r\n\r${GIF.slice(8)}`, 'image/gif'],
  ['nothing', '', 'image/gif'],
  ['a PDF that is none', btoa('%PDF-1.7 and nothing else'), 'application/pdf'],
])('%s is not shown', async (_, data, contentType) => {
  await expect(openAttachmentPreview({ data, contentType }, never)).rejects.toMatchObject(unsupported);
});

/** Returns a PDF file with one page, filled by a picture of a black square on white. */
function scannedPdf(filter: string, picture: string): string {
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Resources<</XObject<</I 4 0 R>>>>/Contents 5 0 R>>',
    `<</Subtype/Image/Width 16/Height 16${filter}/Length ${picture.length}>>stream\n${picture}\nendstream`,
    '<</Length 24>>stream\n99 0 0 99 0 0 cm /I Do  \nendstream',
  ];
  let file = '%PDF-1.5\n';
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const table = `xref\n0 6\n0000000000 65535 f \n${places.join('')}trailer<</Size 6/Root 1 0 R>>`;
  return btoa(`${file}${table}\nstartxref\n${file.length}\n%%EOF`);
}

const JPEG_2000 =
  'AAAADGpQICANCocKAAAAFGZ0eXBqcDIgAAAAAGpwMiAAAABDanAyaAAAABZpaGRyAAAAEAAAABAAAg8HAAAAAAAPY29scgEAAAAAABEAAAAWY2RlZgACAAAAAAABAAEAAQAAAAAA62pwMmP/T/9RACwAAAAAABAAAAAQAAAAAAAAAAAAAAAQAAAAEAAAAAAAAAAAAAIPAQEPAQH/UgAMAAAAAQAEBAQAAf9cABBAgIiIkIiIkIiIkIiIkP9kACUAAUNyZWF0ZWQgYnkgT3BlbkpQRUcgdmVyc2lvbiAyLjUuMP+QAAoAAAAAAGoAAf+Tz5gQBCDP/BAIAT/H0go+kFPmBAnpCekFfYDPlCT4gkfGEA9JnZ4PjRDGEDNzhoDPDzw8OFAJ4/v7nCqgHP1/4bjqgRF6+hQDgM6POjgZ5KPEndjZIN0TAxhpvYD/2Q==';
const FAX = '82L///4+ACAC';
const FAX_FILTER =
  '/ColorSpace/DeviceGray/BitsPerComponent 1/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 16/Rows 16>>';

// On a busy machine the test server takes longer to build the PDF renderer than the preview waits, so a first attempt
// runs here.
beforeAll(async () => {
  const data = scannedPdf(FAX_FILTER, atob(FAX));
  const opens = () => openAttachmentPreview({ data, contentType: '' }, never).catch(() => undefined);
  const preview = await vi.waitUntil(opens);
  preview.close();
});

async function loadBase64(address: string): Promise<string> {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}

test.each([
  ['with fonts that it only names', () => loadBase64(helveticaPdf)],
  ['in Cyrillic', () => loadBase64(cyrillicPdf)],
  ['with a scan in JPEG 2000', async () => scannedPdf('/Filter/JPXDecode', atob(JPEG_2000))],
  ['with a fax', async () => scannedPdf(FAX_FILTER, atob(FAX))],
])('a PDF $0 shows its content', async (_, load) => {
  const preview = await openAttachmentPreview({ data: await load(), contentType: 'application/pdf' }, never);
  if (preview.kind !== 'pdf') throw new Error('not a PDF');
  const canvas = document.createElement('canvas');
  await preview.render(canvas, 1, 400, never);
  const { data } = canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height) ?? { data: [] };
  const dark = data.filter((value, index) => index % 4 === 0 && value < 80).length / (data.length / 4);
  expect(dark).toBeGreaterThan(0.001);
  expect(dark).toBeLessThan(0.4);

  preview.close();
  preview.close();
  await expect(preview.render(canvas, 1, 400, never)).rejects.toThrow('Вложение уже закрыто.');
});

test('after the process of a PDF has ended, no page can be drawn', async () => {
  const data = scannedPdf(FAX_FILTER, atob(FAX));
  const preview = await openAttachmentPreview({ data, contentType: '' }, never);
  if (preview.kind !== 'pdf') throw new Error('not a PDF');
  // The shell reports the end of a frame's process with this event.
  const frame = () => document.querySelector('iframe[src$="pdf.html"]');
  frame()?.dispatchEvent(new Event('error'));
  await expect.poll(frame).toBeNull();
  const canvas = document.createElement('canvas');
  await expect(preview.render(canvas, 1, 400, never)).rejects.toThrow('Не удалось открыть PDF.');
});

test('a page is drawn at the requested size, within a memory limit', () => {
  const letter = { width: 612, height: 792 };
  expect(pageScale(letter, 1200)).toBeCloseTo(1.961, 3);
  expect(pageScale(letter, 3500)).toBeCloseTo(4.063, 3);
  expect(pageScale({ width: 100, height: 8192 }, 400)).toBe(0.5);
});
