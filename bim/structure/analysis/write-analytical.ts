/// Writes the analysed frame into the IFC file as a structural analysis model, so that structural programs can take it
/// over with its supports and loads. Written again, it replaces what stood there; models of other programs stay.

import { refuse } from '../../../base/refusal';
import { axesOf, type FrameModel, type Load, type Vec3 } from '../../../engines/structure';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { writeSection } from '../sections';
import { findSection } from '../steel/sections';
import { forceUnit } from './analytical-ifc';
import type { FrameRecord } from './frame';
import type { CaseKind } from './settings';

/**
 * Replaces the application's own analysis model in an IFC file with one built from the current
 * frame. writeAnalyticalIfc drops what ourIds finds and then calls write, which makes nodes,
 * members, load cases, combinations and at last the model that holds them. The order counts, since
 * each step refers to entities of earlier ones: members to vertices, loads to members and
 * connections, combinations to cases. The maps vertices, lines and cases carry the links from
 * frame ids to entity numbers, and quantities change from N and mm to the file's units on the way.
 */
const OWN = 'Orvane_Analysis'; // the kind that marks our models

/// The application's own analysis models with everything that is grouped to them.
export function ourIds(w: ModelWriter): number[] {
  const { read } = w;
  const found = new Set<number>();
  // Both classes are needed: loads are tied to their case by the plain relation, cases to their
  // combination by the one with a factor.
  const grouped = (group: number) => ['IFCRELASSIGNSTOGROUP', 'IFCRELASSIGNSTOGROUPBYFACTOR'].flatMap((cls) => (read.s.has(cls) ? w.relationsOf(group, cls, 'RelatingGroup') : [])).flatMap((relation) => read.refs(read.a(relation, 'RelatedObjects')));
  for (const model of w.index.ofType('IFCSTRUCTURALANALYSISMODEL')) {
    if (read.str(read.a(model, 'ObjectType')) !== OWN) continue;
    found.add(model);
    for (const id of grouped(model)) found.add(id);
    // Load groups hang on LoadedBy and not on the model's grouping relation, so they are followed
    // separately. A case is met here and again through its combinations; the set keeps it once.
    for (const group of read.refs(read.a(model, 'LoadedBy'))) {
      found.add(group);
      for (const id of grouped(group)) found.add(id);
    }
  }
  return [...found];
}

/**
 * Roof loads are written like live loads. A kind that is not listed falls back to other when the
 * cases are made.
 */
const SOURCE: Record<CaseKind, readonly [type: string, source: string]> = {
  dead: ['PERMANENT_G', 'DEAD_LOAD_G'], live: ['VARIABLE_Q', 'LIVE_LOAD_Q'], roof: ['VARIABLE_Q', 'LIVE_LOAD_Q'], snow: ['VARIABLE_Q', 'SNOW_S'], wind: ['VARIABLE_Q', 'WIND_W'], seismic: ['EXTRAORDINARY_A', 'EARTHQUAKE_E'], other: ['NOTDEFINED', 'NOTDEFINED'],
};

export const writeAnalyticalIfc = ({ model, elements }: Pick<FrameRecord, 'model' | 'elements'>) =>
  op((w) => {
    if (!w.v4) return refuse('frame.err.schema');
    // The old model has to be collected before the new one is written: both carry the same mark,
    // and a later search would find the new one too.
    const old = ourIds(w);
    if (old.length) w.dropProduct(old);
    const id = write(w, model, new Map(elements.map((each) => [each.gid, each.name])));
    return { id, ids: [id] };
  });

