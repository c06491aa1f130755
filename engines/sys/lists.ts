/// The records of a list that comes from a file; anything else in it, or in its place, is passed over.
export function records<T extends object>(list: readonly T[] | null | undefined): T[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'object' && entry !== null) : [];
}
