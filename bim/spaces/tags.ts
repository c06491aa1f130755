/// Tags: annotations that show a room's or an area's number, name and further lines in plan. A tag stands at an
/// offset from its target's label point, so it follows the room.

import type { Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { fmtArea, fmtLen } from '../../shell/units/display';
import { t } from '../../shell/texts/i18n';
import type { ModelWriter } from '../write/writer';
import { addElement, bodyOutline, elementsOf } from '../write/elements';
import { kept, setLines } from '../write/kept';
import { fieldRows, identifier, inUse, label, length, ownSet, readFields, real, shapeKey, text } from '../write/own-sets';
import { quantity } from '../write/quantities';
import { readAreas } from './areas';
import { roomFormulaText, type FormulaRoom } from './room-formula';
import { roomSize } from '../plan/geometry/space-geometry';
import { readRooms, roomOf } from './spaces';
import { cleanTagLines, TAG_PAPER, tagLines, tagSize, type TagLines } from './tag-text';

export interface Tag {
  id: number;
  guid: string;
  storey: number | null;
  lp: number | null; // its placement
  kind: 'room' | 'area';
  target: string; // GlobalId
  offset: Point; // from the target's label point
  paper: number; // text height on paper, mm
  lines: TagLines;
  text: string; // as last written
  at: Point;
  anchor: Point | null; // the label point of a room from another program
  roomArea: number; // that room's area in mm², 0 when the target tells
}

/// What a tag can label.
export interface TagTarget {
  kind: 'room' | 'area';
  id: number;
  storey: number | null;
  seed: Point; // the label point
  number: string;
  name: string;
  area: number; // mm²
}

export interface NewTag {
  target: string;
  offset?: Point;
  paper?: number;
  lines?: string;
  anchor?: Point;
  area?: number;
  guid?: string;
}

export const TAG_PSET = 'Orvane_RoomTag';
const FIELDS = {
  kind: label('Kind'),
  target: identifier('Target'),
  dx: length('OffsetX', 0),
  dy: length('OffsetY', 0),
  paper: length('PaperHeight', 0),
  lines: label('Lines'),
  text: text('Text'),
  x: length('X', 0),
  y: length('Y', 0),
  ax: length('AnchorX', null),
  ay: length('AnchorY', 0),
  roomArea: real('RoomAreaMm2', 0),
  key: identifier('ShapeKey'),
};

const readTag = kept<Omit<Tag, 'storey'> | null>(
  (w, id) => {
    const set = ownSet(w, id, TAG_PSET);
    if (!set) return null;
    const fields = readFields(set, FIELDS);
    return {
      id,
      guid: w.guidOf(id) ?? '',
      lp: w.read.r(id, 'ObjectPlacement') ?? null,
      kind: fields.kind === 'area' ? 'area' : 'room',
      target: fields.target,
      offset: [fields.dx, fields.dy],
      paper: fields.paper > 0 ? fields.paper : TAG_PAPER,
      lines: cleanTagLines(fields.lines),
      text: fields.text,
      at: [fields.x, fields.y],
      anchor: fields.ax === null ? null : [fields.ax, fields.ay],
      roomArea: Math.max(0, fields.roomArea),
    };
  },
  (w, id) => setLines(w, id, TAG_PSET),
);

export function readTags(w: ModelWriter, storey: number | null = null): Tag[] {
  if (!inUse(w, TAG_PSET)) return [];
  return elementsOf(w, 'IFCANNOTATION', storey).flatMap((id) => {
    const tag = readTag(w, id);
    return tag ? [{ ...tag, storey: storey ?? w.storeyOf(id) }] : [];
  });
}

/// The rooms and areas that a tag can label, by GlobalId.
export function targetsOf(w: ModelWriter, storey: number | null = null): Map<string, TagTarget> {
  const found = new Map<string, TagTarget>();
  for (const room of readRooms(w, storey)) {
    const area = quantity(w, room.id, 'Qto_SpaceBaseQuantities', 'NetFloorArea', 'area') ?? 0;
    found.set(room.guid, { ...room, kind: 'room', area });
  }
  for (const area of readAreas(w, storey)) found.set(area.guid, { ...area, kind: 'area' });
  return found;
}

/// The target of one tag, without reading all the others.
export function targetOf(w: ModelWriter, guid: string, anchor?: Pick<Tag, 'anchor' | 'roomArea'>): TagTarget | null {
  const id = w.byGuid(guid);
  if (id === null || w.file.type(id) !== 'IFCSPACE') return null;
  const [relation] = w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects');
  const storey = w.read.r(relation, 'RelatingObject') ?? null;
  const own = roomOf(w, id, storey);
  if (own) return { ...own, kind: 'room', area: quantity(w, id, 'Qto_SpaceBaseQuantities', 'NetFloorArea', 'area') ?? 0 };
  const area = readAreas(w, storey).find((each) => each.id === id);
  if (area) return { ...area, kind: 'area' };
  if (!anchor?.anchor) return null;
  const word = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
  return { id, kind: 'room', storey, seed: anchor.anchor, number: word('Name'), name: word('LongName'), area: anchor.roomArea };
}

export function addTag(w: ModelWriter, spec: NewTag, target: TagTarget): number {
  const { offset = [0, 0], paper = TAG_PAPER, anchor } = spec;
  if (target.storey === null) refuse('model.err.nolevel');
  const name = t(target.kind === 'area' ? 'spaces.areatag' : 'spaces.roomtag');
  const { id } = addElement(w, { className: 'IFCANNOTATION', storey: target.storey, guid: spec.guid, name, objectType: 'ROOMTAG' });
  const lines = cleanTagLines(spec.lines);
  const carried = anchor ? { ax: anchor[0], ay: anchor[1], roomArea: spec.area ?? 0 } : {};
  w.upsertPset(id, TAG_PSET, fieldRows(w, FIELDS, { kind: target.kind, target: spec.target, dx: offset[0], dy: offset[1], paper, lines, ...carried }));
  writeTag(w, { id, offset, paper, lines }, target);
  return id;
}

/// Draws a tag's text at its place. A tag that shows the same at the same place already is left alone.
export function writeTag(w: ModelWriter, tag: Pick<Tag, 'id' | 'offset' | 'paper' | 'lines'>, target: TagTarget): boolean {
  const lines = tagTextOf(w, tag.lines, target);
  const at: Point = [target.seed[0] + tag.offset[0], target.seed[1] + tag.offset[1]];
  const key = shapeKey(lines, at, tag.paper);
  const set = ownSet(w, tag.id, TAG_PSET);
  if (set && FIELDS.key.read(set) === key) return false;

  const placement = w.read.r(tag.id, 'ObjectPlacement');
  if (placement !== undefined) w.movePlacement(placement, at[0], at[1], 0);
  const { w: width, h: height } = tagSize(lines, tag.paper);
  const words = lines.join('\n');
  const literal = w.makeNamed('IFCTEXTLITERALWITHEXTENT', {
    Literal: { type: 1, name: 'IFCPRESENTABLETEXT', value: words },
    Placement: w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2mm(0, 0)), null)),
    Path: w.E('RIGHT'),
    Extent: w.H(w.make('IFCPLANAREXTENT', w.round(w.u(width)), w.round(w.u(height)))),
    BoxAlignment: { type: 1, name: 'IFCBOXALIGNMENT', value: 'center' },
  });
  w.setShape(tag.id, [w.rep('annotation', 'Annotation', 'Annotation2D', [literal])]);
  w.upsertPset(tag.id, TAG_PSET, fieldRows(w, FIELDS, { x: at[0], y: at[1], text: words, key }));
  return true;
}

