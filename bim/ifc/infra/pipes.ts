/// The pipes of a file as straight runs: where each begins and ends in the world and how wide it is, in
/// millimetres, read from its extruded body.

import { GeoCtx } from '../geometry/context';
import { apply, mul, scale, type Vec3 } from '../geometry/math';
import type { IfcFile } from '../model';
import texts from './pipes.texts';

export interface PipeBody {
  a: Vec3; // mm, where the extrusion starts
  b: Vec3;
  bore: number; // mm, the outer diameter; 0 when the profile is not round
}

export interface Pipe {
  id: number;
  body: PipeBody;
}

export interface PipeProblem {
  code: keyof typeof texts;
  severity: 'warning' | 'info';
  vars: { id: number; name: string };
  text: string;
}

/// The pipe segments of a file. In IFC2X3 these are the flow segments of a pipe type.
export function readPipes(file: IfcFile): { pipes: Pipe[]; problems: PipeProblem[] } {
  const g = new GeoCtx(file);
  const pipes: Pipe[] = [];
  const problems: PipeProblem[] = [];
  for (const id of pipeSegments(g)) {
    const body = bodyOf(g, id);
    if (body) pipes.push({ id, body });
    if (body?.bore) continue;
    const name = g.str(g.a(id, 'Name')) || `#${id}`;
    const code = body ? 'pipes.bore' : 'pipes.body';
    const text = texts[code].replace('{name}', () => name);
    problems.push({ code, severity: body ? 'info' : 'warning', vars: { id, name }, text });
  }
  return { pipes, problems };
}

function pipeSegments(g: GeoCtx): number[] {
  if (g.s.has('IFCPIPESEGMENT')) return g.f.ofType('IFCPIPESEGMENT', true);
  const types = g.f.inverse('IFCRELDEFINESBYTYPE', 'RelatedObjects');
  return g.f
    .ofType('IFCFLOWSEGMENT', true)
    .filter((id) => types.get(id)?.some((rel) => g.t(g.r(rel, 'RelatingType')) === 'IFCPIPESEGMENTTYPE'));
}

/// The run of one element: its first plain extrusion, in whatever representation it stands.
function bodyOf(g: GeoCtx, id: number): PipeBody | undefined {
  const items = g.refs(g.a(g.r(id, 'Representation'), 'Representations')).flatMap((rep) => g.refs(g.a(rep, 'Items')));
  const item = items.find((it) => g.t(it) === 'IFCEXTRUDEDAREASOLID');
  if (item === undefined) return undefined;
  const m = mul(g.placement(g.r(id, 'ObjectPlacement')), g.axis2(g.r(item, 'Position')));
  const [x, y, z] = scale(g.dir(g.r(item, 'ExtrudedDirection'), [0, 0, 1]), g.n(item, 'Depth', 0));
  const profile = g.r(item, 'SweptArea');
  const round = g.t(profile) === 'IFCCIRCLEPROFILEDEF' || g.t(profile) === 'IFCCIRCLEHOLLOWPROFILEDEF';
  const mm = g.lengthUnit * 1000;
  return {
    a: scale(apply(m, 0, 0, 0), mm),
    b: scale(apply(m, x, y, z), mm),
    bore: round ? 2 * g.n(profile, 'Radius', 0) * mm : 0,
  };
}
