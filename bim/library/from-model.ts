/// Loose things of a model, drawn by whatever program, read back as library items that can be placed again.

import { refuse } from '../../base/refusal';
import { connectedParts } from '../write/item-frames';
import { baseItem, cleanText, convexHull, LIMITS, planBounds, type LibraryItem, type Plan, type PlanEntity, type XY } from '../write/library-item';
import { turnOf } from '../write/placer';
import type { ModelWriter } from '../write/writer';
import type { HeldItem } from './placed';

/// What stands loose in a building, besides the more particular classes of the same kinds.
const LOOSE = [
  'IFCFURNISHINGELEMENT', 'IFCBUILDINGELEMENTPROXY', 'IFCFLOWTERMINAL', 'IFCDISTRIBUTIONELEMENT', 'IFCENERGYCONVERSIONDEVICE',
  'IFCFLOWCONTROLLER', 'IFCDOOR', 'IFCWINDOW',
];

export const isLoose = (w: ModelWriter, id: number): boolean => LOOSE.some((each) => w.read.is(id, each));

/// The class that an item of an element, type or style is written as.
export function occurrenceClass(className: string): string {
  // Goes from the particular to the general, and the order matters: the last line would let names
  // such as "IfcDoorStyle" through as they are.
  const name = className.replace(/Type$/, '');
  if (name === 'IfcFurniture') return name;
  if (name.includes('Furnishing')) return 'IfcFurnishingElement';
  const opening = /^Ifc(Door|Window)(Style)?$/i.exec(name)?.[1].toLowerCase();
  if (opening) return opening === 'door' ? 'IfcDoor' : 'IfcWindow';
  const kind = ['IfcSanitaryTerminal', 'IfcElectricAppliance', 'IfcFlowTerminal'].find((each) => name.startsWith(each));
  if (kind) return kind;
  // Other names of letters alone are kept, so "IfcBoilerType" gives "IfcBoiler".
  return /^Ifc[A-Za-z]+$/.test(name) && !name.includes('Proxy') ? name : 'IfcBuildingElementProxy';
}

/**
 * The first pattern that fits decides, so the order is part of the rule. The words are also found
 * inside longer ones: "Bedside table" goes to beds.
 */
const CATEGORIES: readonly (readonly [RegExp, string])[] = [
  [/chair|seat|sofa|bench|stool/, 'seating'],
  [/desk/, 'desks'],
  [/bed/, 'beds'],
  [/table/, 'tables'],
  [/cabinet|shelf|storage|wardrobe|dresser|bookcase/, 'storage'],
];

export const suggestFurniture = (name: string): string => `furniture/${CATEGORIES.find(([words]) => words.test(name.toLowerCase()))?.[1] ?? 'other'}`;

/**
 * Rounds to four decimals. The `|| 0` turns negative zero, and NaN too, into plain 0.
 */
const fine = (value: number): number => Math.round(value * 1e4) / 1e4 || 0;

/// The plan symbol of a type in its own millimetres, or null for one without.
export function footprint(w: ModelWriter, typeId: number): PlanEntity[] | null {
  const { read } = w;
  const found: PlanEntity[] = [];
  for (const map of read.refs(read.a(typeId, 'RepresentationMaps'))) {
    const shape = read.r(map, 'MappedRepresentation');
    // Only representations named exactly "footprint" or "plan" count, in any case of letters.
    if (shape === undefined || !/^(footprint|plan)$/i.test(read.str(read.a(shape, 'RepresentationIdentifier')) ?? '')) continue;
    for (const item of read.refs(read.a(shape, 'Items'))) {
      const curves = read.is(item, 'IFCGEOMETRICSET') ? read.refs(read.a(item, 'Elements')) : [item];
      for (const curve of curves) {
        const points = read.curve(curve).map(([x, y]): XY => [fine(x * w.unitMm), fine(y * w.unitMm)]);
        if (points.length < 2) continue;
        const [first, last] = [points[0], points.at(-1)!];
        // The ends are compared after rounding, so tiny differences don't keep a curve open. Two
        // points alone never close.
        const closed = points.length > 2 && first[0] === last[0] && first[1] === last[1];
        found.push({ type: 'poly', layer: 'EQUIP', color: null, pts: closed ? points.slice(0, -1) : points, closed });
      }
    }
  }
  // Null rather than an empty list, so that `itemOfElement` falls back on the outline of the body.
  return found.length ? found : null;
}

