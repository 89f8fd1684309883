import { deflateSync } from 'node:zlib';

/** The drawing commands of a page: a few kilobytes when compressed, and minutes of work. */
const drawings = {
  curves: `[.01 .01] 0 d .01 w\n${'0 0 m 9 900 900 9 612 792 c S\n'.repeat(20_000)}`,
  path: `[.1 .1] 0 d 0 0 m\n${'612 792 l 0 9 l\n'.repeat(200_000)}S`,
  shadings: '/S sh\n'.repeat(200_000),
};

const SHADING =
  '<</ShadingType 3/ColorSpace/DeviceRGB/Coords[300 400 0 310 410 600]/Extend[true true]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 0 1]/N 1>>>>';

/** Returns a PDF file of a few kilobytes that takes a browser minutes to draw. */
export function heavyPdf(drawing: keyof typeof drawings): Buffer {
  const content = deflateSync(drawings[drawing], { level: 9 });
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<</Shading<</S ${SHADING}>>>>/Contents 4 0 R>>`,
    `<</Filter/FlateDecode/Length ${content.length}>>stream\n${content.toString('latin1')}\nendstream`,
  ];
  let file = '%PDF-1.5\n';
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const table = `xref\n0 5\n0000000000 65535 f \n${places.join('')}trailer<</Size 5/Root 1 0 R>>`;
  return Buffer.from(`${file}${table}\nstartxref\n${file.length}\n%%EOF`, 'latin1');
}
