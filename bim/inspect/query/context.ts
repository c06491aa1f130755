/// What queries read of an open model beside its property index: units, who fills and bounds whom, and the
/// sizes of doors and windows.

import type { IfcAPI } from '../../ifc/api';
import { GeoCtx } from '../../ifc/geometry/context';
import { ModelWriter } from '../../write/writer';
import type { PropertyIndex } from '../../model/index/property-index';
import type { Links, QueryContext, Scales } from './run';

/**
 * Area and volume start as the square and cube of the length unit, so a model in millimetres gets
 * 0.001, 0.000001 and 0.000000001. A unit that the project declares for either then takes the
 * place of that guess, as in a model with lengths in millimetres and areas in square feet.
 */
export function unitScales(api: IfcAPI, mid: number): Scales {
  const length = new GeoCtx(api.file(mid)).lengthUnit;
  const scales = { length, area: length ** 2, volume: length ** 3 };
  const ctx = new GeoCtx(api.file(mid));
  const units = ctx.refs(ctx.a(ctx.r(ctx.firstOf('IFCPROJECT'), 'UnitsInContext'), 'Units'));
  for (const unit of units) {
    const kind = ({ AREAUNIT: 'area', VOLUMEUNIT: 'volume' } as const)[ctx.enm(ctx.a(unit, 'UnitType')) ?? ''];
    const factor = kind && ctx.unitFactor(unit);
    // Other unit types have no `kind` and fall through. A factor that is missing, zero or not
    // finite leaves the power of the length standing.
    if (kind && factor && Number.isFinite(factor) && factor > 0) scales[kind] = factor;
  }
  return scales;
}

/**
 * An element reaches its host in two steps: `fills` leads from an opening to what stands in it,
 * `voidHost` from the same opening to the element it cuts. Where the second step finds nothing,
 * the element gets no host.
 */
export function readLinks(api: IfcAPI, mid: number): Links {
  const w = new ModelWriter(null, api, mid);
  const { voidHost, fills } = w.hostIndex();
  const host = new Map<number, number>();
  const contains = new Map<number, number[]>();
  const room = new Map<number, number[]>();
  const add = (map: Map<number, number[]>, key: number, value: number) => {
    const list = map.get(key);
    if (!list) map.set(key, [value]);
    else if (!list.includes(value)) list.push(value);
  };
  for (const [opening, elements] of fills) {
    const holder = voidHost.get(opening);
    if (holder === undefined) continue;
    for (const element of elements) {
      host.set(element, holder);
      add(contains, holder, element);
    }
  }
  // Keyed by the bounding element, so a wall between two rooms lists both. Several boundaries
  // between the same pair count once, through `add`.
  for (const boundary of w.file.ofType('IFCRELSPACEBOUNDARY', true)) {
    const [space, element] = [w.read.r(boundary, 'RelatingSpace'), w.read.r(boundary, 'RelatedBuildingElement')];
    if (space !== undefined && element !== undefined) add(room, element, space);
  }
  return { host, contains, room };
}

/// The overall sizes of the doors and windows among some elements.
export function readExtra(api: IfcAPI, mid: number, ids: ReadonlySet<number>): QueryContext['extra'] {
  const file = api.file(mid);
  const ctx = new GeoCtx(file);
  const sizes = { 'x:width': new Map<number, number>(), 'x:height': new Map<number, number>() };
  for (const type of ['IFCDOOR', 'IFCWINDOW']) {
    for (const id of file.ofType(type, true)) {
      if (!ids.has(id)) continue;
      // A missing size reads as 0 and is then left out, so that it counts as unknown and not as a
      // width of nothing.
      const [width, height] = [ctx.n(id, 'OverallWidth', 0), ctx.n(id, 'OverallHeight', 0)];
      if (width > 0) sizes['x:width'].set(id, width);
      if (height > 0) sizes['x:height'].set(id, height);
    }
  }
  return sizes;
}

/// The context of a model whose index has its spaces, too.
export function queryContext(api: IfcAPI, mid: number, ix: PropertyIndex): QueryContext {
  const ctx = new GeoCtx(api.file(mid));
  const unitMm = ctx.lengthUnit * 1000;
  const longNames = new Map<number, string>();
  for (const id of api.file(mid).ofType('IFCSPACE')) {
    const name = ctx.str(ctx.a(id, 'LongName'));
    if (name) longNames.set(id, name);
  }
  // The long name is answered from the map built here, other fields of a space from the index.
  return {
    ix,
    unitMm,
    scales: unitScales(api, mid),
    links: readLinks(api, mid),
    extra: readExtra(api, mid, new Set(ix.ids)),
    spaces: { values: (field) => (field === 'longname' ? longNames : ix.values(field)) },
  };
}
