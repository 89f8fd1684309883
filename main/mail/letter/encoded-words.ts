import { decodable, decoderFor } from './letter-charset.ts';
import { libmime } from './libmime.ts';

/** Some programs encode text in another charset than they declare. */
class WordDecoder extends libmime.Libmime {
  override decodeWord(charset: string, encoding: string, text: string): string {
    const bytes = Buffer.from(super.decodeWord('binary', encoding, text), 'latin1');
    const [name] = charset.split('*', 1);
    const decoder = decoderFor([bytes], name);
    return decoder.decode(decodable(bytes, decoder));
  }
}

export const wordDecoder = new WordDecoder();

/** Decodes every `=?charset?B?...?=` in a header field. */
export const decodeWords = (value: string): string =>
  value.includes('=?') ? wordDecoder.decodeWords(value) : value;
