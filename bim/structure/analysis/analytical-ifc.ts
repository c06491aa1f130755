/// The structural analysis model that an IFC file may hold, whoever wrote it: nodes, members, supports and loads. A file
/// without drawn beams and columns is analysed from it, and its load cases are what a first analysis starts from.

import { axesOf, RELEASES, totalsOf, type Direction, type FrameModel, type FrameNode, type FrameSection, type Load, type LoadCase, type Member, type Six, type Support, type Vec3 } from '../../../engines/structure';
import { apply, applyDir, type Matrix } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import type { FrameRecord, Part } from './frame';
import { FRAME_MATERIALS } from './materials';
import { sectionOfProfile, type FrameElement } from './read-elements';
import { CASE_KINDS, type AnalysisCase, type AnalysisSettings, type CaseKind, type CaseLoad } from './settings';

/**
 * Lengths are in mm and forces in N once read. A member and its element are pushed together, so
 * both lists share one index, while several members may carry the same gid.
 */
export interface FileModel {
  nodes: FrameNode[];
  members: (Member & { gid: string })[];
  elements: FrameElement[]; // one for each member, by which it is shown
  sections: FrameSection[];
  supports: Support[];
  cases: AnalysisCase[]; // with the drawn elements' GlobalIds where the file ties them
  combos: AnalysisSettings['combos'];
  surfaceMembers: number;
  loadsRead: number;
  leftOut: number; // members, plates and loads that could not be read
}

/**
 * The one tolerance for merging nodes, refusing members with no length and finding the node a load
 * stands on.
 */
const SAME = 1; // mm
const far = (a: Vec3, b: Vec3) => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);

/**
 * The order is that of a Six: three movements, then three rotations. Schemas name the movements
 * differently, so the first name that holds a value counts.
 */
const STIFFNESS = [['TranslationalStiffnessX', 'LinearStiffnessX'], ['TranslationalStiffnessY', 'LinearStiffnessY'], ['TranslationalStiffnessZ', 'LinearStiffnessZ'], ['RotationalStiffnessX'], ['RotationalStiffnessY'], ['RotationalStiffnessZ']] as const;

/**
 * Gives null when the schema has no analysis model or the file holds none. Connections are read
 * before members, and members before loads, because each step looks up what the one before it
 * stored.
 */
