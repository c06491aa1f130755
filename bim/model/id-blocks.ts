/// Number ranges for element ids. Two copies of one document that grow apart each count on in a block of
/// their own, drawn at random, so that they never make the same id. Readers with a smaller range get the
/// large ids brought back below their limit.

/// Numbers in a block. Those above the first block have at least ten digits, by which they are found in texts.
export const TAG_SPAN = 1e9;

const LAST_TAG = Math.floor(Number.MAX_SAFE_INTEGER / TAG_SPAN) - 1;

type Random = () => number;

interface Block {
  base: number; // the counter before the block was opened
  next: number;
  tag: number;
  tags: Set<number>; // in use
}

const blocks = new WeakMap<object, Map<string, Block>>();

const tagOf = (number: number) => Math.floor(number / TAG_SPAN);

/// Opens a block of its own for a copy of a document, and gives the new counter value. With `last` the
/// counter holds the last number used instead of the next one.
export function openBlock(
  holder: unknown,
  counter: number,
  used: Iterable<number>,
  { last = false, rand = Math.random, key = '' }: { last?: boolean; rand?: Random; key?: string } = {},
): number {
  const tags = new Set([0, tagOf(counter), tagOf(counter - 1)]);
  for (const number of used) tags.add(tagOf(number));
  const tag = drawTag(tags, rand);
  tags.add(tag);
  const next = tag * TAG_SPAN + (last ? 0 : 1);
  if (typeof holder === 'object' && holder !== null) {
    const own = blocks.get(holder) ?? new Map<string, Block>();
    blocks.set(holder, own.set(key, { base: counter, next, tag, tags }));
  }
  return next;
}

/// The number to use for a counter that stands at `number`: itself, or the first of a new block at the end
/// of one.
export function nextNumber(number: unknown, holder?: unknown, key = '', rand: Random = Math.random): number {
  const wanted = typeof number === 'number' && number ? number : 1;
  if (wanted < TAG_SPAN || (wanted % TAG_SPAN !== 0 && Number.isSafeInteger(wanted + 1))) return wanted;
  const block = typeof holder === 'object' && holder !== null ? blocks.get(holder)?.get(key) : undefined;
  const tag = drawTag(new Set([...(block?.tags ?? [0]), tagOf(wanted), tagOf(wanted - 1)]), rand);
  const next = tag * TAG_SPAN + 1;
  if (block) {
    block.tags.add(tag);
    block.tag = tag;
    block.next = next;
  }
  return next;
}

function drawTag(taken: ReadonlySet<number>, rand: Random): number {
  let tag = 1 + Math.floor(rand() * LAST_TAG);
  while (taken.has(tag)) tag = (tag % LAST_TAG) + 1;
  return tag;
}

/// The numbers of the ids in some data: "wall12" gives 12. Points carry none.
export function idNumbers(value: unknown, { numeric = false } = {}, found: number[] = []): number[] {
  if (typeof value !== 'object' || value === null) return found;
  if (!Array.isArray(value)) {
    const { id } = value as { id?: unknown };
    const digits = typeof id === 'string' ? /^[A-Za-z]+(\d+)$/.exec(id) : null;
    if (digits) found.push(Number(digits[1]));
    else if (numeric && isId(id)) found.push(id);
  }
  for (const [name, member] of Object.entries(value)) if (name !== 'points') idNumbers(member, { numeric }, found);
  return found;
}

/// A copy in which ids above a limit have taken the free numbers below it.
export function narrowIds<T>(
  value: T,
  { ids, limit, numeric = false }: { ids?: Iterable<number>; limit: number; numeric?: boolean },
): { obj: T; map: Map<number, number>; floor: number } {
  const all = [...new Set(ids ?? idNumbers(value, { numeric }))].filter(isId).sort((a, b) => a - b);
  const large = all.filter((id) => id > limit);
  const floor = (all[all.length - large.length - 1] ?? 0) + 1;
  if (floor + large.length - 1 > limit) throw new Error(`the ids do not fit below ${limit}`);
  const map = new Map(large.map((id, i) => [id, floor + i]));

  const inText = (text: string) => text.replace(/(?<!\d)\d{10,16}(?!\d)/g, (digits) => String(map.get(Number(digits)) ?? digits));
  const copy = (each: unknown): unknown => {
    if (typeof each === 'string') return each.length <= 200_000 ? inText(each) : each;
    if (typeof each === 'number') return numeric ? (map.get(each) ?? each) : each;
    if (typeof each !== 'object' || each === null) return each;
    if (Array.isArray(each)) return each.map(copy);
    return Object.fromEntries(Object.entries(each).map(([name, member]) => [inText(name), copy(member)]));
  };
  return { obj: (map.size ? copy(value) : structuredClone(value)) as T, map, floor };
}

const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
