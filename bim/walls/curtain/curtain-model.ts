/// Curtain systems in the model: one IfcCurtainWall each, whose body is made from its layout and cut to the roof
/// that it is attached to. Its settings stand in a property set of its own, in the axes of its storey.

import { along, distance, left, sub, unit, type Point } from '../../../base/plane';
import { fromPlane, makeFrame, type Frame, type Vector } from '../../../base/plane-frame';
import { Refusal, refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { addElement, elementsOf } from '../../write/elements';
import { inUse, ownSet } from '../../write/own-sets';
import { apply, invert, type Matrix } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import { STYLES } from '../openings/solids';
import { roofUnderOf, type SurfaceCache } from '../shapes/surfaces';
import { CURTAIN_DEFAULTS, layoutCurtain, panelOf, totalsOf, type CurtainLayout, type CurtainSpec, type Piece } from './layout';
import { cutCurtain, keyOf, topLine, type CurtainCut, type TopLine } from './roof-cut';

export const CURTAIN_PSET = 'Orvane_Curtain';

export interface Curtain extends CurtainSpec {
  id: number;
  guid: string;
  storey: number;
}

export type CutLayout = CurtainLayout & { cut?: CurtainCut };

// Frames: records have them in the model's axes, the file in those of the storey

const turned = (m: Matrix, [x, y, z]: Vector): Vector => {
  const [o, p] = [apply(m, 0, 0, 0), apply(m, x, y, z)];
  return [p[0] - o[0], p[1] - o[1], p[2] - o[2]];
};
const carried = (m: Matrix, { o, n, x }: Pick<Frame, 'o' | 'n' | 'x'>): Frame => makeFrame(apply(m, ...o), turned(m, n), turned(m, x));

function inStorey(w: ModelWriter, { storey, frame }: Pick<Curtain, 'storey' | 'frame'>): Frame {
  const back = invert(w.storeyWorld(storey));
  return back ? carried(back, frame) : frame;
}

// Reading

export function readCurtains(w: ModelWriter): Curtain[] {
  if (!inUse(w, CURTAIN_PSET)) return [];
  return elementsOf(w, 'IFCCURTAINWALL').flatMap((id): Curtain[] => {
    const set = ownSet(w, id, CURTAIN_PSET);
    const storey = w.storeyOf(id);
    const settings = set && parse(set.text('Settings'));
    if (!settings || storey === null) return [];
    return [{ ...CURTAIN_DEFAULTS, ...settings, frame: carried(w.storeyWorld(storey), settings.frame), cutKey: set.text('CutKey'), id, guid: w.guidOf(id) ?? '', storey }];
  });
}

function parse(text: string): CurtainSpec | null {
  try {
    const settings = JSON.parse(text) as Partial<CurtainSpec> | null;
    return settings?.frame && Array.isArray(settings.outline) && settings.outline.length >= 3 ? (settings as CurtainSpec) : null;
  } catch {
    return null;
  }
}

// The roof over a system

/// The underside of the attached roof along a system, or null when it stays square.
export function roofTop(w: ModelWriter, curtain: Curtain, { totals }: CurtainLayout, cache: SurfaceCache = {}): TopLine | null {
  if (!curtain.attachTop) return null;
  const frame = inStorey(w, curtain);
  if (curtain.source !== 'line' || Math.abs(frame.y[2]) < 0.999 || Math.abs(frame.x[2]) > 0.01) refuse('model.err.cw.attachface');
  const top = roofUnderOf(w, curtain.attachTop, curtain.storey, cache);
  if (top.kind !== 'roof') return null;
  const heightAt = (u: number) => {
    const [x, y, z] = fromPlane(frame, u, 0);
    const under = top.under([x, y]);
    return under === null ? null : under - z;
  };
  return topLine(heightAt, totals.uMin, totals.uMax, totals.vMax);
}

/// A layout with what the roof leaves of it.
export function cutLayout(layout: CurtainLayout, top: TopLine): CutLayout {
  const cut = cutCurtain(layout, top);
  if (cut.error) refuse('model.err.cw.attachshape');
  if (!cut.panes.length) refuse('model.err.cw.roofbelow');
  const panels = cut.panes.map(({ poly }) => panelOf(poly));
  const mullions = [...cut.uprights, ...cut.horizontals, ...cut.heads];
  return { ...layout, panels, mullions, totals: totalsOf(panels, mullions, layout.totals), cut };
}

// Writing

export function writeCurtain(w: ModelWriter, curtain: Curtain, cache: SurfaceCache = {}): void {
  const square = layoutCurtain(curtain);
  const top = roofTop(w, curtain, square, cache);
  const layout = top ? cutLayout(square, top) : square;
  const frame = inStorey(w, curtain);
  const { thickness } = curtain.panel;
  const solid = (outline: readonly Point[], at: Frame, depth: number) => w.extrudeAt(w.profile(outline), w.axisFrame(at.o, at.n, at.x), depth);
  const panes = layout.panels.map(({ glass }) => solid(glass, { ...frame, o: fromPlane(frame, 0, 0, -thickness / 2) }, thickness));
  const mullions = layout.mullions.flatMap((piece) => mullionSolid(piece, curtain, layout, frame, solid));
  w.setShape(curtain.id, [w.rep('body', 'Body', 'SweptSolid', [...panes, ...mullions])]);
  const [glass, metal] = [STYLES.glass, STYLES.metal].map(({ name, rgb, transparency }) => w.surfaceStyle(t(name), rgb, transparency));
  for (const item of panes) w.styleItem(item, glass);
  for (const item of mullions) w.styleItem(item, metal);
  const { id: _, guid: __, storey: ___, cutKey: ____, ...settings } = { ...curtain, frame };
  w.upsertPset(curtain.id, CURTAIN_PSET, [['Settings', 'IFCTEXT', JSON.stringify(settings)], ['CutKey', 'IFCIDENTIFIER', keyOf(top)]]);
}

/// A mullion along its piece. Those of the border and under the roof stand inside, level ones between uprights.
function mullionSolid(
  { kind, a, b }: Piece,
  { mullion: { width, depth }, outline }: Curtain,
  { totals }: CurtainLayout,
  frame: Frame,
  solid: (outline: readonly Point[], at: Frame, depth: number) => number,
): number[] {
  const u = unit(sub(b, a));
  if (!u) return [];
  let [from, to] = [a, b];
  const n = left(u);
  if (kind === 'border' || kind === 'head') {
    const middle: Point = [(totals.uMin + totals.uMax) / 2, (totals.vMin + totals.vMax) / 2];
    const inward = kind === 'head' ? (n[1] < 0 ? 1 : -1) : (middle[0] - a[0]) * n[0] + (middle[1] - a[1]) * n[1] >= 0 ? 1 : -1;
    [from, to] = [along(a, n, (inward * width) / 2), along(b, n, (inward * width) / 2)];
  }
  const isLevel = Math.abs(u[1]) < 1e-6;
  if (isLevel && kind !== 'head' && outline.length === 4) [from, to] = [along(from, u, kind === 'border' ? width : width / 2), along(to, u, kind === 'border' ? -width : -width / 2)];
  const length = distance(from, to);
  if (length < 1 || (to[0] - from[0]) * u[0] + (to[1] - from[1]) * u[1] <= 0) return [];
  const across = (d: Point): Vector => [0, 1, 2].map((k) => frame.x[k] * d[0] + frame.y[k] * d[1]) as unknown as Vector;
  const [w2, d2] = [width / 2, depth / 2];
  return [solid([[-d2, -w2], [d2, -w2], [d2, w2], [-d2, w2]], { o: fromPlane(frame, ...from), n: across(u), x: frame.n, y: across(n) }, length)];
}

export function addCurtain(w: ModelWriter, spec: CurtainSpec, storey: number, guid: string): number {
  const { id } = addElement(w, { className: 'IFCCURTAINWALL', storey, guid, name: t('curtain.system') });
  writeCurtain(w, { ...spec, id, guid, storey });
  return id;
}

/// A system like another one, under a new GlobalId.
export const copyCurtainIn = (w: ModelWriter, like: Curtain, guid: string): number => addCurtain(w, like, like.storey, guid);

/// Cuts the systems under roofs again whose roof line changed, and gives their number. One that its roof does not
/// suit any more stays as it is.
export function regenCurtainRoofs(w: ModelWriter): number {
  const cache: SurfaceCache = {};
  return readCurtains(w).filter((curtain) => {
    if (!curtain.attachTop || curtain.source !== 'line') return false;
    try {
      const layout = layoutCurtain(curtain);
      const top = roofTop(w, curtain, layout, cache);
      if (keyOf(top) === curtain.cutKey) return false;
      if (top) cutLayout(layout, top); // refuses before anything is written
      writeCurtain(w, curtain, cache);
      return true;
    } catch (error) {
      if (error instanceof Refusal) return false;
      throw error;
    }
  }).length;
}
