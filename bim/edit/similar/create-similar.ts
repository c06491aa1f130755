/// Reads back from an element how the tool that made it was set, so that the next one is like it.

export type SimilarTool = 'wall' | 'door' | 'window' | 'floor' | 'column' | 'beam';

/// A record of the plan editor's snapshot with its kind. What it says is taken as it comes.
export interface SimilarRecord {
  kind?: string;
  [field: string]: unknown;
}

/**
 * The settings go to the tool; taken names what was read from the element, and kept names what it
 * has that the settings do not carry over.
 */
export type Reading = { tool: SimilarTool; settings: Record<string, unknown>; taken: string[]; kept: string[] };
export type Refused = { refuse: string };

/// For what there is no drawing tool, or nothing to read back.
export const NOT_COVERED = ['ceiling', 'roof', 'stair', 'railing', 'pipe', 'duct', 'library item', 'imported element'] as const;

const LEAST_HEIGHT = 100; // mm, below which a wall's height is no height
const HEIGHT = 3000;
const REFERENCES: Record<string, string | undefined> = { interior: 'inside', exterior: 'outside', center: 'center' };

/**
 * Number(null) and Number('') would give 0, so these become NaN first and count as absent; a real
 * 0 stays 0.
 */
const num = (value: unknown): number => (value === null || value === undefined || value === '' ? NaN : Number(value));
/**
 * NaN compares as false, so an absent or unreadable value is not above any limit.
 */
const above = (value: unknown, least: number): boolean => num(value) > least;
const oneOf = <T>(value: unknown, ...values: T[]): T | undefined => values.find((each) => each === value);

/**
 * Collects one reading. The readers may set undefined or NaN freely, because similarFor filters
 * the settings once they are done.
 */
class Notes {
  readonly settings: Record<string, unknown> = {};
  readonly taken: string[] = [];
  readonly kept: string[] = [];

  constructor(private readonly element: SimilarRecord) {}

  set(name: string, value: unknown, taken?: string): void {
    this.settings[name] = value;
    if (taken) this.taken.push(taken);
  }
  keep(field: string, name = field): void {
    // Goes by truthiness, so an angle of 0 is not reported as left behind.
    if (this.element[field]) this.kept.push(name);
  }
}

function wall(element: SimilarRecord, notes: Notes): void {
  const { typeKey, topLevel, fixedHeight, height, justification, extSide, bulge } = element;
  if (typeKey) notes.set('typeKey', typeKey, 'type');
  // NaN and 0 both fall through to the next value: fixedHeight 0 with height 2500 gives 2500. With
  // neither, the height test below fails and no top is set.
  const tall = num(fixedHeight) || num(height);
  // A bound top goes first, and then no height is set, even if the wall has one.
  if (topLevel) notes.set('top', `level:${String(topLevel)}`, 'top');
  else if (tall > LEAST_HEIGHT) {
    notes.set('top', 'fixed');
    notes.set('height', tall, 'height');
  }
  // 'coreCenter' has no entry, so no reference is set and the location is listed as kept.
  const reference = REFERENCES[String(justification)];
  if (reference) notes.set('reference', reference, 'location');
  else notes.kept.push('location');
  const side = oneOf(extSide, 'left', 'right');
  if (side) notes.set('side', side, 'side');
  notes.set('shape', bulge ? 'arc' : 'straight');
  notes.keep('half');
  notes.keep('shape');
}

function opening(element: SimilarRecord, notes: Notes): Refused | void {
  const { kind, typeKey, library, family, values, width, height, sill, hand, face, instance } = element;
  if (library) return { refuse: 'similar.err.library' };
  if (typeKey) notes.set('typeKey', typeKey, 'type');
  // The size goes over as a pair: with a width of 900 and no height, neither is set. Only the
  // second call names it, so 'size' stands in taken once.
  if (above(width, 0) && above(height, 0)) {
    notes.set('width', num(width));
    notes.set('height', num(height), 'size');
  }
  notes.set('family', family || typeKey || '');
  notes.set('values', { ...(values as object) });
  // A sill of -50 becomes 0. The finite check keeps an absent sill out of taken, and a door's sill
  // is not read at all.
  if (kind === 'window' && Number.isFinite(num(sill))) notes.set('sill', Math.max(0, num(sill)), 'sill');
  if (oneOf(hand, 'a', 'b')) notes.set('hand', hand, 'hand');
  if (oneOf(face, 'left', 'right')) notes.set('face', face, 'face');
  if (Object.keys((instance as object | null) ?? {}).length) notes.kept.push('instance');
}