/// An element as an item, as it stands: its back is where its placement has it, its height that over its storey.
export function itemOfElement(w: ModelWriter, id: number): HeldItem {
  const { read } = w;
  const typeId = w.typeOf(id);
  const text = (of: number | null, name: string) => cleanText(of === null ? '' : read.str(read.a(of, name)));
  const name = text(typeId, 'Name') || text(id, 'Name') || text(id, 'ObjectType');
  const className = (of: number) => w.file.schema.entity(w.file.type(of) ?? '')?.name ?? '';
  const cls = occurrenceClass(className(id));
  // Sets of the element replace sets of the same name from its type as a whole, not property by
  // property.
  const sets = { ...(typeId === null ? {} : w.typePsets(typeId)), ...w.psetsOf(id) };
  const told = (...names: string[]) => {
    // The order of the sets comes before that of the names: the first set with any of them filled
    // answers.
    for (const { props } of Object.values(sets)) for (const each of names) if (props[each]?.value) return cleanText(props[each].value);
    return '';
  };

  const matrix = read.placement(read.r(id, 'ObjectPlacement'));
  const storey = w.storeyOfId(id);
  const floor = storey === null ? null : read.placement(read.r(storey, 'ObjectPlacement'))[14] * w.unitMm;
  // The turn is negative to undo the element's own, so that the box below is measured along its
  // own axes.
  const turn = (-turnOf(matrix) * Math.PI) / 180;
  const [c, s, ox, oy] = [Math.cos(turn), Math.sin(turn), matrix[12] * w.unitMm, matrix[13] * w.unitMm];
  const { corners, colours, of } = coloured(w, id);
  // This has to come before the measuring, since without triangles `low` and `high` would stay
  // infinite.
  if (!of.length) refuse('library.keep.err.shape', { name });
  if (of.length > LIMITS.triangles) refuse('library.keep.err.large', { name });
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < corners.length; i += 3) {
    const [x, y] = [corners[i] - ox, corners[i + 1] - oy];
    const own = [x * c - y * s, x * s + y * c, corners[i + 2] - (floor ?? 0)];
    for (let k = 0; k < 3; k++) {
      // The corners are overwritten in place; the second loop reads them in the element's own
      // axes.
      corners[i + k] = own[k];
      low[k] = Math.min(low[k], own[k]);
      high[k] = Math.max(high[k], own[k]);
    }
  }
  // its back on y = 0, its middle on x = 0; what lies under its floor was placed from another one
  const by = [-(low[0] + high[0]) / 2, -high[1], floor === null || low[2] < -1 ? -low[2] : 0];
  const positions: number[] = [];
  const seen = new Map<string, number>();
  const indices: number[] = [];
  const faces: number[] = [];
  for (let i = 0; i < of.length; i++) {
    const face = [0, 1, 2].map((corner) => {
      const p = [0, 1, 2].map((k) => fine(corners[i * 9 + corner * 3 + k] + by[k]));
      // Corners that agree to two decimals become one. Shared corner numbers are what
      // `connectedParts` later has to go by when it looks for parts.
      const key = p.map((value) => value.toFixed(2)).join();
      let at = seen.get(key);
      if (at === undefined) {
        seen.set(key, (at = positions.length / 3));
        positions.push(...p);
      }
      return at;
    });
    // A triangle that lost a corner in the merging has no area. Its colour is left out with it, so
    // `faces` keeps one entry per triangle in `indices`.
    if (new Set(face).size < 3) continue;
    indices.push(...face);
    faces.push(of[i]);
  }

  const [width, depth, height] = [0, 1, 2].map((k) => fine(high[k] - low[k]));
  // The symbol gets the same shift as the body, otherwise the two would lie apart.
  const symbol = typeId === null ? null : footprint(w, typeId)?.map((entity) => moved(entity, by));
  // The type's symbol is taken only if it lies over the body, else the outline from above. The
  // predefined kind comes from the element first, then from its type; NOTDEFINED counts as no
  // answer.
  const item: LibraryItem = {
    ...baseItem(name || cls.slice(3)),
    kind: cls === 'IfcDoor' ? 'door' : cls === 'IfcWindow' ? 'window' : 'equipment',
    category: cls === 'IfcDoor' ? 'openings/doors' : cls === 'IfcWindow' ? 'openings/windows' : /Furni/.test(cls) ? suggestFurniture(name) : 'other/other',
    description: text(typeId, 'Description') || text(id, 'Description'),
    maker: told('Manufacturer', 'Maker'),
    model: told('ModelReference', 'ModelLabel', 'Model'),
    ifc: { class: cls, predefined: [id, typeId].map((each) => (each === null ? null : read.enm(read.a(each, 'PredefinedType')))).find((word) => word && word !== 'NOTDEFINED') ?? 'NOTDEFINED' },
    plan: { layers: [{ name: 'EQUIP', color: 7 }], entities: symbol && covers({ layers: [], entities: symbol }, width, depth) ? symbol : outlineOf(positions, indices) },
    body: { type: 'mesh', positions, indices },
    params: { width, depth, height },
  };
  return { item, meta: { library: 'file' }, free: !/^Ifc(Sanitary|Electric)/.test(cls), colour: { name: item.name, rgb: colours[0] }, faces: { colours, of: faces } };
}

