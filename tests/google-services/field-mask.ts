import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { GoogleRefusal } from './refusals.ts';

/** All possible names in a reply. `true` stands for a value without names of its own. */
export type Shape = { readonly [name: string]: Shape | true };

/** The selected members, each either whole or with a selection of its own. */
type Selection = Map<string, Selection | undefined>;

/** Returns the part of a reply that `fields` selects, such as "id,payload(headers(name,value))". */
export function selectFields(reply: unknown, fields: string, shape: Shape): unknown {
  if (fields === '*') return reply;
  return select(reply, readSelection(fields, shape));
}

function select(value: unknown, selection: Selection | undefined): unknown {
  if (!selection) return value;
  if (Array.isArray(value)) return value.map((entry) => select(entry, selection));
  if (!isRecord(value)) return value;
  const selected: JsonRecord = {};
  for (const [name, inner] of selection) {
    if (name in value) selected[name] = select(value[name], inner);
  }
  return selected;
}

function readSelection(fields: string, shape: Shape): Selection {
  const tokens = fields.match(/\w+|[^\w]/g) ?? [];
  const selection = readList(tokens, shape);
  if (tokens.length > 0) throw invalid(fields);
  return selection;
}

function readList(tokens: string[], shape: Shape): Selection {
  const selection: Selection = new Map();
  do {
    const name = tokens.shift() ?? '';
    const inner = Object.hasOwn(shape, name) ? shape[name] : undefined;
    if (!inner) throw invalid(name);
    selection.set(name, undefined);
    if (tokens[0] !== '(') continue;
    if (inner === true) throw invalid(name);
    tokens.shift();
    selection.set(name, readList(tokens, inner));
    if (tokens.shift() !== ')') throw invalid(name);
  } while (tokens[0] === ',' && tokens.shift());
  return selection;
}

const invalid = (text: string) =>
  new GoogleRefusal(400, 'invalidParameter', `Invalid field selection ${text}`);
