/// An evaluated family as IFC items. Other programs see plain solids and the plan symbol as curves.

import { flattened, planBounds, STYLES, symbolGeometry, type BodyNode, type Evaluation, type EvSolid, type FamilyRecipe, type Plane } from '../../engines/family';
import { t } from '../../shell/texts/i18n';
import { readMaterials } from '../model/project/materials';
import { profileCurve } from '../walls/arc-curves';
import type { ModelWriter } from '../write/writer';


/// The frame of a plane whose z runs along the solid's normal, or against it on "xz", where x, z and y are left-handed.
function frameOf(w: ModelWriter, plane: Plane, at: number): number {
  if (plane === 'xy') return w.axis3(0, 0, at);
  return plane === 'xz' ? w.axisFrame([0, at, 0], [0, -1, 0], [1, 0, 0]) : w.axisFrame([at, 0, 0], [1, 0, 0], [0, 1, 0]);
}

export function solidItem(w: ModelWriter, solid: EvSolid): number {
  if (solid.op === 'box') return w.box(...solid.box);
  if (solid.op === 'sweep') {
    const path = w.H(w.polyline3(solid.path));
    const ends = w.v4 ? [null, null] : [0, solid.path.length - 1];
    return w.make('IFCSWEPTDISKSOLID', path, w.round(w.u(solid.radius)), null, ...ends);
  }
  const profile = w.make('IFCARBITRARYCLOSEDPROFILEDEF', w.E('AREA'), null, w.H(profileCurve(w, solid.profile.map(([u, v, bulge]) => [u, v, bulge ?? 0]))));
  if (solid.op === 'extrude') {
    // from its far side back
    const start = solid.plane === 'xz' ? solid.at + solid.depth : solid.at;
    return w.extrudeAt(profile, frameOf(w, solid.plane, start), solid.depth);
  }
  const [u0, v0, u1, v1] = solid.axis;
  const length = Math.hypot(u1 - u0, v1 - v0);
  const axis = w.make('IFCAXIS1PLACEMENT', w.H(w.point3(w.u(u0), w.u(v0), 0)), w.H(w.dir((u1 - u0) / length, (v1 - v0) / length, 0)));
  const angle = (solid.angle * Math.PI) / 180 / w.read.angleUnit;
  return w.make('IFCREVOLVEDAREASOLID', w.H(profile), w.H(frameOf(w, solid.plane, solid.at)), w.H(axis), w.round(angle, 9));
}

/// The styled items of a body and the representation type that they make.
export function bodyItems(w: ModelWriter, ev: Pick<Evaluation, 'solids' | 'roots'>): { items: number[]; type: string } {
  const styles = styler(w);
  const itemOf = (node: BodyNode): number =>
    node.kind === 'solid' ? solidItem(w, ev.solids.get(node.id)!) : w.make('IFCBOOLEANRESULT', w.E(node.op.toUpperCase()), w.H(itemOf(node.a)), w.H(itemOf(node.b)));
  const items = ev.roots.map((root) => {
    const item = root.kind === 'solid' ? itemOf(root) : w.make('IFCCSGSOLID', w.H(itemOf(root)));
    w.styleItem(item, styles(root));
    return item;
  });
  const swept = [...ev.solids.values()].some(({ op, visible }) => visible && op === 'sweep');
  return { items, type: ev.roots.some(({ kind }) => kind === 'bool') ? 'SolidModel' : swept ? 'AdvancedSweptSolid' : 'SweptSolid' };
}

function styler(w: ModelWriter): (node: Pick<BodyNode, 'style' | 'material'>) => number {
  const made = new Map<string, number>();
  let colours: Map<string, { name: string; color: string }> | null = null;
  const materialOf = (id: string) => {
    try {
      colours ??= new Map(readMaterials(w).map((material) => [material.id, material]));
    } catch {
      colours = new Map(); // a library that doesn't read is no reason to build nothing
    }
    return colours.get(id);
  };
  const make = ({ style, material }: Pick<BodyNode, 'style' | 'material'>): number => {
    const own = material ? materialOf(material) : undefined;
    if (own && /^#[0-9a-f]{6}$/i.test(own.color)) {
      const rgb = [1, 3, 5].map((at) => w.round(parseInt(own.color.slice(at, at + 2), 16) / 255, 4));
      return w.surfaceStyle(`Family: ${own.name || material} ${own.color.toLowerCase()}`, rgb);
    }
    const { name, rgb, transparency } = STYLES[style] ?? STYLES.solid;
    return w.surfaceStyle(t(name), rgb, transparency);
  };
  return (node) => {
    const key = JSON.stringify([node.style, node.material]);
    const known = made.get(key);
    if (known !== undefined) return known;
    const style = make(node);
    made.set(key, style);
    return style;
  };
}

const CUT = 1200; // mm above the foot: where plans are mostly cut

/// What a family shows in plan, as closed and open lines in its own axes.
export function planLines(ev: Evaluation, family: Pick<FamilyRecipe, 'symbol'>): { pts: [number, number][]; closed: boolean }[] {
  const symbol = family.symbol ? symbolGeometry(ev.symbol, CUT) : [];
  const curves = symbol.flatMap((item) => (item.kind === 'text' || item.pts.length < 2 ? [] : [{ pts: item.pts, closed: item.kind === 'ring' }]));
  if (curves.length) return curves;
  return [...ev.solids.values()].flatMap((solid) => {
    if (!solid.visible) return [];
    if (solid.op === 'extrude' && solid.plane === 'xy') return [{ pts: flattened(solid.profile, true), closed: true }];
    const bounds = planBounds(solid);
    if (!bounds) return [];
    const [x0, y0, x1, y1] = bounds;
    return [{ pts: [[x0, y0], [x1, y0], [x1, y1], [x0, y1]] as [number, number][], closed: true }];
  });
}

/// The curves of the plan as one set, or null.
export function footprint(w: ModelWriter, ev: Evaluation, family: FamilyRecipe): number | null {
  const lines = planLines(ev, family);
  return lines.length ? w.make('IFCGEOMETRICCURVESET', lines.map(({ pts, closed }) => w.H(w.polyline2(pts, closed)))) : null;
}

/// The representations of an evaluated family: its body and its plan.
export function representations(w: ModelWriter, ev: Evaluation, family: FamilyRecipe): number[] {
  const { items, type } = bodyItems(w, ev);
  const plan = footprint(w, ev, family);
  return [w.rep('body', 'Body', type, items), ...(plan === null ? [] : [w.rep('foot', 'FootPrint', 'GeometricCurveSet', [plan])])];
}

