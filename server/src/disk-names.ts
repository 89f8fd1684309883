import { withoutDirectionMarks } from '../../shared/text.ts';

const NAMELESS = 'Вложение';
/** File systems take 255 bytes, half as many Russian letters. */
export const MAX_NAME_BYTES = 240;
const MAX_EXTENSION_BYTES = 40;
/** Windows opens a device instead of a file of such a name, whatever its extension. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|clock\$|conin\$|conout\$|(?:com|lpt)[1-9¹²³])$/i;

/** One file name for each given one: safe on every common file system, short enough and unlike the others. */
export function diskNames(filenames: readonly string[]): string[] {
  const flatNames = filenames.map(flatName);
  const firstChoices = flatNames.map((name) => limitedName(name, ''));
  const reserved = new Set(firstChoices.map(nameKey));
  const used = new Set<string>();
  const nextNumbers = new Map<string, number>();

  return firstChoices.map((choice, index) => {
    const choiceKey = nameKey(choice);
    let name = choice;
    if (used.has(choiceKey)) {
      let number = nextNumbers.get(choiceKey) ?? 2;
      do {
        name = limitedName(flatNames[index] ?? choice, ` (${number})`);
        number += 1;
      } while (used.has(nameKey(name)) || reserved.has(nameKey(name)));
      nextNumbers.set(choiceKey, number);
    }
    used.add(nameKey(name));
    return name;
  });
}

function flatName(filename: string): string {
  const name = withoutDirectionMarks(filename.replace(/^.*[/\\]/s, ''))
    .toWellFormed()
    .normalize('NFC')
    .replace(/[\u0000-\u001f\u007f-\u009f"<>:/\\|?*]/g, '_')
    .trim()
    .replace(/[. ]+$/, '');
  if (name === '') return NAMELESS;
  return isDeviceName(name) ? `_${name}` : name;
}

/** The name with a suffix before its extension. When it is too long, the part before the suffix is cut. */
function limitedName(name: string, suffix: string): string {
  const dot = name.lastIndexOf('.');
  const hasExtension = dot > 0 && Buffer.byteLength(name.slice(dot)) <= MAX_EXTENSION_BYTES;
  const tail = suffix + (hasExtension ? name.slice(dot) : '');
  const room = MAX_NAME_BYTES - Buffer.byteLength(tail);
  const stem = cutToBytes(hasExtension ? name.slice(0, dot) : name, room).replace(/[. ]+$/, '') || NAMELESS;
  return isDeviceName(stem + tail) ? cutToBytes(`_${stem}`, room) + tail : stem + tail;
}

function cutToBytes(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text);
  let end = Math.min(maxBytes, bytes.length);
  while (end < bytes.length && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1;
  return bytes.toString('utf8', 0, end);
}

function isDeviceName(name: string): boolean {
  const [beforeDot = ''] = name.split('.', 1);
  return DEVICE_NAME.test(beforeDot.trimEnd());
}

/** Equal for names that a file system may take for one. */
function nameKey(name: string): string {
  return name.toUpperCase().normalize('NFC');
}