/// What a tag says, with sizes as the file measures: metres, or feet and inches.
export function tagTextOf(w: ModelWriter, second: TagLines, target: TagTarget): string[] {
  const metric = Math.abs(w.unitMm % 1) < 1e-9;
  const size = second === 'size' || second === 'both' ? roomSize(bodyOutline(w, target.id)) : null;
  const length = (mm: number) => fmtLen(mm, metric ? 'm' : 'ftin');
  return tagLines(target, {
    second,
    area: target.area > 0 ? fmtArea(target.area, metric ? 'm' : 'ftin') : '',
    size: size ? `${length(size.w)} × ${length(size.d)}` : '',
    formula: second.startsWith('f:') ? roomFormulaText(second.slice(2), formulaRoom(w, target), metric) : '',
  });
}

/// What a tag's formula reads of its room.
function formulaRoom(w: ModelWriter, { id, number, name, area }: TagTarget): FormulaRoom {
  const size = (quantityName: string, kind: 'length' | 'volume') => quantity(w, id, 'Qto_SpaceBaseQuantities', quantityName, kind);
  const height = size('Height', 'length') ?? 0;
  return {
    number,
    name,
    area,
    height,
    perimeter: size('NetPerimeter', 'length') ?? 0,
    volume: size('NetVolume', 'volume') ?? area * height,
    property(wanted) {
      const all = Object.values(w.psetsOf(id)).flatMap(({ props }) => Object.entries(props));
      const found = all.find(([own]) => own === wanted) ?? all.find(([own]) => own.toLowerCase() === wanted.toLowerCase());
      const value = found?.[1].value;
      return typeof value === 'number' || typeof value === 'string' ? value : undefined;
    },
  };
}