function write(w: ModelWriter, model: FrameModel, names: ReadonlyMap<string, string>): number {
  const context = w.contexts().model;
  // Draws a new GlobalId with every call, so each entity needs a call of its own. Relations and
  // actions overwrite the empty name with null.
  const common = (name: string) => ({ GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name) });
  const shape = (kind: string, item: number) => w.H(w.make('IFCPRODUCTDEFINITIONSHAPE', null, null, [w.H(w.make('IFCTOPOLOGYREPRESENTATION', w.H(context), w.L('Reference'), w.L(kind), [w.H(item)]))]));
  const point = ([x, y, z]: Vec3) => w.point3(w.u(x), w.u(y), w.u(z));
  const toN = forceUnit(w);
  const force = (N: number) => w.round(N / toN);
  // In a file of metres and kilonewtons, 1 000 000 Nmm is divided by 1000 twice and becomes 1 kNm.
  const moment = (Nmm: number) => w.round(Nmm / toN / w.unitMm);
  // Here the length unit multiplies: 10 N/mm is 10 000 N on a metre, thus 10 kN/m.
  const perLength = (value: number) => w.round((value * w.unitMm) / toN);

  const vertices = new Map<string, { vertex: number; connection: number; at: Vec3 }>();
  const held = new Map(model.supports.map((each) => [each.node, each]));
  // The first three components are displacements, the last three rotations. One that is free but
  // has a stiffness above zero becomes a spring; the others are written as plain true or false.
  const condition = (fix: readonly boolean[], k: readonly number[] = []) =>
    w.make('IFCBOUNDARYNODECONDITION', null, ...fix.map((on, c) => (!on && k[c] > 0 ? w.T(c < 3 ? 'IFCLINEARSTIFFNESSMEASURE' : 'IFCROTATIONALSTIFFNESSMEASURE', w.round((k[c] * (c < 3 ? w.unitMm : 1 / w.unitMm)) / toN)) : w.T('IFCBOOLEAN', on))));
  // Every node gets a connection, supported or not, because member ends attach to it. Its vertex
  // is shared by the edges that meet there.
  for (const { id, x, y, z } of model.nodes) {
    const vertex = w.make('IFCVERTEXPOINT', w.H(point([x, y, z])));
    const support = held.get(id);
    const connection = w.makeNamed('IFCSTRUCTURALPOINTCONNECTION', { ...common(id), Representation: shape('Vertex', vertex), AppliedCondition: support ? w.H(condition(support.fix, support.k)) : null });
    vertices.set(id, { vertex, connection, at: [x, y, z] });
  }

  const usages = new Map<string, number>();
  // Makes one profile usage for each pair of section and material and hands the same one out
  // again, so that equal members share it.
  const usageOf = (section: string, material: string): number => {
    const key = `${section} ${material}`;
    const known = usages.get(key);
    if (known !== undefined) return known;
    const { name, A, Iy, Iz, J } = model.sections.find((each) => each.id === section)!;
    const steel = findSection(name);
    let profile: number;
    if (steel) profile = writeSection(w, { shape: 'steel', width: 0, depth: 0, section: name, profileId: '' });
    else {
      // a rectangle that bends as it does about both axes, with its own figures beside it
      const [depth, width] = [Math.sqrt((12 * Iy) / A), Math.sqrt((12 * Iz) / A)];
      // A true rectangle comes back unchanged: 300 by 500 mm has A = 150 000 and Iy = 3.125e9, and
      // the root of 12 Iy / A is 500. With other shapes width times depth misses A, hence the
      // figures that follow.
      profile = writeSection(w, { shape: 'rect', width, depth, section: '', profileId: '' });
      const value = (label: string, type: string, size: number) => w.H(w.make('IFCPROPERTYSINGLEVALUE', w.L(label), null, w.T(type, w.round(size, 9)), null));
      // Areas go by the square of the unit and moments of inertia by its fourth power: 3.125e9 mm⁴
      // is 0.003125 m⁴.
      const u = w.unitMm;
      w.make('IFCPROFILEPROPERTIES', w.L('Pset_ProfileMechanical'), null, [value('CrossSectionArea', 'IFCAREAMEASURE', A / u ** 2), value('MomentOfInertiaY', 'IFCMOMENTOFINERTIAMEASURE', Iy / u ** 4), value('MomentOfInertiaZ', 'IFCMOMENTOFINERTIAMEASURE', Iz / u ** 4), value('TorsionalConstantX', 'IFCMOMENTOFINERTIAMEASURE', J / u ** 4)], w.H(profile));
    }
    const set = w.make('IFCMATERIALPROFILESET', w.L(name), null, [w.H(w.make('IFCMATERIALPROFILE', w.L(name), null, w.H(w.material(material)), w.H(profile), null, null))], null);
    const usage = w.make('IFCMATERIALPROFILESETUSAGE', w.H(set), null, null);
    usages.set(key, usage);
    return usage;
  };

  const lines = new Map<string, number>();
  // Gathers the members of each usage, so that one material relation can serve them all after the
  // loop.
  const users = new Map<number, number[]>();
  for (const member of model.members) {
    const [i, j] = [vertices.get(member.i)!, vertices.get(member.j)!];
    // The local z axis includes the member's roll. Loads in local coordinates depend on it.
    const { ez } = axesOf(i.at, j.at, member.roll ?? 0);
    const ref = member.from?.ref ?? '';
    const id = w.makeNamed('IFCSTRUCTURALCURVEMEMBER', {
      ...common(names.get(ref) || member.id), Representation: shape('Edge', w.make('IFCEDGE', w.H(i.vertex), w.H(j.vertex))), PredefinedType: w.E('RIGID_JOINED_MEMBER'), Axis: w.H(w.dir(...ez)),
    });
    lines.set(member.id, id);
    const usage = usageOf(member.section, member.material);
    users.set(usage, [...(users.get(usage) ?? []), id]);
    for (const [end, { connection }] of [['i', i], ['j', j]] as const) {
      // The frame notes what is released, the condition what is held, so the flags are inverted:
      // releases in the last two rotations leave the first four components fixed. An end without
      // releases gets no condition.
      const free = member.rel?.[end];
      w.makeNamed('IFCRELCONNECTSSTRUCTURALMEMBER', { ...common(''), Name: null, RelatingStructuralMember: w.H(id), RelatedStructuralConnection: w.H(connection), AppliedCondition: free?.some(Boolean) ? w.H(condition(free.map((on) => !on))) : null });
    }
    const drawn = w.productByGuid(ref);
    if (drawn !== null) w.makeNamed('IFCRELASSIGNSTOPRODUCT', { ...common(''), Name: null, RelatedObjects: [w.H(id)], RelatingProduct: w.H(drawn) });
  }
  for (const [usage, members] of users) w.makeNamed('IFCRELASSOCIATESMATERIAL', { ...common(''), Name: null, RelatedObjects: members.map((id) => w.H(id)), RelatingMaterial: w.H(usage) });

  // Writes nothing for an empty list. Only an undefined factor selects the plain relation; a
  // factor of 0 is still written as one.
  const group = (members: readonly number[], relating: number, factor?: number) =>
    members.length && w.makeNamed(factor === undefined ? 'IFCRELASSIGNSTOGROUP' : 'IFCRELASSIGNSTOGROUPBYFACTOR', { ...common(''), Name: null, RelatedObjects: members.map((id) => w.H(id)), RelatingGroup: w.H(relating), ...(factor === undefined ? {} : { Factor: factor }) });

  // Gives the ids as a list so that flatMap can drop what yields none: area and total loads, and
  // loads whose node or member is not in the maps.
  const action = (load: Load): number[] => {
    if (load.type === 'area' || load.type === 'total') return [];
    // Small letters mean the member's own axes, capitals the global ones: 'z' is local, 'Z' is
    // not.
    const local = load.type !== 'node' && /[xyz]/.test(load.dir);
    const on = load.type === 'node' || load.type === 'settle' ? vertices.get(load.node)?.connection : lines.get(load.member);
    if (on === undefined) return [];
    // Puts the value in the place of its axis and leaves the others unset: -5 along Z gives null,
    // null, -5.
    const along = (value: number) => ['X', 'Y', 'Z'].map((axis) => (load.type !== 'node' && load.dir.toUpperCase() === axis ? value : null));
    let applied: number;
    let representation = null;
    if (load.type === 'node') applied = w.make('IFCSTRUCTURALLOADSINGLEFORCE', null, ...[0, 1, 2].map((k) => force(load.F[k] ?? 0)), ...[3, 4, 5].map((k) => moment(load.F[k] ?? 0)));
    else if (load.type === 'settle') applied = w.make('IFCSTRUCTURALLOADSINGLEDISPLACEMENT', null, ...along(w.round(w.u(load.by))), null, null, null);
    else if (load.type === 'point') {
      applied = w.make('IFCSTRUCTURALLOADSINGLEFORCE', null, ...along(force(load.P)), null, null, null);
      const member = model.members.find(({ id }) => id === load.member)!;
      const [a, b] = [vertices.get(member.i)!.at, vertices.get(member.j)!.at];
      // The load's distance from the start becomes a share of the member: 1500 on a length of 6000
      // is 0.25, and the vertex is set a quarter of the way from i to j.
      const part = load.a / Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
      const at = a.map((value, k) => value + part * (b[k] - value)) as unknown as Vec3;
      representation = shape('Vertex', w.make('IFCVERTEXPOINT', w.H(point(at))));
    } else {
      const { w: first, w2 = first, a, b } = load;
      // Hides the outer force within this branch: it takes a load per length and returns the
      // entity, not a number.
      const force = (value: number) => w.make('IFCSTRUCTURALLOADLINEARFORCE', null, ...along(perLength(value)), null, null, null);
      // Only an even load without given ends counts as constant. Anything else gets two values
      // with their positions, where a missing a means the start and a missing b the member's end.
      const whole = a === undefined && b === undefined && first === w2;
      const long = lengthOf(load.member);
      applied = whole ? force(first) : w.make('IFCSTRUCTURALLOADCONFIGURATION', null, [w.H(force(first)), w.H(force(w2))], [[w.round(w.u(a ?? 0))], [w.round(w.u(b ?? long))]]);
      const id = w.makeNamed('IFCSTRUCTURALCURVEACTION', { ...common(''), Name: null, AppliedLoad: w.H(applied), GlobalOrLocal: w.E(local ? 'LOCAL_COORDS' : 'GLOBAL_COORDS'), PredefinedType: w.E(whole ? 'CONST' : 'LINEAR') });
      return joined(id, on);
    }
    return joined(w.makeNamed('IFCSTRUCTURALPOINTACTION', { ...common(''), Name: null, Representation: representation, AppliedLoad: w.H(applied), GlobalOrLocal: w.E(local ? 'LOCAL_COORDS' : 'GLOBAL_COORDS') }), on);
  };
  const joined = (id: number, on: number): number[] => {
    w.makeNamed('IFCRELCONNECTSSTRUCTURALACTIVITY', { ...common(''), Name: null, RelatingElement: w.H(on), RelatedStructuralActivity: w.H(id) });
    return [id];
  };
  // The member is sure to be found, as action has already looked it up in lines, which is filled
  // from the same list.
  const lengthOf = (id: string): number => {
    const member = model.members.find((each) => each.id === id)!;
    const [a, b] = [vertices.get(member.i)!.at, vertices.get(member.j)!.at];
    return Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
  };

  // Self weight acts downwards, so a factor of 1 is written as 0, 0, -1; a case without it gets
  // null.
  const cases = new Map(model.cases.map((each) => {
    const [type, source] = SOURCE[each.kind as CaseKind] ?? SOURCE.other;
    const id = w.makeNamed('IFCSTRUCTURALLOADCASE', {
      ...common(each.name), PredefinedType: w.E('LOAD_CASE'), ActionType: w.E(type), ActionSource: w.E(source), Coefficient: 1, SelfWeightCoefficients: each.selfWeight ? [0, 0, -each.selfWeight] : null,
    });
    group(each.loads.flatMap(action), id);
    return [each.id, id];
  }));
  const combos = model.combos.map(({ name, factors }) => {
    const id = w.makeNamed('IFCSTRUCTURALLOADGROUP', { ...common(name), PredefinedType: w.E('LOAD_COMBINATION'), ActionType: w.E('NOTDEFINED'), ActionSource: w.E('NOTDEFINED') });
    // The factor belongs to the relation, so each case needs its own: 1.2 dead and 1.6 live make
    // two. Factors for unknown cases are passed over.
    for (const { case: of, f } of factors) if (cases.has(of)) group([cases.get(of)!], id, f);
    return id;
  });
  const analysis = w.makeNamed('IFCSTRUCTURALANALYSISMODEL', { ...common(model.name), ObjectType: w.L(OWN), PredefinedType: w.E('LOADING_3D'), LoadedBy: [...cases.values(), ...combos].map((id) => w.H(id)) });
  // Connections and members are grouped to the model last, when all exist; ourIds finds them again
  // by this relation.
  group([...[...vertices.values()].map(({ connection }) => connection), ...lines.values()], analysis);
  return analysis;
}
