/// The construction guides of a work plane, for the window that shows it face-on. Points run along the plane's axes.

import { along, distance, dot, sub, type Point } from '../../../base/plane';
import type { Frame } from '../../../base/plane-frame';
import type { DrawKit } from '../../plan/draw/kit';
import { newId, planeGuides, readGuides, saveGuides, snap2d, twoPoints } from '../../plan/guides';

export interface PlaneGuides {
  readonly color: string;
  /// The guides as segments over a box.
  lines(box: { x0: number; y0: number; x1: number; y1: number }): [Point, Point][];
  /// Where a guide, or the crossing of two, catches a point.
  snap(p: Point, tolerance: number): { p: Point; kind: 'int' | 'on' } | null;
  /// Lays a guide through two points, one click each: the second names the first. It gives the points so far.
  click(p: Point, first?: Point): Point[];
}

export function guidesOfPlane(kit: () => DrawKit, F: Frame): PlaneGuides {
  const now = () => readGuides(kit().writer());
  const lines = () => planeGuides(now().list, F);
  return {
    get color() {
      return now().style.color;
    },
    lines({ x0, y0, x1, y1 }) {
      const middle: Point = [(x0 + x1) / 2, (y0 + y1) / 2];
      const reach = distance([x0, y0], [x1, y1]);
      return lines().map(({ p, d }) => {
        const foot = along(p, d, dot(sub(middle, p), d));
        return [along(foot, d, -reach), along(foot, d, reach)];
      });
    },
    snap: (p, tolerance) => snap2d(p, lines(), tolerance),
    click(p, first) {
      const shape = first && twoPoints(first, p);
      if (!shape) return [p];
      const { list } = now();
      const { commit, t } = kit();
      commit(saveGuides({ list: [...list, { id: newId(list.map(({ id }) => id)), scope: 'plane', level: '', plane: F, ...shape }] }), { label: t('guides.tool'), verb: t('model.verb.drew') });
      return [];
    },
  };
}
