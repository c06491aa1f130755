/// The parts of doors and windows before they are written, in the opening's own frame: x along the wall from the
/// opening's start edge, y across it (positive to the wall's left), z up from the sill; millimetres.

import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import type { ModelWriter } from '../../write/writer';

export type Box6 = [x0: number, y0: number, z0: number, x1: number, y1: number, z1: number];

export type Solid = { style: StyleKey } & (
  | { box: Box6 }
  | { poly: Point[]; z0: number; z1: number } // a plan outline extruded upwards
  | { section: Point[]; x0: number; x1: number } // an outline across and up, extruded along the wall
);

/// Width of a window's frame, at most.
export const WFRAME = 60;
export const WDEPTH = 114.3;
export const GLASS = 24;

interface Style {
  name: string; // text key
  rgb: [number, number, number];
  transparency: number;
}

export const STYLES = {
  frame: { name: 'model.style.frame', rgb: [0.93, 0.93, 0.91], transparency: 0 },
  leaf: { name: 'model.style.leaf', rgb: [0.8, 0.72, 0.6], transparency: 0 },
  glass: { name: 'model.style.glass', rgb: [0.62, 0.78, 0.85], transparency: 0.6 },
  metal: { name: 'model.style.metal', rgb: [0.6, 0.63, 0.66], transparency: 0 },
  shade: { name: 'shade.style', rgb: [0.62, 0.64, 0.66], transparency: 0 },
} satisfies Record<string, Style>;
export type StyleKey = keyof typeof STYLES;

/// The same solids in axes that are turned round, with their origin at the other end of the opening.
export const turnedSolids = (solids: readonly Solid[], width: number): Solid[] =>
  solids.map((solid): Solid => {
    if ('box' in solid) {
      const [x0, y0, z0, x1, y1, z1] = solid.box;
      return { ...solid, box: [width - x1, -y1, z0, width - x0, -y0, z1] };
    }
    if ('poly' in solid) return { ...solid, poly: solid.poly.map(([x, y]) => [width - x, -y]) };
    // the outline is seen from its other end, and runs the other way round
    return { ...solid, section: solid.section.map(([y, z]): Point => [-y, z]).reverse(), x0: width - solid.x1, x1: width - solid.x0 };
  });

/// Writes the solids as styled representation items and gives their ids.
export function solidItems(w: ModelWriter, solids: readonly Solid[]): number[] {
  const styles = new Map<StyleKey, number>();
  return solids.map((solid) => {
    const item = itemOf(w, solid);
    let style = styles.get(solid.style);
    if (style === undefined) {
      const { name, rgb, transparency } = STYLES[solid.style] ?? STYLES.frame;
      styles.set(solid.style, (style = w.surfaceStyle(t(name), rgb, transparency)));
    }
    w.styleItem(item, style);
    return item;
  });
}

function itemOf(w: ModelWriter, solid: Solid): number {
  if ('box' in solid) return w.box(...solid.box);
  if ('poly' in solid) return w.extrude(w.profile(solid.poly), solid.z0, solid.z1 - solid.z0);
  // the profile's x runs across the wall and its y upwards
  return w.extrudeAt(w.profile(solid.section), w.axisFrame([solid.x0, 0, 0], [1, 0, 0], [0, 1, 0]), solid.x1 - solid.x0);
}