export function readAnalyticalIfc(w: ModelWriter): FileModel | null {
  const { read } = w;
  if (!read.s.has('IFCSTRUCTURALANALYSISMODEL') || !read.f.ofType('IFCSTRUCTURALANALYSISMODEL', true).length) return null;
  const toMm = read.lengthUnit * 1000;
  const toN = forceUnit(w);
  let leftOut = 0;

  /// Held movements, and springs where a number stands.
  const condition = (id: number | undefined): { fix: Six; k: number[] } => {
    const values = STIFFNESS.map((names) => names.map((name) => read.a(id, name)).find((value) => value !== undefined && value !== null));
    const fix = values.map((value) => read.bool(value, false)) as unknown as Six;
    // Only a positive number on a movement that is not held makes a spring. With metres and kN,
    // 5000 kN/m becomes 5000 × 1000 / 1000 = 5000 N/mm, and 200 kNm/rad becomes 200 × 1000 × 1000
    // = 2e8 Nmm/rad.
    const k = values.map((value, c) => {
      const number = fix[c] ? 0 : (read.num(value) ?? 0);
      return number > 0 ? number * toN * (c < 3 ? 1 / toMm : toMm) : 0;
    });
    return { fix, k };
  };
  const placed = (product: number) => read.placement(read.r(product, 'ObjectPlacement'));
  const items = (product: number) => read.refs(read.a(read.r(product, 'Representation'), 'Representations')).flatMap((id) => read.refs(read.a(id, 'Items')));
  // The placement works in the file's own unit, so the point is scaled to mm only after it has
  // been applied. A point with two coordinates lies at z = 0.
  const vertex = (id: number | undefined, at: Matrix): Vec3 | null => {
    const point = read.r(id, 'VertexGeometry');
    if (point === undefined) return null;
    const [x, y, z = 0] = read.point(point);
    const p = apply(at, x, y, z);
    return [p[0] * toMm, p[1] * toMm, p[2] * toMm];
  };

  const nodes: FrameNode[] = [];
  // Points within 1 mm share the first node made there, which keeps its own coordinates. Members
  // join only through this, so every end has to pass through here.
  const nodeAt = (p: Vec3): string => {
    const known = nodes.find(({ x, y, z }) => far([x, y, z], p) <= SAME);
    if (known) return known.id;
    nodes.push({ id: `N${nodes.length + 1}`, x: p[0], y: p[1], z: p[2] });
    return `N${nodes.length}`;
  };
  // From a connection's id in the file to the node's id here. Two connections at one place lead to
  // the same node.
  const nodeOf = new Map<number, string>();
  const supports: Support[] = [];
  for (const id of read.f.ofType('IFCSTRUCTURALPOINTCONNECTION', true)) {
    const p = items(id).map((item) => vertex(item, placed(id))).find(Boolean);
    if (!p) {
      leftOut++;
      continue;
    }
    nodeOf.set(id, nodeAt(p));
    const applied = read.r(id, 'AppliedCondition');
    if (applied === undefined) continue;
    const { fix, k } = condition(applied);
    // A condition that neither holds nor springs anything gives no support, and k is left off when
    // there is no spring in it.
    if (fix.some(Boolean) || k.some(Boolean)) supports.push({ node: nodeOf.get(id)!, fix, ...(k.some(Boolean) ? { k } : {}) });
  }

  const sections = new Map<string, FrameSection>();
  const members: FileModel['members'] = [];
  const elements: FrameElement[] = [];
  const memberOf = new Map<number, { gid: string; a: Vec3 }>();
  for (const id of read.f.ofType('IFCSTRUCTURALCURVEMEMBER', true)) {
    // Only the two ends of the first edge are used, and the member runs straight between them.
    const edge = items(id).find((item) => read.is(item, 'IFCEDGE'));
    const at = placed(id);
    const [a, b] = [vertex(read.r(edge, 'EdgeStart'), at), vertex(read.r(edge, 'EdgeEnd'), at)];
    const found = sectionOfProfile(w, id);
    if (!a || !b || far(a, b) <= SAME || !found) {
      leftOut++;
      continue;
    }
    const { sec, size, material } = found;
    // Members whose section data serialise alike share one section, so ten equal beams add a
    // single entry.
    const key = JSON.stringify(sec);
    if (!sections.has(key)) sections.set(key, { id: `S${sections.size + 1}`, ...sec });
    const axis = read.dir(read.r(id, 'Axis'));
    const { ey, ez } = axesOf(a, b);
    const up: Vec3 = axis ? applyDir(at, axis) : ez;
    // The file's axis is split along the member's default cross axes, and the roll is the angle
    // between the two. An axis along ez gives [0, 1] and 0°, one along ey gives [1, 0] and -90°.
    // An axis parallel to the member leaves nothing to measure, so the roll stays 0.
    const across = [up[0] * ey[0] + up[1] * ey[1] + up[2] * ey[2], up[0] * ez[0] + up[1] * ez[1] + up[2] * ez[2]];
    const roll = Math.hypot(...across) > 1e-6 ? (Math.atan2(-across[0], across[1]) * 180) / Math.PI : 0;
    // Loads find their member by this key, so it has to exist: the drawn element's GlobalId first,
    // then the member's own, then its number in the file.
    const gid = drawnGuid(w, id) ?? w.guidOf(id) ?? `#${id}`;
    const ends = { i: nodeAt(a), j: nodeAt(b) };
    const rel = { i: RELEASES.rigid as Six, j: RELEASES.rigid as Six };
    // A condition says what is held and a release says what is free, so the flags are turned
    // round: held movements with free rotations become three false and three true, a pin. The end
    // is told by its node, and a connection at neither end is passed over. The array is replaced
    // rather than written into, as both ends start from the shared rigid one.
    for (const relation of w.relationsOf(id, 'IFCRELCONNECTSSTRUCTURALMEMBER', 'RelatingStructuralMember')) {
      const applied = read.r(relation, 'AppliedCondition');
      const node = nodeOf.get(read.r(relation, 'RelatedStructuralConnection') ?? -1);
      const end = node === ends.i ? 'i' : node === ends.j ? 'j' : null;
      if (applied !== undefined && end) rel[end] = condition(applied).fix.map((on) => !on) as unknown as Six;
    }
    const name = read.str(read.a(id, 'Name')) ?? '';
    const member = { id: `M${members.length + 1}`, gid, ...ends, section: sections.get(key)!.id, material, from: { ref: gid }, ...(Math.abs(roll) > 1e-6 ? { roll } : {}), ...([...rel.i, ...rel.j].some(Boolean) ? { rel } : {}) };
    members.push(member);
    memberOf.set(id, { gid, a });
    // A column rises more than 0.9 of its length. Rising 3000 mm with 1000 mm sideways gives 3000
    // / 3162 = 0.95, a column; a 45° brace gives 0.71 and counts as a beam.
    elements.push({ id, gid, cls: 'IFCSTRUCTURALCURVEMEMBER', type: Math.abs(b[2] - a[2]) > 0.9 * far(a, b) ? 'column' : 'beam', name, a, b, size, up, sec, material });
  }

  const loads = new Map<number, CaseLoad[]>(); // of each action
  let loadsRead = 0;
  for (const relation of read.f.ofType('IFCRELCONNECTSSTRUCTURALACTIVITY', true)) {
    const action = read.r(relation, 'RelatedStructuralActivity');
    const on = read.r(relation, 'RelatingElement');
    // Activities that are not actions, such as reactions, are results rather than loads, so they
    // are passed over without being counted as left out.
    if (action === undefined || on === undefined || !read.is(action, 'IFCSTRUCTURALACTION')) continue;
    // The connected element is either a node or a member. When it is neither, no load comes back
    // and the action counts as left out.
    const made = actionLoads(w, action, { toN, toMm, node: nodes.find(({ id }) => id === nodeOf.get(on)), member: memberOf.get(on), at: vertexOf(action) });
    loads.set(action, made);
    if (made.length) loadsRead++;
    else leftOut++;
  }
  function vertexOf(action: number): Vec3 | null {
    return items(action).map((item) => vertex(item, placed(action))).find(Boolean) ?? null;
  }

  const groups = read.f.ofType('IFCSTRUCTURALLOADGROUP', true);
  const isCombo = (id: number) => read.enm(read.a(id, 'PredefinedType')) === 'LOAD_COMBINATION';
  // Not every schema has the relation with a factor, so each class is looked up before it is asked
  // for.
  const inGroup = (group: number) => ['IFCRELASSIGNSTOGROUP', 'IFCRELASSIGNSTOGROUPBYFACTOR'].flatMap((cls) => (read.s.has(cls) ? w.relationsOf(group, cls, 'RelatingGroup') : []));
  const ids = new Map<number, string>();
  // A group with neither loads nor self-weight is dropped but still uses up its number, so F1 may
  // be followed by F3. The ids are noted here for the combinations, which must therefore be read
  // afterwards.
  const cases = groups.filter((id) => !isCombo(id)).flatMap((id, at): AnalysisCase[] => {
    const own = inGroup(id).flatMap((relation) => read.refs(read.a(relation, 'RelatedObjects')).flatMap((action) => loads.get(action) ?? []));
    const weights = read.a(id, 'SelfWeightCoefficients');
    // The file gives gravity as a vector, with z = -1 for full weight downwards, which becomes a
    // self-weight of 1. A z of 0 turns into -0 here, and the later "|| 0" makes it plain 0.
    const selfWeight = Array.isArray(weights) ? -(read.num(weights[2]) ?? 0) : 0;
    if (!own.length && !selfWeight) return [];
    ids.set(id, `F${at + 1}`);
    return [{ id: `F${at + 1}`, name: read.str(read.a(id, 'Name')) || `F${at + 1}`, kind: kindOf(read.enm(read.a(id, 'ActionSource')), read.enm(read.a(id, 'ActionType'))), selfWeight: selfWeight || 0, loads: own }];
  });
  const combos = groups.filter(isCombo).flatMap((id, at) => {
    // The factor on the relation multiplies the group's own coefficient, each counting as 1 when
    // absent: 1.5 and 0.7 give 1.05. Groups that did not become cases fall out, and a combination
    // left with none is not returned.
    const factors = inGroup(id).flatMap((relation) => read.refs(read.a(relation, 'RelatedObjects')).flatMap((group) => (ids.has(group) ? [{ case: ids.get(group)!, f: (read.n(relation, 'Factor') ?? 1) * (read.n(group, 'Coefficient') ?? 1) }] : [])));
    return factors.length ? [{ id: `FC${at + 1}`, name: read.str(read.a(id, 'Name')) || `FC${at + 1}`, factors }] : [];
  });
  const surfaceMembers = read.f.ofType('IFCSTRUCTURALSURFACEMEMBER', true).length;
  return { nodes, members, elements, sections: [...sections.values()], supports, cases, combos, surfaceMembers, loadsRead, leftOut: leftOut + surfaceMembers };
}

