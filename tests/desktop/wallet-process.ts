import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import dbus, { type Message as BusMessage } from 'dbus-next';

/**
 * KWallet, as the session's bus starts it: first without a wallet, and the user agrees to create one. Of the two kinds of
 * sessions it offers only the unencrypted one, like the real KWallet if an optional package is missing.
 */
const [file = ''] = process.argv.slice(2);
const { Message, Variant } = dbus;
const SERVICE = '/org/freedesktop/secrets';
const WALLET = `${SERVICE}/collection/kdewallet`;
const PROMPT = `${SERVICE}/prompt/p0`;
const SESSION = `${SERVICE}/session/1`;
const NONE = '/';

type Entry = { attributes: Record<string, string>; secret: string };
const content = existsSync(file) ? readFileSync(file, 'utf8') : '[]';
const isOff = content === 'off';
const entries: Entry[] = isOff ? [] : JSON.parse(content);

const bus = dbus.sessionBus();
const save = () => writeFileSync(file, JSON.stringify(entries));
const wallet = () => (existsSync(file) ? WALLET : NONE);

/** The types and values of each answer. */
const answers: Record<string, (message: BusMessage) => [string, unknown[]]> = {
  ReadAlias: () => ['o', [wallet()]],
  CreateCollection: () => ['oo', [NONE, PROMPT]],
  Prompt: ({ path = '' }) => {
    save();
    const result = new Variant('o', WALLET);
    bus.send(Message.newSignal(path, 'org.freedesktop.Secret.Prompt', 'Completed', 'bv', [false, result]));
    return ['', []];
  },
  OpenSession: ({ body: [algorithm] }) => {
    if (algorithm !== 'plain') throw new Error('createDLGroup failed: maybe libqca-ossl is missing');
    return ['vo', [new Variant('s', ''), SESSION]];
  },
  Unlock: ({ body: [paths] }) => ['aoo', [paths, NONE]],
  SearchItems: ({ body: [wanted] }) => {
    const isFound = ({ attributes }: Entry) =>
      Object.entries(wanted).every(([name, value]) => attributes[name] === value);
    const found = entries.flatMap((entry, index) => (isFound(entry) ? [`${WALLET}/${index}`] : []));
    return ['aoao', [found, []]];
  },
  GetSecret: ({ path = '', body: [session] }) => {
    const entry = entries[Number(path.split('/').at(-1))];
    if (session !== SESSION || !entry) throw new Error("Can't find session or item");
    return ['(oayays)', [[session, Buffer.alloc(0), Buffer.from(entry.secret), 'text/plain']]];
  },
  CreateItem: ({ path, body: [properties, [session, , secret]] }) => {
    if (session !== SESSION || path !== wallet()) throw new Error("Can't find session or wallet");
    const attributes = properties['org.freedesktop.Secret.Item.Attributes'].value;
    entries.push({ attributes, secret: String(secret) });
    save();
    return ['oo', [`${WALLET}/${entries.length - 1}`, NONE]];
  },
};

bus.addMethodHandler((message: BusMessage) => {
  if (isOff) process.exit();
  const answer = message.path?.startsWith(SERVICE) && answers[message.member ?? ''];
  if (!answer) return false;
  try {
    bus.send(Message.newMethodReturn(message, ...answer(message)));
  } catch (error) {
    // The library's types are wrong here.
    const refused = message as unknown as string;
    bus.send(Message.newError(refused, 'org.freedesktop.DBus.Error.Failed', String(error)));
  }
  return true;
});
const names = ['org.freedesktop.secrets', 'org.kde.kwalletd6', 'org.kde.kwalletd5'];
for (const name of isOff ? names.slice(1, 2) : names) await bus.requestName(name, dbus.NameFlag.DO_NOT_QUEUE);
