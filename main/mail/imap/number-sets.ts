/**
 * The numbers of a set such as "1:3,7", in its order. Undefined if the set is invalid or has more than `most`
 * numbers, because a few characters could otherwise fill the memory.
 */
export function numbersOf(set: string | undefined, most: number): number[] | undefined {
  const numbers: number[] = [];
  for (const part of set?.split(',') ?? ['']) {
    const [, first, last = first] = /^(\d{1,10})(?::(\d{1,10}))?$/.exec(part) ?? [];
    if (first === undefined) return undefined;
    const distance = Number(last) - Number(first);
    if (numbers.length + Math.abs(distance) >= most) return undefined;
    for (let step = 0; step <= Math.abs(distance); step += 1) {
      numbers.push(Number(first) + Math.sign(distance) * step);
    }
  }
  return numbers;
}
