/** For `using`: the bytes are cleared at the end of the block. */
export function secretBytes(bytes: Buffer): Buffer & Disposable {
  return Object.assign(bytes, { [Symbol.dispose]: () => void bytes.fill(0) });
}
