/// Section lines and elevation markers. Each is an annotation on the storey it was drawn on, with its line in that
/// storey's plan in a property set. A view looks to one side of the line, seen from its start to its end.

import { distance, left, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { addElement, storeyId } from '../../write/elements';
import { ownSet, pointsText } from '../../write/own-sets';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { Row } from '../../write/line-writer';
import { finite, line } from '../../write/rows';

export interface SectionLine {
  a: Point; // mm
  b: Point;
  points?: Point[]; // of the whole line when it has jogs
}

export interface SectionLineRecord extends SectionLine {
  id: number;
  guid: string;
  storey: number | null; // line id
  level: string; // GlobalId
  name: string;
  look: 'left' | 'right';
  depth: number; // how far it sees beyond the cut, mm; 0 for all
  kind: 'section' | 'elevation';
  title?: string; // of a view of a room's wall
}

export type SectionLineSpec = Pick<SectionLineRecord, 'level' | 'a' | 'b'> & Partial<Pick<SectionLineRecord, 'points' | 'kind' | 'look' | 'name' | 'depth' | 'title'>>;
export type SectionLineChange = Partial<Omit<SectionLineRecord, 'points' | 'id' | 'guid' | 'storey' | 'level' | 'kind'>> & { points?: Point[] | null };

const SECTION_PSET = 'Orvane_SectionLine';
export const ELEVATION_MARK = 500; // mm, half the length of a marker's line
const SHORTEST = 100; // mm

export function readSectionLines(w: ModelWriter): SectionLineRecord[] {
  try {
    // found by their sets: other annotations may be many
    const relations = w.index.withText('IFCPROPERTYSET', 'Name', SECTION_PSET).flatMap((set) => w.index.users(set));
    const ids = [...new Set(relations.flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))))].sort((a, b) => a - b);
    return ids.flatMap((id): SectionLineRecord[] => {
      const set = w.file.type(id) === 'IFCANNOTATION' ? ownSet(w, id, SECTION_PSET) : null;
      if (!set) return [];
      const points = set.points('Points');
      return [
        {
          id,
          guid: w.guidOf(id) ?? '',
          storey: w.storeyOfId(id),
          level: set.text('Level'),
          name: set.text('Name') || 'A',
          a: [set.length('AX', 0), set.length('AY', 0)],
          b: [set.length('BX', 0), set.length('BY', 0)],
          look: set.text('Look') === 'right' ? 'right' : 'left',
          depth: set.length('Depth', 0),
          kind: set.text('Kind') === 'elevation' ? 'elevation' : 'section',
          ...(points.length > 2 && { points }),
          ...(set.text('Title') && { title: set.text('Title') }),
        },
      ];
    });
  } catch {
    return []; // a file whose annotations can't be listed has none
  }
}

function rowsOf(w: ModelWriter, { name, a, b, look, depth, points, title }: SectionLineChange): Row[] {
  const length = (mm: number) => w.round(w.u(mm));
  const point = (prefix: string, p: Point | undefined): Row[] => (p ? p.map((value, i): Row => [`${prefix}${'XY'[i]}`, 'IFCLENGTHMEASURE', length(value)]) : []);
  return [
    ...(name === undefined ? [] : [['Name', 'IFCLABEL', name] as const]),
    ...(title === undefined ? [] : [['Title', 'IFCLABEL', line(title)] as const]),
    ...point('A', a),
    ...point('B', b),
    ...(look ? [['Look', 'IFCLABEL', look] as const] : []),
    ...(depth === undefined ? [] : [['Depth', 'IFCLENGTHMEASURE', length(finite(depth, 0))] as const]),
    ...(points === undefined ? [] : [['Points', 'IFCTEXT', points ? pointsText(w, points) : ''] as const]),
  ];
}

export const placeSectionLine = (spec: SectionLineSpec) =>
  op((w) => {
    const { level, kind = 'section', look = 'left', depth = 0, a, b, points, title } = spec;
    const storey = storeyId(w, level);
    if (distance(a, b) < SHORTEST) refuse('res.err.sectionshort');
    const name = line(spec.name) || nextName(readSectionLines(w), kind);
    const { id, guid } = addElement(w, { className: 'IFCANNOTATION', storey, name, objectType: 'SectionLine' });
    w.upsertPset(id, SECTION_PSET, [['Level', 'IFCLABEL', level], ['Kind', 'IFCLABEL', kind], ...rowsOf(w, { name, look, depth, a, b, ...(points && { points }), ...(title && { title }) })]);
    return { id, ids: [id], section: guid };
  });

/// A, B, … for sections and 1, 2, … for elevation markers: the first that none has.
export function nextName(lines: readonly Pick<SectionLineRecord, 'name' | 'kind'>[], kind: SectionLineRecord['kind']): string {
  const taken = new Set(lines.filter((each) => each.kind === kind).map(({ name }) => name));
  for (let n = 1; ; n++) {
    const name = kind === 'elevation' ? String(n) : letters(n);
    if (!taken.has(name)) return name;
  }
}

const letters = (n: number): string => (n > 26 ? letters(Math.floor((n - 1) / 26)) : '') + String.fromCharCode(65 + ((n - 1) % 26));

/// Places a marker that looks from `at` towards a point.
export function placeElevationMarker({ at, toward, ...spec }: Omit<SectionLineSpec, 'a' | 'b' | 'points' | 'kind' | 'look'> & { at: Point; toward: Point }) {
  const d = distance(at, toward) < SHORTEST ? null : unit(sub(toward, at));
  if (!d) return op(() => refuse('res.err.elevationshort'));
  const [lx, ly] = left(d);
  const end = (by: number): Point => [at[0] + lx * by, at[1] + ly * by];
  // clockwise from the direction it looks: that lies left of the line from a to b
  return placeSectionLine({ ...spec, a: end(ELEVATION_MARK), b: end(-ELEVATION_MARK), kind: 'elevation', look: 'left' });
}

/// The spot of a marker and the way it looks; nothing for a section.
export function elevationMarkerOf({ kind, a, b }: SectionLineRecord): { at: Point; dir: Point } | null {
  const d = kind === 'elevation' ? unit(sub(b, a)) : null;
  return d && { at: [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2], dir: left(d) };
}

export const changeSectionLine = (guid: string, change: SectionLineChange) =>
  op((w) => {
    const known = readSectionLines(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const name = change.name === undefined ? undefined : line(change.name) || refuse('model.err.co.name');
    const { points } = change;
    const ends = points ? { a: points[0], b: points[points.length - 1] } : {};
    const { a, b } = { ...known, ...ends, ...change };
    if (distance(a, b) < SHORTEST) refuse('res.err.sectionshort');
    w.upsertPset(known.id, SECTION_PSET, rowsOf(w, { ...change, ...ends, ...(name && { name }) }));
    if (name) w.write({ ...w.touch(known.id), Name: w.L(name) });
    return { id: known.id, ids: [known.id] };
  });

export const removeSectionLines = (guids: readonly string[]) =>
  op((w) => {
    const gone = readSectionLines(w).filter(({ guid }) => guids.includes(guid));
    if (!gone.length) refuse('model.err.gone');
    w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

/// Its title in words; without a line, what stands for one that is gone.
export function sectionTitle(section?: Pick<SectionLineRecord, 'name' | 'kind' | 'title'> | null): string {
  if (!section) return t('res.sec.gone');
  if (section.title) return `${section.title} (${section.name})`;
  return t(section.kind === 'elevation' ? 'res.sec.elevation' : 'res.sec.section', { name: section.name });
}
