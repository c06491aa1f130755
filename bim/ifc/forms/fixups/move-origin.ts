/// Brings a model that stands far out, mostly at map coordinates, to the origin by moving its outermost
/// placements. Where the file has a place on the map, that is changed along, so the building stays where it is.

import { apply } from '../../geometry/math';
import { Geometry } from '../../geometry/products';
import { IfcFile } from '../../model';
import { piecesOf } from '../../pieces';
import type { StepValue } from '../../types';
import { guid } from '../id-text';
import { refusal, stemOf, unchanged, type Line, type Prepare } from './recipes';
import { nameOf, refOf, refsIn } from './select';

type Vec3 = readonly [number, number, number];

/**
 * The step is rounded up, so no more than this many are looked at: 150 products give a step of 3
 * and 50 samples.
 */
const SAMPLE = 60; // elements whose place tells where the model stands

/**
 * Finds the shift from a sample of the geometry, shows it on the site or a building, and changes
 * the file only in write.
 */
export const moveOrigin: Prepare = (files, { axes, crs }) => {
  const file = new IfcFile(files[0].bytes);
  const geometry = new Geometry(file);
  const { lengthUnit } = geometry.g;
  const corner = lowestCorner(geometry);
  if (!corner) return refusal({ code: 'fixup.unreadable', why: 'nothing in it has a place' });
  // whole metres, so that numbers stay short and a second run finds nothing to do
  const metres = corner.map((v, axis) => (axis === 2 && axes !== 'xyz' ? 0 : Math.floor(v * lengthUnit)));
  if (!metres.some(Boolean)) return unchanged({ code: 'fixup.origin.near' });
  // Back in the file's own length unit, which placements and points use.
  const shift = metres.map((v) => v / lengthUnit) as unknown as Vec3;
  const mapped = file.schema.has('IFCMAPCONVERSION') && file.ofType('IFCMAPCONVERSION', true)[0];
  // The "|| 0" turns the -0 of an axis that doesn't move into a plain 0.
  const lines: Line[] = [{ code: 'fixup.origin.move', x: -metres[0] || 0, y: -metres[1] || 0, z: -metres[2] || 0 }];
  // A typed name wins over the one that the file has.
  const name = crs.trim() || (mapped ? nameOf(file, refOf(file.attr(mapped, 'TargetCRS')) ?? 0) : '');
  if (mapped || name) lines.push({ code: 'fixup.origin.map', crs: name });
  const [site = file.ofType('IFCBUILDING')[0]] = file.ofType('IFCSITE');
  // The origin of the site's placement in metres, to three decimals. Both examples are worked out
  // from the file before it is moved.
  const at = (less: Vec3) => apply(geometry.g.placement(refOf(file.attr(site, 'ObjectPlacement'))), 0, 0, 0).map((v, i) => +((v - less[i]) * lengthUnit).toFixed(3)).join(', ');
  return {
    plan: { ok: true, lines, examples: site === undefined ? [] : [{ code: 'fixup.origin.example', name: nameOf(file, site), from: at([0, 0, 0]), to: at(shift) }] },
    write: () => {
      if (mapped) moveOnMap(geometry, mapped, shift, crs.trim());
      else if (name) placeOnMap(file, name, shift, metres);
      movePlacements(file, shift);
      return [{ name: `${stemOf(files)}-move-origin.ifc`, bytes: file.save() }];
    },
  };
};

/**
 * Takes the middle of each piece's bounds, in file units, and the least value on each axis by
 * itself, so the corner need not be a point of any element. Undefined when nothing has a place.
 */
function lowestCorner(geometry: Geometry): number[] | undefined {
  const { g, f } = geometry;
  const all = geometry.products();
  const every = Math.max(1, Math.ceil(all.length / SAMPLE));
  const points: number[][] = [];
  for (let i = 0; i < all.length; i += every) {
    for (const { geomId, matrix } of piecesOf(geometry, all[i])) {
      const bounds = geometry.mesh(geomId)?.bounds;
      if (bounds) points.push(apply(matrix, ...(bounds.min.map((v, axis) => (v + bounds.max[axis]) / 2) as [number, number, number])));
    }
  }
  // Without any mesh the origins of the placements have to do.
  if (!points.length) for (const id of f.ofType('IFCPRODUCT', true)) if (refOf(f.attr(id, 'ObjectPlacement'))) points.push(apply(g.placement(refOf(f.attr(id, 'ObjectPlacement'))), 0, 0, 0));
  return points.length ? [0, 1, 2].map((axis) => points.reduce((least, point) => Math.min(least, point[axis]), Infinity)) : undefined;
}

