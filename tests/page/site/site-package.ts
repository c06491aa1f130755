/// Makes packages as the civil engineers' application sends them: a valley side of 120 × 100 m near Cologne with a plot,
/// a lawn and a lane along its foot. Each revision may lie higher, bring more, give an object another content and answer
/// requests.

import { writeFile } from 'node:fs/promises';
import { encodeMesh, makePackage, packageText, type Reply, type SitePackage } from '../../../bim/site/link/package';

const ORIGIN = { x: 356_250, y: 5_645_400, z: 61.5 };
const height = (x: number, y: number) => ORIGIN.z + y * 0.09 + 1.2 * Math.sin(x / 17) * Math.cos(y / 23);

function grid(x0: number, y0: number, x1: number, y1: number, step: number, lift: number) {
  const [across, up] = [Math.round((x1 - x0) / step), Math.round((y1 - y0) / step)];
  const pos: number[] = [];
  const idx: number[] = [];
  for (let j = 0; j <= up; j++) {
    for (let i = 0; i <= across; i++) {
      const [x, y] = [x0 + i * step, y0 + j * step];
      pos.push(ORIGIN.x + x, ORIGIN.y + y, height(x, y) + lift);
      const at = j * (across + 1) + i;
      if (i < across && j < up) idx.push(at, at + 1, at + across + 2, at, at + across + 2, at + across + 1);
    }
  }
  return encodeMesh(pos, idx);
}

/// An outline round the origin, in metres.
export const ring = (x0: number, y0: number, x1: number, y1: number) => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]].map(([x, y]) => [ORIGIN.x + x, ORIGIN.y + y]);

export const sitePackage = ({ rev = 1, lift = 0, objects = [] as { id: string }[], replies = [] as Reply[] } = {}): SitePackage =>
  makePackage({
    link: 'valley-side', rev, from: 'ferrowen', units: 'm', origin: ORIGIN, crs: { code: 25832, name: 'ETRS89 / UTM zone 32N' },
    replies,
    objects: [
      { id: 'ground:design', kind: 'ground', name: 'Design ground', data: { mesh: grid(-60, -50, 60, 50, 5, lift) } },
      { id: 'plot:12', kind: 'plot', name: 'Plot 12', data: { boundary: ring(-20, -20, 20, 20) } },
      { id: 'region:lawn', kind: 'region', name: 'Lawn', data: { use: 'lawn', depth: 0.2, boundary: ring(-18, 5, 18, 18) } },
      { id: 'road:lane', kind: 'road', name: 'Carriageway', data: { alignment: 'A1', road: 'Mill Lane', mesh: grid(-60, -35, 60, -30, 5, 0.05 + lift) } },
    ].filter(({ id }) => !objects.some((other) => other.id === id)).concat(objects as never),
  });

export const writePackage = (path: string, pkg: SitePackage): Promise<void> => writeFile(path, packageText(pkg));
