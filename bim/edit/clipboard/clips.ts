/// What Copy and Cut keep: one record in the page's store, so that it outlives the model that it came from. The
/// copied elements themselves stay in the page's memory; a placed library item is kept whole.

import { t } from '../../../shell/texts/i18n';
import { bodyBox, planBounds, type LibraryItem } from '../../write/library-item';
import type { Placement } from '../../write/placer';

export const CLIP_KEY = 'halvyn.clip';
export const CLIP_FORMAT = 'halvyn-clip';
export const CLIP_VERSION = 1;
/**
 * Characters at most, except for `ids`, which counts entries. They keep the record small enough
 * for the store.
 */
export const MAX = { model: 200, file: 255, name: 200, number: 40, notes: 2000, library: 200, cls: 60, guid: 22, ids: 200 };

export interface ItemBox {
  x0: number;
  y0: number;
  z0: number;
  x1: number;
  y1: number;
  z1: number;
}

interface Head {
  format: typeof CLIP_FORMAT;
  version: typeof CLIP_VERSION;
  copiedAt: string; // ISO 8601; also names the clip in memory
  model: string; // tag of the model that it came from
  file: string;
}
interface Anchored {
  storey: number | null;
  storeyName: string;
  storeyElevation: number | null; // mm
  x: number; // mm
  y: number;
  rot: number; // degrees
  box: ItemBox | null;
}

export interface ItemMeta {
  library: string;
  sha256: string;
  sourceFile: string;
  variant?: VariantMeta | null;
}
export interface VariantMeta {
  id: string;
  name: string;
  values: Record<string, string | number>;
}

export interface PlacementClip extends Head, Anchored {
  kind: 'placement';
  id: number;
  key: string; // by which the item's type is found
  name: string;
  itemNumber: string;
  quantity: number;
  notes: string;
  /**
   * Null when the page didn't know the item, or when the clip was too large to be stored with it.
   */
  item: LibraryItem | null;
  meta: ItemMeta | null;
}
export interface ElementClip extends Head {
  kind: 'element';
  id: number;
  name: string;
  cls: string;
  guid: string;
}
export interface ElementsClip extends Head, Anchored {
  kind: 'elements';
  id: number;
  /**
   * Cut off at `MAX.ids`, so its length is no count of the elements; `count` is.
   */
  ids: number[]; // the first of them
  count: number; // of all
  name: string;
  cls: string;
  guid: string;
  cut: boolean;
}
export type Clip = PlacementClip | ElementClip | ElementsClip;

/**
 * Much is `unknown` here because the makers below cut or check these values themselves. `now` sets
 * the time of copying, which is otherwise the present.
 */
export interface ClipContext {
  now?: string;
  model?: unknown;
  file?: unknown;
  storeyName?: unknown;
  storeyElevation?: unknown;
  box?: ItemBox | null;
}
export interface CopiedElement {
  id: number;
  name?: string | null;
  cls?: string | null;
  guid?: string | null;
}

const short = (value: unknown, most: number): string => String(value ?? '').slice(0, most);
/**
 * Text is not turned into a number. Null stays apart from 0, which is a real elevation.
 */
const finite = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null);
/**
 * Takes positive whole numbers only: 3 stays, while 0, 2.5 and '3' become null.
 */
const line = (value: unknown): number | null => (typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : null);

const head = ({ now, model, file }: ClipContext): Head => ({
  format: CLIP_FORMAT,
  version: CLIP_VERSION,
  copiedAt: now ?? new Date().toISOString(),
  model: short(model, MAX.model),
  file: short(file, MAX.file),
});

// Making

export function libKey({ uuid, version, variant, sha256 }: Pick<Placement, 'uuid' | 'version' | 'variant' | 'sha256'>): string {
  // With uuid 'u', version 2 and variant 'a' the key is 'u@2#a'. Without a uuid the hash stands in
  // and the version is left out.
  return (uuid ? `${uuid}@${version}` : `sha:${sha256}`) + (variant ? `#${variant}` : '');
}