/// Newtons in the file's unit of force.
export function forceUnit({ read }: ModelWriter): number {
  // Without an assigned force unit the numbers are taken as newtons; kilonewtons give 1000.
  const unit = read.assignedUnits().find((id) => read.enm(read.a(id, 'UnitType')) === 'FORCEUNIT');
  return read.unitFactor(unit) ?? 1;
}

/**
 * The first match in the list wins, and VARIABLE is tried only after it. Otherwise a snow load
 * marked VARIABLE_Q would end up as live instead of snow.
 */
function kindOf(source: string | undefined, type: string | undefined): CaseKind {
  const words = `${source ?? ''} ${type ?? ''}`;
  const found = ([['dead', /DEAD|COMPLETION|PERMANENT_G/], ['live', /LIVE/], ['snow', /SNOW/], ['wind', /WIND/], ['seismic', /EARTHQUAKE/]] as const).find(([, test]) => test.test(words));
  return found && CASE_KINDS.includes(found[0]) ? found[0] : /VARIABLE/.test(words) ? 'live' : 'other';
}

/// The drawn element that a member of the analysis stands for, when the file says so.
function drawnGuid(w: ModelWriter, member: number): string | null {
  const { read } = w;
  // The tie may be written in either direction or through the structural relation, and its other
  // side may be one reference or a list, so both readings are tried. The first drawn element found
  // is taken, in the order of these routes.
  const found = [['IFCRELASSIGNSTOPRODUCT', 'RelatingProduct', 'RelatedObjects'], ['IFCRELASSIGNSTOPRODUCT', 'RelatedObjects', 'RelatingProduct'], ['IFCRELCONNECTSSTRUCTURALELEMENT', 'RelatedStructuralMember', 'RelatingElement']].flatMap(([cls, own, other]) =>
    read.s.has(cls) ? w.relationsOf(member, cls, own).flatMap((relation) => [read.r(relation, other) ?? -1, ...read.refs(read.a(relation, other))]) : []).find((id) => read.is(id, 'IFCELEMENT'));
  return found === undefined ? null : w.guidOf(found);
}

