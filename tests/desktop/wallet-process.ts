import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createClient, type Message } from 'dbus-native';

/**
 * KWallet, as the session's bus starts it: first without a wallet, and the user agrees to create one. Of the two kinds of
 * sessions it offers only the unencrypted one, like the real KWallet if an optional package is missing.
 */
const [file = ''] = process.argv.slice(2);
const SERVICE = '/org/freedesktop/secrets';
const WALLET = `${SERVICE}/collection/kdewallet`;
const PROMPT = `${SERVICE}/prompt/p0`;
const SESSION = `${SERVICE}/session/1`;
const NONE = '/';
const DO_NOT_QUEUE = 4;

type Attributes = Record<string, string>;
type Entry = { attributes: Attributes; secret: string };
type Secret = [session: string, parameters: Buffer, value: Buffer, type: string];
const content = existsSync(file) ? readFileSync(file, 'utf8') : '[]';
const isOff = content === 'off';
const entries: Entry[] = isOff ? [] : JSON.parse(content);

const bus = createClient();
const save = () => writeFileSync(file, JSON.stringify(entries));
const wallet = () => (existsSync(file) ? WALLET : NONE);

/** `signature`: the types of the answer. */
function serve<Input extends unknown[]>(
  [path, kind, member]: [string, string, string],
  signature: string,
  answer: (...input: Input) => unknown,
) {
  bus.setMethodCallHandler(path, `org.freedesktop.Secret.${kind}`, member, [answer, signature]);
}

function requireSession(session: string) {
  if (session !== SESSION) throw new Error("Can't find session");
}

function serveEntry({ secret }: Entry, index: number) {
  serve([`${WALLET}/${index}`, 'Item', 'GetSecret'], '(oayays)', (session: string) => {
    requireSession(session);
    return [session, Buffer.alloc(0), Buffer.from(secret), 'text/plain'];
  });
}

entries.forEach(serveEntry);
serve([SERVICE, 'Service', 'ReadAlias'], 'o', wallet);
serve([SERVICE, 'Service', 'CreateCollection'], 'oo', () => [NONE, PROMPT]);
serve([PROMPT, 'Prompt', 'Prompt'], '', () => {
  save();
  bus.sendSignal(PROMPT, 'org.freedesktop.Secret.Prompt', 'Completed', 'bv', [false, ['o', WALLET]]);
});
serve([SERVICE, 'Service', 'OpenSession'], 'vo', (algorithm: string) => {
  if (algorithm !== 'plain') throw new Error('createDLGroup failed: maybe libqca-ossl is missing');
  return [['s', ''], SESSION];
});
serve([SERVICE, 'Service', 'Unlock'], 'aoo', (paths: string[]) => [paths, NONE]);
serve([SERVICE, 'Service', 'SearchItems'], 'aoao', (wanted: Attributes) => {
  const isFound = ({ attributes }: Entry) =>
    Object.entries(wanted).every(([name, value]) => attributes[name] === value);
  return [entries.flatMap((entry, index) => (isFound(entry) ? [`${WALLET}/${index}`] : [])), []];
});
serve(
  [WALLET, 'Collection', 'CreateItem'],
  'oo',
  (properties: Record<string, Attributes>, [session, , secret]: Secret) => {
    requireSession(session);
    if (wallet() === NONE) throw new Error("Can't find the wallet");
    const attributes = properties['org.freedesktop.Secret.Item.Attributes'] ?? {};
    const entry = { attributes, secret: String(secret) };
    serveEntry(entry, entries.push(entry) - 1);
    save();
    return [`${WALLET}/${entries.length - 1}`, NONE];
  },
);

if (isOff) bus.connection.on('message', ({ sender }: Message) => sender?.startsWith(':') && process.exit());
const names = ['org.freedesktop.secrets', 'org.kde.kwalletd6', 'org.kde.kwalletd5'];
for (const name of isOff ? names.slice(1, 2) : names) await bus.requestName(name, DO_NOT_QUEUE);