/// New points and axes, since files share those that they have.
function movePlacements(file: IfcFile, shift: Vec3): void {
  const add = (type: string, ...params: StepValue[]): StepValue => ({ ref: file.set(file.maxId + 1, type, params) });
  // Works for points of two or three coordinates, as each takes the shift of its own axis.
  const moved = (from: readonly StepValue[]): StepValue => add('IFCCARTESIANPOINT', from.map((v, axis) => (typeof v === 'number' ? v - shift[axis] : v)));
  for (const id of file.ofType('IFCLOCALPLACEMENT')) {
    const [above, own] = file.params(id)!;
    const axes = refOf(own);
    // Only placements without a parent are moved. Those below are relative to them and follow;
    // moving them too would shift them twice.
    if (above || axes === undefined) continue;
    const params = file.params(axes);
    const coordinates = file.attr(refOf(params?.[0]) ?? 0, 'Coordinates');
    if (params && Array.isArray(coordinates)) file.set(id, 'IFCLOCALPLACEMENT', [null, add(file.type(axes)!, ...params.with(0, moved(coordinates)))]);
  }
  // things without a placement stand in the world's own axes, and so does a curve that others are placed along
  let made: StepValue = null;
  // Made on first use and then shared by all that need it. It lies at minus the shift. It must
  // come after the loop above, which would otherwise take it for an outermost placement and move
  // it again.
  const world = (): StepValue => (made ??= add('IFCLOCALPLACEMENT', null, add('IFCAXIS2PLACEMENT3D', moved([0, 0, 0]), null, null)));
  const along = file.schema.has('IFCLINEARPLACEMENT') ? file.ofType('IFCLINEARPLACEMENT') : [];
  for (const id of along) if (file.attr(id, 'PlacementRelTo') === null) file.set(id, 'IFCLINEARPLACEMENT', file.params(id)!.with(0, world()));
  for (const id of file.ofType('IFCPRODUCT', true)) {
    // Products without a shape have nothing to move, so they get no placement.
    if (file.attr(id, 'ObjectPlacement') !== null || !refsIn(file.attr(id, 'Representation')).length) continue;
    const type = file.type(id)!;
    file.set(id, type, file.params(id)!.with(file.schema.entity(type)!.index.ObjectPlacement, world()));
  }
}

/// The map position of what was the shifted point is now that of the origin.
function moveOnMap({ g, f }: Geometry, conversion: number, shift: Vec3, crs: string): void {
  const { georef } = g;
  if (!georef) return;
  const mapUnit = g.unitFactor(g.r(g.r(conversion, 'TargetCRS'), 'MapUnit'), 'METRE') ?? g.lengthUnit;
  // The shift point is sent through the old conversion, then from file units over metres to the
  // map's unit. A point p now stands at p minus shift, so this new offset gives the same map
  // position while turn and scale stay. Fifteen digits drop noise such as 0.30000000000000004.
  const onMap = apply(georef.matrix, ...shift).map((v) => Number(((v * g.lengthUnit) / mapUnit).toPrecision(15)));
  const type = f.type(conversion)!;
  const { index } = f.schema.entity(type)!;
  const params = [...f.params(conversion)!];
  ['Eastings', 'Northings', 'OrthogonalHeight'].forEach((name, axis) => (params[index[name]] = onMap[axis]));
  f.set(conversion, type, params);
  const target = refOf(params[index.TargetCRS]);
  if (crs && target) f.set(target, f.type(target)!, f.params(target)!.with(0, crs));
}

/**
 * Without a conversion, the file's coordinates are themselves taken as map coordinates, so the
 * shift is the offset.
 */
function placeOnMap(file: IfcFile, crs: string, shift: Vec3, metres: readonly number[]): void {
  const add = (type: string, ...params: StepValue[]): StepValue => ({ ref: file.set(file.maxId + 1, type, params) });
  if (file.schema.has('IFCMAPCONVERSION')) {
    const context = file.ofType('IFCGEOMETRICREPRESENTATIONCONTEXT')[0];
    if (context === undefined) return;
    // No map unit is stated, so the offsets below are in the file's length unit. That is why they
    // come from shift and not from metres.
    const target = add('IFCPROJECTEDCRS', crs, ...Array<null>(6).fill(null));
    add('IFCMAPCONVERSION', { ref: context }, target, shift[0], shift[1], shift[2], null, null, null);
    return;
  }
  // IFC2X3 has no place for it but the property sets that programs agreed on
  const site = file.ofType('IFCSITE')[0] ?? file.ofType('IFCPROJECT')[0];
  const owner = file.attr(site, 'OwnerHistory') ?? null;
  const set = (name: string, values: Record<string, StepValue>) => {
    const properties = Object.entries(values).map(([key, value]) => add('IFCPROPERTYSINGLEVALUE', key, null, value, null));
    // The seed names the set and the line it belongs to; the relation adds a word to get an id of
    // its own.
    const made = add('IFCPROPERTYSET', guid(`${name} ${site}`), owner, name, null, properties);
    add('IFCRELDEFINESBYPROPERTIES', guid(`${name} ${site} relation`), owner, null, null, [{ ref: site }], made);
  };
  const length = (value: number): StepValue => ({ typed: 'IFCREAL', value });
  // Here the values are in metres, whatever the file's unit is, since a plain real number carries
  // none.
  set('ePSet_MapConversion', { Eastings: length(metres[0]), Northings: length(metres[1]), OrthogonalHeight: length(metres[2]), Scale: length(1) });
  set('ePSet_ProjectedCRS', { Name: { typed: 'IFCLABEL', value: crs } });
}