/// Writes the tags of a storey again whose room or area reads otherwise now. Those that label nothing any more go.
export function syncTags(w: ModelWriter, storey: number): void {
  const tags = readTags(w, storey);
  if (!tags.length) return;
  const rooms = new Set(readRooms(w, storey).map(({ guid }) => guid));
  const stray = tags.filter(({ target }) => !rooms.has(target) && w.byGuid(target) === null);
  writeDue(w, tags, storey);
  if (stray.length) w.dropProduct(stray.map(({ id }) => id));
}

/// The same for all tags with a formula, which may read any property of its room.
export function syncFormulaTags(w: ModelWriter): void {
  if (!inUse(w, TAG_PSET)) return;
  const tags = elementsOf(w, 'IFCANNOTATION').flatMap((id) => readTag(w, id) ?? []).filter(({ lines }) => lines.startsWith('f:'));
  if (tags.length) writeDue(w, tags, 0);
}

/// When tags were last looked at, by storey, and 0 for those with a formula.
const looked = new WeakMap<ModelWriter['file'], Map<number, number>>();

/// Writes those tags whose room was written since they were last looked at.
function writeDue(w: ModelWriter, tags: readonly Omit<Tag, 'storey'>[], asker: number): void {
  const versions = looked.get(w.file) ?? new Map<number, number>();
  looked.set(w.file, versions);
  const since = versions.get(asker);
  const changed = since === undefined ? null : w.index.changedSince(since);
  versions.set(asker, w.file.version);
  const rooms = changed && new Set([...roomsWith(w, changed)].map((id) => w.guidOf(id)));
  const due = rooms ? tags.filter(({ target }) => rooms.has(target)) : tags;
  // a few are looked up one by one
  const all = due.length > 20 ? targetsOf(w, asker || null) : null;
  for (const tag of due) {
    const target = all ? all.get(tag.target) : targetOf(w, tag.target);
    if (target) writeTag(w, tag, target);
  }
}

/// The spaces that some lines belong to, themselves or with their property and quantity sets.
function roomsWith(w: ModelWriter, lines: Iterable<number>): Set<number> {
  const found = new Set<number>();
  const open = [...lines];
  const seen = new Set(open);
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    const type = w.file.type(id) ?? '';
    const above = type === 'IFCRELDEFINESBYPROPERTIES' ? w.read.refs(w.read.a(id, 'RelatedObjects')) : /^IFC(PROPERTY|QUANTITY|PHYSICAL|ELEMENTQUANTITY)/.test(type) ? w.index.users(id) : [];
    if (type === 'IFCSPACE') found.add(id);
    for (const each of above) if (!seen.has(each) && seen.add(each)) open.push(each);
  }
  return found;
}

/// The tags of a room that another program made carry its place and its area, and get them anew with its outline.
export function retagImported(w: ModelWriter, storey: number, { guid, area }: { id: number; guid: string; area?: number }, anchorOf = (was: Point): Point => was): void {
  for (const tag of readTags(w, storey)) {
    if (tag.target !== guid || !tag.anchor) continue;
    const anchor = anchorOf(tag.anchor);
    const roomArea = area ?? tag.roomArea;
    w.upsertPset(tag.id, TAG_PSET, fieldRows(w, FIELDS, { ax: anchor[0], ay: anchor[1], roomArea }));
    const target = targetOf(w, guid, { anchor, roomArea });
    if (target) writeTag(w, tag, target);
  }
}

/// Changes a tag, draws it again where its target still stands, and gives it as it was.
export function changeTag(w: ModelWriter, guid: string, changes: { offset?: Point; paper?: number; lines?: string }): Tag {
  const tag = readTags(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
  const { offset = tag.offset } = changes;
  const paper = (changes.paper ?? 0) > 0 ? changes.paper! : tag.paper;
  const lines = tag.kind === 'room' && changes.lines !== undefined ? cleanTagLines(changes.lines) : tag.lines;
  w.upsertPset(tag.id, TAG_PSET, fieldRows(w, FIELDS, {
    ...(changes.offset ? { dx: offset[0], dy: offset[1] } : {}),
    ...(paper === tag.paper ? {} : { paper }),
    ...(lines === tag.lines ? {} : { lines }),
  }));
  const target = targetOf(w, tag.target, tag);
  if (target) writeTag(w, { id: tag.id, offset, paper, lines }, target);
  return tag;
}