export function placementClip(placement: Placement, context: ClipContext & { item?: LibraryItem | null; meta?: Partial<ItemMeta> & { variant?: unknown } | null } = {}): PlacementClip {
  const { item = null, meta, box = null } = context;
  // May be NaN for a quantity that is no number, which becomes 1 below.
  const quantity = Math.round(Number(placement.quantity));
  return {
    ...head(context),
    kind: 'placement',
    id: placement.id,
    key: libKey(placement),
    name: short(placement.equipment?.Name || placement.name || t('clip.name.libitem'), MAX.name),
    itemNumber: short(placement.itemNumber, MAX.number),
    quantity: Number.isFinite(quantity) ? Math.max(1, quantity) : 1,
    notes: short(placement.notes, MAX.notes),
    storey: line(placement.storey),
    storeyName: short(context.storeyName, MAX.name),
    storeyElevation: finite(context.storeyElevation),
    x: placement.x,
    y: placement.y,
    rot: placement.rot,
    box,
    item,
    meta: meta ? { library: short(meta.library, MAX.library), sha256: short(meta.sha256, 64), sourceFile: short(meta.sourceFile, MAX.file), ...('variant' in meta && { variant: variantMeta(meta.variant) }) } : null,
  };
}

const VARIANT_ID = /^[\w.-]{1,60}$/;

/**
 * A variant without a usable id is dropped whole. Values that are neither text nor number are
 * dropped one by one.
 */
function variantMeta(variant: unknown): VariantMeta | null {
  if (typeof variant !== 'object' || variant === null) return null;
  const { id, name, values } = variant as Record<string, unknown>;
  if (typeof id !== 'string' || !VARIANT_ID.test(id)) return null;
  // Cut to 24 before the filter, so dropped entries count among them too.
  const entries = Object.entries(typeof values === 'object' && values !== null ? values : {})
    .slice(0, 24)
    .filter((entry): entry is [string, string | number] => typeof entry[1] === 'number' || typeof entry[1] === 'string')
    .map(([key, value]) => [key.slice(0, 80), typeof value === 'string' ? value.slice(0, 200) : value]);
  return { id, name: short(name || id, 200), values: Object.fromEntries(entries) };
}

const described = ({ name, cls, guid }: CopiedElement) => ({
  name: short(name || t('clip.unnamed'), MAX.name),
  cls: short(cls, MAX.cls),
  guid: short(guid, MAX.guid),
});

export function elementClip(element: CopiedElement, context: ClipContext = {}): ElementClip {
  return { ...head(context), kind: 'element', id: element.id, ...described(element) };
}

/**
 * Needs at least one element, as the first gives the id, name, class and guid of the whole clip.
 */
export function elementsClip(
  elements: readonly CopiedElement[],
  context: ClipContext & { storey?: unknown; x?: number; y?: number; rot?: number; cut?: boolean } = {},
): ElementsClip {
  // Brought into 0 to below 360 further down: -90 % 360 is -90, plus 360 is 270.
  const rot = finite(context.rot) ?? 0;
  return {
    ...head(context),
    kind: 'elements',
    id: elements[0].id,
    ids: elements.slice(0, MAX.ids).map(({ id }) => id),
    count: elements.length,
    ...described(elements[0]),
    storey: line(context.storey),
    storeyName: short(context.storeyName, MAX.name),
    storeyElevation: finite(context.storeyElevation),
    x: finite(context.x) ?? 0,
    y: finite(context.y) ?? 0,
    rot: ((rot % 360) + 360) % 360,
    box: context.box ?? null,
    cut: !!context.cut,
  };
}

// Keeping

type Store = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/**
 * Tries the whole clip, then a library item's clip without its item, and at last removes what was
 * there. The result tells which of these happened.
 */
