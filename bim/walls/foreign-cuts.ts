/// What other programs took off a wall's body for a beam or the edge of a slab. When such a wall is first written here,
/// its body is made from its outline, so these cuts become recesses: openings that stay where they are.

import { cross, dot, nearestOn, segmentDistance, sub, unit, type Point } from '../../base/plane';
import { t } from '../../shell/texts/i18n';
import { predefinedType } from '../write/elements';
import { itemMesh } from '../ifc/geometry/items';
import { curvePoints } from '../ifc/geometry/curves/curves';
import { apply, applyDir, dot as dot3, norm, scale, sub as sub3, type Vec3 } from '../ifc/geometry/math';
import { scaleT, type ModelWriter } from '../write/writer';
import type { ForeignPlan } from './foreign-walls';
import type { Wall } from './wall';

const SLACK = 1; // mm
const BEYOND = 10; // mm that a cut goes on outside the wall

interface Cut {
  corners: Vec3[]; // in the wall's old placement, mm
  solid: () => number; // its line, made when it is wanted
}

/// `placement` is the wall's new one. Cuts for other walls are left out, since the outline knows of those, and so are
/// cuts through the whole thickness at the top or the foot, which belong to the wall's profile.
export function keepCuts(w: ModelWriter, wall: Wall, { a, b, t: thick, height, base, bulge }: ForeignPlan, placement: number, walls: () => readonly Wall[]): void {
  const u = unit(sub(b, a));
  if (bulge || !u) return;
  const L = dot(sub(b, a), u);
  const box: Vec3[] = [a, b].flatMap((end) => [-thick / 2, thick / 2].flatMap((off) => [base, base + height].map((z): Vec3 => [end[0] - u[1] * off, end[1] + u[0] * off, z])));
  for (const { corners, solid } of cutsOf(w, wall.id, box)) {
    const within = (values: number[], low: number, high: number): Point => [Math.max(low, Math.min(...values)), Math.min(high, Math.max(...values))];
    const plan = corners.map(([x, y]) => sub([x, y], a));
    const [s0, s1] = within(plan.map((p) => dot(p, u)), 0, L);
    const [y0, y1] = within(plan.map((p) => cross(u, p)), -thick / 2, thick / 2);
    const [z0, z1] = within(corners.map(([, , z]) => z - base), 0, height);
    if (s1 - s0 < SLACK || y1 - y0 < SLACK || z1 - z0 < SLACK) continue;
    if (y1 - y0 > thick - SLACK && (z0 < SLACK || z1 > height - SLACK)) continue;
    const [s, y] = [(s0 + s1) / 2, (y0 + y1) / 2];
    const along = unit(sub(wall.b, wall.a)) ?? u;
    const middle: Point = [wall.a[0] + along[0] * s - along[1] * y, wall.a[1] + along[1] * s + along[0] * y];
    if (walls().some((other) => other.guid !== wall.guid && !other.bulge && covers(other, middle))) continue;
    recess(w, wall, placement, solid());
  }
}

const covers = ({ a, b, t: thick }: Wall, p: Point): boolean => segmentDistance(p, a, b) <= thick / 2 + SLACK && nearestOn(p, a, b) > 0 && nearestOn(p, a, b) < 1;

function recess(w: ModelWriter, wall: Wall, placement: number, solid: number): void {
  const m = w.relMatrix(placement, wall.lp);
  const id = w.makeNamed('IFCOPENINGELEMENT', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(t('wshape.recess')),
    ObjectPlacement: w.H(w.placeAt(placement, m[12], m[13], m[14], (Math.atan2(m[1], m[0]) * 180) / Math.PI)),
    PredefinedType: predefinedType(w, 'IFCOPENINGELEMENT', 'RECESS'),
  });
  w.setShape(id, [w.rep('body', 'Body', w.file.type(solid) === 'IFCEXTRUDEDAREASOLID' ? 'SweptSolid' : 'SolidModel', [solid])]);
  w.makeNamed('IFCRELVOIDSELEMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingBuildingElement: w.H(wall.id), RelatedOpeningElement: w.H(id) });
}

function cutsOf(w: ModelWriter, wall: number, box: readonly Vec3[]): Cut[] {
  const { read, file } = w;
  const found: Cut[] = [];
  for (const first of w.bodyItemsOf(wall)) {
    for (let item: number | undefined = first; /^IFCBOOLEAN/.test(file.type(item ?? 0) ?? ''); item = read.r(item, 'FirstOperand')) {
      const other = read.r(item, 'SecondOperand');
      if (other === undefined || read.enm(read.a(item, 'Operator')) !== 'DIFFERENCE') continue;
      const cut = /HALFSPACE/.test(file.type(other) ?? '') ? bounded(w, other, box) : solidCut(w, other);
      if (cut) found.push(cut);
    }
  }
  return found;
}

function solidCut(w: ModelWriter, solid: number): Cut | null {
  const mesh = itemMesh(w.read, solid);
  if (!mesh || !mesh.pos.length) return null;
  const corners = Array.from({ length: mesh.pos.length / 3 }, (_, i) => scale([mesh.pos[3 * i], mesh.pos[3 * i + 1], mesh.pos[3 * i + 2]], w.unitMm));
  return { corners, solid: () => solid };
}

/// A half space within an outline, as far as it reaches through the wall. One that is cut askew belongs to a roof.
function bounded(w: ModelWriter, half: number, box: readonly Vec3[]): Cut | null {
  const { read } = w;
  const surface = read.r(half, 'BaseSurface');
  const boundary = read.r(half, 'PolygonalBoundary');
  if (surface === undefined || boundary === undefined) return null;
  const place = scaleT(read.axis2(read.r(half, 'Position')), w.unitMm);
  const plane = scaleT(read.axis2(read.r(surface, 'Position')), w.unitMm);
  const normal = norm(applyDir(plane, [0, 0, 1]));
  const into = scale(normal, read.enm(read.a(half, 'AgreementFlag')) === 'F' ? 1 : -1);
  const [x, up] = [norm(applyDir(place, [1, 0, 0])), norm(applyDir(place, [0, 0, 1]))];
  const turn = dot3(up, into);
  if (Math.abs(turn) < 0.9999) return null;
  const on: Vec3 = [plane[12], plane[13], plane[14]];
  const depth = Math.max(...box.map((corner) => dot3(sub3(corner, on), into))) + BEYOND;
  if (depth <= BEYOND + SLACK) return null;
  const origin: Vec3 = [place[12], place[13], place[14]];
  const foot = dot3(sub3(on, origin), into);
  const start: Vec3 = [origin[0] + into[0] * foot, origin[1] + into[1] * foot, origin[2] + into[2] * foot];
  // seen against its direction, the outline is mirrored
  const outline = curvePoints(read, boundary).map(([px, py]): Point => [px * w.unitMm, py * w.unitMm * Math.sign(turn)]);
  const y = norm([into[1] * x[2] - into[2] * x[1], into[2] * x[0] - into[0] * x[2], into[0] * x[1] - into[1] * x[0]]);
  const corners = outline.flatMap(([px, py]) => [0, depth].map((z): Vec3 => apply([...x, 0, ...y, 0, ...into, 0, ...start, 1], px, py, z)));
  const closed = outline.length > 3 && outline[0][0] === outline.at(-1)![0] && outline[0][1] === outline.at(-1)![1];
  return { corners, solid: () => w.extrudeAt(w.profile(closed ? outline.slice(0, -1) : outline), w.axisFrame(start, into, x), depth) };
}
