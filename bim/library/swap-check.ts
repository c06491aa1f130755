/// What differs between a placed thing and the one that would take its place.

import { bodyBox, type LibraryItem } from '../write/library-item';
import { PSETS } from '../write/placer';
import type { ModelWriter } from '../write/writer';

/**
 * Both describers fill this one shape, so the comparison needs no knowledge of where a value came
 * from. A size of null means that it is not known, and such a size is never compared.
 */
export interface SwapSide {
  name: string;
  cls: string; // "IfcFurniture"
  w: number | null; // mm
  d: number | null;
  h: number | null;
  elec: Record<string, string>;
  plumb: Record<string, string>;
}
export interface SwapDiff {
  level: 'stop' | 'note'; // a stop rules the swap out
  what: 'class' | 'size' | 'service';
  name: string; // which size or service
  from: string | number;
  to: string | number;
}

const SAME = 1; // mm
/**
 * Empty, null and undefined values are dropped, while 0 and false stay, as "0" and "false". Keys
 * go to lower case so that "Power" from a property name meets "power" from an item's parameters.
 */
const services = (given: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries((given ?? {}) as Record<string, unknown>).filter(([, value]) => value !== '' && value !== null && value !== undefined).map(([key, value]) => [key.toLowerCase(), String(value)]));
/**
 * Zero, negative and non-finite numbers count as unknown, which lets the `??` in `describeItem` go
 * on to the box of the body.
 */
const size = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null);

export function describeItem(item: LibraryItem): SwapSide {
  const { params } = item;
  const box = bodyBox(item.body);
  return {
    name: item.name, cls: item.ifc?.class ?? '',
    w: size(params.width) ?? size(box?.w), d: size(params.depth) ?? size(box?.d), h: size(params.height) ?? size(box?.h),
    elec: services(params.elec), plumb: services(params.plumb),
  };
}

/// The class of its type says more: an IFC2X3 file holds a sofa and a desk as furnishing elements, and
/// basins and lamps as flow terminals, of furniture, sanitary terminal and light fixture types.
function placedClass(w: ModelWriter, id: number): string {
  const type = w.typeOf(id);
  const named = (of: number) => w.file.schema.entity(w.file.type(of) ?? '')?.name ?? '';
  // "IfcSanitaryTerminalType" gives "IfcSanitaryTerminal". Without a type, or with one whose name
  // the schema does not know, the element's own class is used.
  return (type === null ? '' : named(type).replace(/(Type|Style)$/, '')) || named(id);
}

export function describePlaced(w: ModelWriter, id: number): SwapSide {
  const props = w.psetsOf(id)[PSETS.equipment]?.props ?? {};
  // Stored lengths are in the unit of the model: 0.6 with a `unitMm` of 1000 gives 600. A property
  // that is absent becomes NaN and so null.
  const length = (name: string) => size(Number(props[name]?.value) * w.unitMm);
  // The capital after the prefix is required: "ElecPower" gives "power", but "Electric" is not
  // taken for a service.
  const of = (kind: string) => services(Object.fromEntries(Object.entries(props).flatMap(([name, { value }]) => (new RegExp(`^${kind}[A-Z]`).test(name) ? [[name.slice(kind.length), value]] : []))));
  return {
    name: w.read.str(w.read.a(id, 'Name')) ?? '', cls: placedClass(w, id),
    w: length('Width'), d: length('Depth'), h: length('Height'),
    elec: of('Elec'), plumb: of('Plumb'),
  };
}

const inWall = (cls: string) => /^Ifc(Door|Window)/.test(cls);

export function compareSides(placed: SwapSide, other: SwapSide): SwapDiff[] {
  const diffs: SwapDiff[] = [];
  // Only a change between something set in a wall and something that is not stops the swap. A door
  // for a window, or a chair for a table, is a note.
  if (placed.cls !== other.cls) diffs.push({ level: inWall(placed.cls) === inWall(other.cls) ? 'note' : 'stop', what: 'class', name: '', from: placed.cls, to: other.cls });
  for (const name of ['w', 'd', 'h'] as const) {
    const [from, to] = [placed[name], other[name]];
    // 600 against 601 passes, 600 against 602 is noted.
    if (from !== null && to !== null && Math.abs(from - to) > SAME) diffs.push({ level: 'note', what: 'size', name, from, to });
  }
  for (const group of ['elec', 'plumb'] as const) {
    for (const name of new Set([...Object.keys(placed[group]), ...Object.keys(other[group])])) {
      // A service that only one side has is compared with an empty text, so it shows up as added
      // or lost.
      const [from = '', to = ''] = [placed[group][name], other[group][name]];
      if (from !== to) diffs.push({ level: 'note', what: 'service', name, from, to });
    }
  }
  return diffs;
}
