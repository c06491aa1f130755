/// What entities and objects of every type share: handle, owner, reactors, layer, colour, extended data.

import type { Color } from '../dwg/colors';
import type { EntityCommon } from '../dwg/entities';
import type { ExtendedData, Handle, Point3 } from '../dwg/model';
import type { ObjectCommon } from '../dwg/objects';
import { type Groups, handle, integer, plain, real, typed } from './groups';

/// One record: its type, its own groups, and the parts that are kept apart from them.
export interface DxfRecord {
  type: string;
  groups: Groups; // without extended data and embedded objects
  xdata: Groups;
  embedded: Groups | null; // from R2018 a record can hold the data of another behind code 101
}

export function recordOf(type: string, all: Groups): DxfRecord {
  const firstOf = (code: number) => {
    const at = all.find(code);
    return at < 0 ? all.size : at;
  };
  const xdata = firstOf(1001);
  const embedded = type === 'ACDSRECORD' || type === 'ACDSSCHEMA' ? xdata : Math.min(firstOf(101), xdata);
  return {
    type,
    groups: all.slice(0, embedded),
    xdata: all.slice(xdata),
    embedded: embedded < xdata ? all.slice(embedded + 1, xdata) : null,
  };
}

/// Names of table records by their handles.
export type Names = ReadonlyMap<Handle, string>;

export function objectCommon({ type, groups, xdata }: DxfRecord): ObjectCommon {
  const common: ObjectCommon = { handle: handle(groups.raw(type === 'DIMSTYLE' ? 105 : 5)) };
  const reactors: Handle[] = [];
  let list = ''; // "{ACAD_REACTORS" while inside of it
  for (let i = 0; i < groups.size; i++) {
    const [code, value] = [groups.code(i), groups.value(i)];
    if (code === 100) break;
    if (code === 102) list = value.trim() === '}' ? '' : value.trim();
    else if (list === '{ACAD_REACTORS' && code === 330) reactors.push(handle(value));
    else if (list === '{ACAD_XDICTIONARY' && code === 360) common.extDict = handle(value);
    else if (!list && code === 330) common.owner = handle(value);
  }
  if (reactors.length) common.reactors = reactors;
  const data = extendedData(xdata);
  if (data) common.xdata = data;
  return common;
}

/// Types whose own data has colours and line weights of parts under the codes of the entity's.
const COLOURED_PARTS = new Set(['MTEXT', 'ACAD_TABLE', 'MULTILEADER', 'MLEADER', 'ACAD_MLEADER']);

/// Most files put the common values before the marker of the type's own data, some behind it.
export function entityCommon(record: DxfRecord): EntityCommon {
  const { groups } = record;
  let end = COLOURED_PARTS.has(record.type) ? groups.find(100) : -1;
  while (end >= 0 && groups.value(end).trim() === 'AcDbEntity') end = groups.find(100, end + 1);
  const own = end < 0 ? groups : groups.slice(0, end);
  const common: EntityCommon = { ...objectCommon(record), layer: groups.text(8) || '0' };
  const linetype = groups.text(6);
  if (linetype && linetype.toLowerCase() !== 'bylayer') common.linetype = linetype;
  const ltscale = groups.num(48, 1);
  if (ltscale !== 1) common.ltscale = ltscale;
  const color = colorOf(own);
  if (color) common.color = color;
  if (own.has(440)) common.transparency = own.int(440) >>> 0;
  const lineweight = own.int(370, -1);
  if (lineweight !== -1) common.lineweight = lineweight;
  const [material, plotstyle] = [groups.handle(347), groups.handle(390)];
  if (material) common.material = material;
  if (plotstyle) common.plotstyle = plotstyle;
  if (groups.int(284)) common.shadow = groups.int(284);
  if (groups.int(60) & 1) common.invisible = true;
  return common;
}

/// The colour of groups 62 and 420, or nothing when it is by layer.
export function colorOf(groups: Groups): Color | undefined {
  const color: Color = {};
  if (groups.has(62)) color.index = groups.int(62);
  if (groups.has(420)) color.rgb = groups.int(420) & 0xffffff;
  const [name, book] = groups.text(430).split('$').reverse();
  if (name) color.name = name;
  if (book) color.book = book;
  return color.rgb === undefined && (color.index ?? 256) === 256 ? undefined : color;
}

export function extendedData(groups: Groups): ExtendedData | undefined {
  const data: ExtendedData = Object.create(null);
  let items: ExtendedData[string] | undefined;
  for (let i = 0; i < groups.size; i++) {
    const [code, value] = [groups.code(i), groups.value(i)];
    if (code === 1001) items = data[plain(value)] ??= [];
    else if (!items || code < 1000) continue;
    else if (code >= 1010 && code <= 1013) {
      const point: Point3 = { x: real(value), y: 0, z: 0 };
      if (i + 1 < groups.size && groups.code(i + 1) === code + 10) {
        point.y = real(groups.value(++i));
        if (i + 1 < groups.size && groups.code(i + 1) === code + 20) point.z = real(groups.value(++i));
      }
      items.push([code, point]);
    } else if (code === 1005) items.push([code, handle(value)]);
    else if (code >= 1060) items.push([code, integer(value)]);
    else items.push([code, typed(code, value) as number | string]);
  }
  return items && { ...data };
}