function floor({ floorKind, thickness, mode, frame, typeKey }: SimilarRecord, notes: Notes): void {
  if (floorKind) notes.set('kind', floorKind, 'type');
  if (above(thickness, 0)) notes.set('thickness', num(thickness), 'thickness');
  if (oneOf(mode, 'room', 'building')) notes.set('mode', mode, 'mode');
  const construction = (frame as { construction?: string } | null | undefined)?.construction;
  // No frame gives 'slab', a frame with construction 'beamblock' gives that, and any other frame
  // gives 'framed'.
  notes.set('cons', !frame ? 'slab' : construction === 'beamblock' ? 'beamblock' : 'framed', 'construction');
  if (typeKey) notes.kept.push('layered');
}

function column(element: SimilarRecord, notes: Notes): void {
  const { shape = 'rect', section, width, depth, material, baseOffset, topLevel, height, h } = element;
  notes.set('shape', shape, 'shape');
  if (shape === 'steel') {
    notes.set('section', section, 'section');
    notes.set('material', 'steel');
  } else {
    // A round column has its diameter in width, so its depth is not set.
    notes.set('width', num(width), shape === 'round' ? 'diameter' : 'width');
    if (shape !== 'round') notes.set('depth', num(depth), 'depth');
    notes.set('material', material || 'concrete', 'material');
  }
  notes.set('baseOffset', num(baseOffset) || 0);
  if (topLevel) notes.set('top', 'level', 'top');
  else {
    notes.set('top', 'fixed');
    // The first value that is neither absent nor 0 counts: height, then h, then 3000.
    notes.set('height', num(height) || num(h) || HEIGHT, 'height');
  }
  notes.keep('angle');
}

function beam({ shape, section, material, width, depth, topLevel, topOffset, height }: SimilarRecord, notes: Notes): void {
  // The steel shape decides before the material; whatever is neither steel nor timber is read as
  // concrete.
  notes.set('kind', shape === 'steel' ? 'steel' : material === 'timber' ? 'timber' : 'concrete', 'material');
  if (shape === 'steel') notes.set('section', section, 'section');
  else {
    notes.set('width', num(width), 'width');
    notes.set('depth', num(depth), 'depth');
  }
  if (topLevel) {
    notes.set('top', 'level', 'top');
    notes.set('topOffset', num(topOffset) || 0);
  } else {
    notes.set('top', 'fixed');
    notes.set('height', num(height) || HEIGHT, 'height');
  }
}

/**
 * Its keys are also the list of kinds that can be read back. Doors and windows share a reader,
 * which tells them apart by kind.
 */
const READERS: Record<SimilarTool, (element: SimilarRecord, notes: Notes) => Refused | void> = { wall, door: opening, window: opening, floor, column, beam };

export function similarFor(element: SimilarRecord | null | undefined): Reading | Refused {
  const kind = element?.kind;
  if (!element || !kind) return { refuse: 'similar.err.none' };
  // An own-key test, so that a kind such as 'toString' does not find an inherited member.
  if (!Object.hasOwn(READERS, kind)) return { refuse: 'similar.err.nokind' };
  const tool = kind as SimilarTool;
  const notes = new Notes(element);
  const refused = READERS[tool](element, notes);
  if (refused) return refused;
  // Drops undefined, null, NaN and infinite values, but keeps 0, false and ''. The names in taken
  // are not filtered along with them.
  const settings = Object.fromEntries(Object.entries(notes.settings).filter(([, value]) => value !== undefined && value !== null && !(typeof value === 'number' && !Number.isFinite(value))));
  return { tool, settings, taken: notes.taken, kept: notes.kept };
}

export interface SimilarPicks {
  elements: readonly SimilarRecord[]; // the plan editor's own
  foreign: number; // other picked things
  picks: number;
}

export function similarForPicked({ elements, foreign, picks }: SimilarPicks): Reading | Refused {
  if (!picks && !elements.length) return { refuse: 'similar.err.none' };
  // Picks without any element behind them end here too: two picks and an empty list give
  // 'foreign', not 'none'.
  if (foreign || !elements.length) return { refuse: 'similar.err.foreign' };
  // Several elements pass if they share a kind, and the first one alone is read: three walls give
  // the settings of the first.
  if (new Set(elements.map(({ kind }) => kind)).size > 1) return { refuse: 'similar.err.mixed' };
  return similarFor(elements[0]);
}
