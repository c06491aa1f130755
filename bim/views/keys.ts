/// View keys: the text that names one view of the project everywhere, in sheets, folders, pens, looks and tabs.
/// A prefix says what kind of view it is, the rest which one: "plan:" and "rcp:" (a ceiling plan) with a level's
/// GlobalId, "callout:" with the id of a callout or view copy, "drafting:" with an id, "elevation:" with a side,
/// "section:" with the GlobalId of a section line. A text without a prefix is a schedule's key.

export const SIDES = ['north', 'east', 'south', 'west'] as const;
export type Side = (typeof SIDES)[number];
export type PlanKind = 'plan' | 'rcp';

export interface ViewRef<K extends string = string> {
  kind: K;
  ref: string;
}

export function splitKey(key: string): ViewRef | null {
  const found = /^([a-z0-9]+):([^]+)$/.exec(key);
  return found && { kind: found[1], ref: found[2] };
}

/// The plan, ceiling plan or callout that a key names; nothing for any other text.
export function parseViewKey(key: string): ViewRef<PlanKind | 'callout'> | null {
  const found = splitKey(key);
  const kind = (['plan', 'rcp', 'callout'] as const).find((each) => each === found?.kind);
  return found && kind ? { kind, ref: found.ref } : null;
}

export const isSide = (text: string): text is Side => (SIDES as readonly string[]).includes(text);

/// Whether a key names a view that is drawn from the side: an elevation or a section.
export const isUpright = (key: string): boolean => /^(elevation|section):/.test(key);