export function writeClip(store: Store | null | undefined, clip: Clip): { stored: boolean; withoutItem: boolean } {
  const put = (value: Clip) => {
    try {
      // Throws when the store is full or closed to the page. That counts as not stored, and the
      // copy goes on from memory.
      store!.setItem(CLIP_KEY, JSON.stringify(value));
      return true;
    } catch {
      return false;
    }
  };
  if (!store) return { stored: false, withoutItem: false };
  if (put(clip)) return { stored: true, withoutItem: false };
  if (clip.kind === 'placement' && clip.item && put({ ...clip, item: null })) return { stored: true, withoutItem: true };
  try {
    store.removeItem(CLIP_KEY); // an older clip must not be pasted in its place
  } catch {
    // then it stays
  }
  return { stored: false, withoutItem: false };
}

/// The clip kept last, or null when there is none that this version can read.
export function readClip(store: Store | null | undefined): Clip | null {
  try {
    // An absent record is read as the text 'null' and gives null. Text that is no JSON throws and
    // ends as null as well.
    const clip = JSON.parse(store?.getItem(CLIP_KEY) ?? 'null') as Partial<Clip> | null;
    // A record of another format or version counts as none. The time and the model must be text,
    // as clips are told apart by them.
    const known = clip?.format === CLIP_FORMAT && clip.version === CLIP_VERSION && typeof clip.copiedAt === 'string' && typeof clip.model === 'string';
    return known && ['placement', 'element', 'elements'].includes(clip.kind ?? '') ? (clip as Clip) : null;
  } catch {
    return null;
  }
}

/// The box round a library item, in its own millimetres.
export function boxFromItem(item: LibraryItem): ItemBox {
  const { body } = item;
  if (body?.type === 'box') {
    const { x, y, z = 0, w, d, h } = body;
    return { x0: x, y0: y, z0: z, x1: x + w, y1: y + d, z1: z + h };
  }
  const mesh = bodyBox(body);
  // A mesh without width or depth gives no useful box, so the plan is asked instead.
  if (mesh && mesh.w > 0 && mesh.d > 0) return { x0: mesh.x, y0: mesh.y, z0: mesh.z, x1: mesh.x + mesh.w, y1: mesh.y + mesh.d, z1: mesh.z + mesh.h };
  const { minX, minY, maxX, maxY } = planBounds(item.plan) ?? { minX: -300, minY: -300, maxX: 300, maxY: 0 };
  // At least 1 wide and deep: a plan that is a single upright line at 50 gives 50 to 51. A plan
  // has no height, so 900 is used.
  return { x0: minX, y0: minY, z0: 0, x1: Math.max(maxX, minX + 1), y1: Math.max(maxY, minY + 1), z1: 900 };
}

export interface ClipStorey {
  id: number;
  name: string;
  elevation: number; // mm
}

/// The storey of a model that a clip goes to.
export function pickStorey(
  clip: Pick<Anchored, 'storey' | 'storeyName' | 'storeyElevation'>,
  storeys: readonly ClipStorey[],
  sameModel: boolean,
): { id: number; how: 'same' | 'name' | 'elevation' | 'first' } | null {
  const [first] = storeys;
  if (!first) return null;
  // Ids mean something only within one model; elsewhere the same number may belong to anything.
  if (sameModel && storeys.some(({ id }) => id === clip.storey)) return { id: clip.storey!, how: 'same' };
  const plain = (name: string) => name.trim().toLowerCase();
  // Blanks at the ends and capitals don't count, so 'first' finds ' First '.
  const named = storeys.find(({ name }) => plain(name) === plain(clip.storeyName));
  if (named) return { id: named.id, how: 'name' };
  const height = clip.storeyElevation;
  // Without a height there is nothing to compare, and the first storey in the list is taken.
  if (height === null || !Number.isFinite(height)) return { id: first.id, how: 'first' };
  const off = ({ elevation }: ClipStorey) => Math.abs(elevation - height);
  // Only a smaller distance replaces the best so far, so of two equally near storeys the earlier
  // one stays.
  return { id: storeys.reduce((best, each) => (off(each) < off(best) ? each : best)).id, how: 'elevation' };
}