interface On {
  toN: number;
  toMm: number;
  node?: FrameNode;
  member?: { gid: string; a: Vec3 }; // with its start
  at: Vec3 | null; // where the action is drawn
}

/**
 * An empty answer means that nothing usable was found, whether the load is zero, of another kind
 * or on nothing known. Each non-zero component becomes a load of its own, except on a node, where
 * all six stay together.
 */
function actionLoads(w: ModelWriter, action: number, { toN, toMm, node, member, at }: On): CaseLoad[] {
  const { read } = w;
  const load = read.r(action, 'AppliedLoad');
  const local = read.enm(read.a(action, 'GlobalOrLocal')) === 'LOCAL_COORDS';
  // Small letters are the member's own axes, capitals the global ones.
  const dirs: readonly Direction[] = local ? ['x', 'y', 'z'] : ['X', 'Y', 'Z'];
  const numbers = (id: number | undefined, names: readonly string[]) => names.map((name) => read.n(id, name, 0));
  if (node) {
    // Moments carry a length too: 5 kNm in a file in metres becomes 5 × 1000 × 1000 = 5e6 Nmm.
    const F = [...numbers(load, ['ForceX', 'ForceY', 'ForceZ']).map((value) => value * toN), ...numbers(load, ['MomentX', 'MomentY', 'MomentZ']).map((value) => value * toN * toMm)];
    const at: Vec3 = [node.x, node.y, node.z];
    // An imposed displacement is returned before the forces are looked at, and is scaled as a
    // length: 0.01 m settles by 10 mm.
    const settled = read.s.has('IFCSTRUCTURALLOADSINGLEDISPLACEMENT') && read.is(load, 'IFCSTRUCTURALLOADSINGLEDISPLACEMENT') ? numbers(load, ['DisplacementX', 'DisplacementY', 'DisplacementZ']) : [];
    if (settled.length) return settled.flatMap((by, k): CaseLoad[] => (by ? [{ type: 'settle', at, dir: (['X', 'Y', 'Z'] as const)[k], by: by * toMm }] : []));
    return F.some(Boolean) ? [{ type: 'node', at, F }] : [];
  }
  if (!member) return [];
  if (read.is(load, 'IFCSTRUCTURALLOADSINGLEFORCE')) {
    // The distance is measured from the member's start to where the action is drawn, and is 0 when
    // it has no point.
    return numbers(load, ['ForceX', 'ForceY', 'ForceZ']).flatMap((value, k): CaseLoad[] => (value ? [{ type: 'point', member: member.gid, dir: dirs[k], P: value * toN, a: at ? far(at, member.a) : 0 }] : []));
  }
  const perLength = toN / toMm;
  const line = (id: number | undefined) => numbers(id, ['LinearForceX', 'LinearForceY', 'LinearForceZ']).map((value) => value * perLength);
  if (read.is(load, 'IFCSTRUCTURALLOADLINEARFORCE')) return line(load).flatMap((value, k): CaseLoad[] => (value ? [{ type: 'udl', member: member.gid, dir: dirs[k], w: value }] : []));
  if (load === undefined || !read.s.has('IFCSTRUCTURALLOADCONFIGURATION') || !read.is(load, 'IFCSTRUCTURALLOADCONFIGURATION')) return [];
  const values = read.refs(read.a(load, 'Values'));
  const places = read.a(load, 'Locations');
  const stations = Array.isArray(places) ? places.map((each) => (Array.isArray(each) ? (read.num(each[0]) ?? 0) : 0) * toMm) : [];
  // Each neighbouring pair of values makes one stretch, so three values give two. Values 10, 10, 0
  // at 0, 2 and 5 m give 10 to 10 over 0–2000 mm, then 10 to 0 over 2000–5000 mm. Without
  // locations a stretch has no a and b.
  return values.slice(1).flatMap((id, k) => {
    const [from, to] = [line(values[k]), line(id)];
    return dirs.flatMap((dir, axis): CaseLoad[] => (from[axis] || to[axis] ? [{ type: 'udl', member: member.gid, dir, w: from[axis], w2: to[axis], ...(stations.length > k + 1 ? { a: stations[k], b: stations[k + 1] } : {}) }] : []));
  });
}