/// The triangles of an element in model millimetres, and which colour each has.
function coloured(w: ModelWriter, id: number): { corners: number[]; colours: [number, number, number][]; of: number[] } {
  const corners = w.trianglesOf(id);
  const colours: [number, number, number][] = [];
  const of: number[] = [];
  // `of` belongs to `corners` by position alone, so this walk over the geometries must give the
  // triangles in the same order as `trianglesOf`.
  const { geometries } = w.api.GetFlatMesh(w.mid, id);
  for (let i = 0; i < geometries.size(); i++) {
    const { geometryExpressID, color } = geometries.get(i);
    // Only the three colour parts are compared, so surfaces that differ just in opacity share an
    // entry.
    const rgb: [number, number, number] = [color.x, color.y, color.z];
    let at = colours.findIndex((each) => each.every((value, k) => value === rgb[k]));
    if (at < 0) at = colours.push(rgb) - 1;
    // Three indices make one triangle.
    const count = w.api.GetGeometry(w.mid, geometryExpressID).GetIndexData().length / 3;
    for (let k = 0; k < count; k++) of.push(at);
  }
  return { corners, colours, of };
}

function moved(entity: PlanEntity, [dx, dy]: readonly number[]): PlanEntity {
  return entity.type === 'poly' ? { ...entity, pts: entity.pts.map(([x, y]) => [fine(x + dx), fine(y + dy)]) } : entity;
}

/// Whether a symbol lies where the body does; a type may be shown moved or turned.
function covers(plan: Plan, width: number, depth: number): boolean {
  const bounds = planBounds(plan);
  // The sum of two bounds is twice their middle, so the symbol's middle may be off by less than a
  // quarter of the width or depth. The body's middle lies at -depth / 2, hence the added depth.
  // For a width of 600, a symbol from 0 to 600 fails, as 600 is not under 300.
  return !!bounds && Math.abs(bounds.minX + bounds.maxX) < width / 2 && Math.abs(bounds.minY + bounds.maxY + depth) < depth / 2;
}

const PARTS = 60; // of a symbol

/// The outline of each part of a body, from above.
export function outlineOf(positions: readonly number[], indices: readonly number[]): PlanEntity[] {
  const faces = Array.from({ length: indices.length / 3 }, (_, i) => indices.slice(i * 3, i * 3 + 3));
  const parts = connectedParts(faces);
  const hull = (list: Iterable<number>) => convexHull([...new Set(list)].map((corner): XY => [positions[corner * 3], positions[corner * 3 + 1]]));
  // Up to 60 parts get a hull each; beyond that a single hull goes around the whole body, which
  // keeps the symbol small.
  const outlines = parts.length > PARTS ? [hull(indices)] : parts.map((part) => hull(part.flatMap((face) => faces[face])));
  // A part seen edge-on has fewer than three hull corners and is left out, so the list can be
  // empty.
  return outlines.flatMap((pts): PlanEntity[] => (pts.length < 3 ? [] : [{ type: 'poly', layer: 'EQUIP', color: null, pts, closed: true }]));
}