// ---- as the analysis takes it

/// The file's own cases and combinations in place of those that would be proposed.
export const settingsFromFile = ({ cases, combos }: Pick<FileModel, 'cases' | 'combos'>, base: AnalysisSettings): AnalysisSettings => ({ ...base, cases, combos });

/**
 * Loads name an element by gid and a distance along it, or a point in space. Here they are moved
 * onto the members and nodes of the analysis, and those that find no place are counted for the
 * notes.
 */
export function frameFromFile(file: FileModel, settings: AnalysisSettings, name: string): FrameRecord {
  const at = new Map(file.nodes.map(({ id, x, y, z }) => [id, [x, y, z] as Vec3]));
  const parts = new Map<string, Part[]>();
  file.members.forEach(({ gid, i, j }, k) => {
    const own = parts.get(gid) ?? [];
    // Members of 3000 and 2000 mm with one gid cover 0–3000 and 3000–5000, in the order in which
    // they stand in the list.
    const s0 = own.at(-1)?.s1 ?? 0; // several members of one element follow each other
    parts.set(gid, [...own, { k, s0, s1: s0 + far(at.get(i)!, at.get(j)!) }]);
  });
  const lengthOf = (gid: string) => parts.get(gid)?.at(-1)?.s1 ?? 0;
  let dropped = 0;
  const drop = (): Load[] => {
    dropped++;
    return [];
  };
  const place = (load: CaseLoad): Load[] => {
    if (load.type === 'floor') return drop();
    if (load.type === 'node') {
      // The load holds a position and no node id, so the node is found again by its coordinates.
      const node = file.nodes.find(({ id }) => far(at.get(id)!, load.at) <= SAME);
      return node ? [{ type: 'node', node: node.id, F: load.F }] : drop();
    }
    if (load.type === 'settle') {
      const node = file.nodes.find(({ id }) => far(at.get(id)!, load.at) <= SAME);
      return node ? [{ type: 'settle', node: node.id, dir: load.dir, by: load.by }] : drop();
    }
    // Elements that are not in this frame are left out of the list, and the load is dropped only
    // when none of them is known.
    if (load.type === 'total') return load.members.some(lengthOf) ? [{ ...load, members: load.members.flatMap((gid) => (parts.get(gid) ?? []).map(({ k }) => file.members[k].id)) }] : drop();
    const own = parts.get(load.member);
    if (!own) return drop();
    if (load.type === 'point') {
      // On parts of 3000 and 2000 mm, a load at 3500 falls on the second at 500. One at 3000.5
      // still belongs to the first and is pulled back to its end, as is one beyond the last part.
      const part = own.find(({ s1 }) => load.a <= s1 + SAME) ?? own[own.length - 1];
      return [{ ...load, member: file.members[part.k].id, a: Math.min(part.s1 - part.s0, load.a - part.s0) }];
    }
    // Without a and b the load covers the whole element, and without w2 it is even.
    const { a = 0, b = lengthOf(load.member), w, w2 = w } = load;
    const along = (s: number) => (b > a ? w + ((w2 - w) * (s - a)) / (b - a) : w);
    return own.flatMap(({ k, s0, s1 }): Load[] => {
      const [from, to] = [Math.max(a, s0), Math.min(b, s1)];
      // Each part takes its share, measured from its own start. A load from 10 to 0 over 5000 mm
      // gives the first 3000 mm part 10 to 4 and the next one 4 to 0 over its 2000 mm.
      return to - from > 1e-6 ? [{ type: 'udl', member: file.members[k].id, dir: load.dir, w: along(from), w2: along(to), a: from - s0, b: to - s0 }] : [];
    });
  };
  // Placing the loads is what counts the dropped ones, so it has to come before the notes are put
  // together.
  const cases = settings.cases.map(({ id, name: called, kind, selfWeight, loads }): LoadCase => ({ id, name: called, kind, selfWeight, loads: loads.flatMap(place) }));
  const used = new Set(file.members.map(({ material }) => material));
  const model: FrameModel = {
    name, nodes: file.nodes, members: file.members, sections: file.sections, materials: Object.values(FRAME_MATERIALS).filter(({ id }) => used.has(id)), supports: file.supports, cases, combos: settings.combos,
  };
  return {
    model, parts, slabs: [], skipped: [], snapped: 0, moves: [], leftOut: [], locks: [], elements: file.elements, fromFile: true,
    notes: [{ key: 'frame.note.from-file', n: file.members.length }, ...(file.leftOut ? [{ key: 'frame.note.file-left', n: file.leftOut }] : []), ...(dropped ? [{ key: 'frame.note.dropped', n: dropped }] : [])],
    totals: totalsOf(settings.cases as readonly LoadCase[], lengthOf, (gid) => file.elements.find((each) => each.gid === gid)?.name || gid),
  };
}
