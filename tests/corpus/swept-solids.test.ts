/*
 * Checks the geometry and track readers against files of other programs. Each sweep is meshed from
 * its file and must be a closed solid with positive volume, which a count of unmatched edges and
 * the signed volume decide. Solids that are stated in different ways are compared by total volume.
 * Signal placements and the track alignment are held against figures known from the file itself.
 * Without the data folder the tests are skipped.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../../bim/ifc/geometry/context';
import { distance, invert, len, mul, sub } from '../../bim/ifc/geometry/math';
import type { Mesh } from '../../bim/ifc/geometry/mesh';
import { sweptSolid } from '../../bim/ifc/geometry/sweeps/sweeps';
import { readAlignments } from '../../bim/ifc/infra/read-alignments';
import { read43 } from '../../bim/ifc/infra/read43';
import { IfcFile } from '../../bim/ifc/model';
import { dataFolder, hasData } from './data';

const open = (name: string): IfcFile => new IfcFile(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));

/**
 * Counts directed edges without a partner, so 0 means that the surface is closed and its triangles
 * agree in winding. A single open edge counts twice, once for each direction. It needs a mesh with
 * bounds, so empty meshes have to be sorted out first.
 */
function openEdges(mesh: Mesh): number {
  const size = len(sub(mesh.bounds!.max, mesh.bounds!.min));
  // Triangles only share edges once equal corners share an index. The tolerance follows the size
  // of the mesh: a diagonal of 10,000 welds within 0.001.
  const { pos, idx } = mesh.welded(size * 1e-7);
  const count = pos.length / 3;
  const edges = new Map<number, number>();
  // `b` is below `count`, so the key is unique for each directed edge: with 8 points, 2 to 5 is 21
  // and 5 to 2 is 42.
  const note = (a: number, b: number, by: number): unknown => edges.set(a * count + b, (edges.get(a * count + b) ?? 0) + by);
  for (let i = 0; i < idx.length; i += 3) {
    for (let k = 0; k < 3; k++) {
      const [a, b] = [idx[i + k], idx[i + ((k + 1) % 3)]];
      // A neighbour with the same winding runs along the edge from `b` to `a` and cancels both
      // entries. One with the opposite winding adds to them instead, leaving 2 and -2.
      note(a, b, 1);
      note(b, a, -1);
    }
  }
  return [...edges.values()].filter((n) => n !== 0).length;
}

/// The swept solids of a file in file order.
function solids(name: string): { id: number; mesh: Mesh }[] {
  const file = open(name);
  const g = new GeoCtx(file);
  // Ids that give no swept solid are dropped here; an empty mesh stays in, so that the test can
  // report it.
  return [...file.ids()].flatMap((id) => {
    const mesh = sweptSolid(g, id);
    return mesh ? [{ id, mesh }] : [];
  });
}

describe.runIf(hasData)('files of other programs', () => {
  // The names are needed while the tests are being collected, before a skip takes effect, so the
  // folders may only be read when the data is there.
  const names = hasData
    ? ['ifc2x3', 'ifc4', 'ifc4x3'].flatMap((folder) => readdirSync(join(dataFolder, 'models', folder)).map((name) => `${folder}/${name}`))
    : [];

  it.each(names.filter((name) => name.endsWith('.ifc')))('%s: every swept solid is closed and faces outward', { timeout: 60_000 }, (name) => {
    // The order matters: `openEdges` is not reached for an empty mesh. `!(volume > 0)` also
    // catches NaN, which `volume <= 0` would let through.
    const faulty = solids(name).filter(({ mesh }) => mesh.isEmpty || !(mesh.volume > 0) || openEdges(mesh) > 0);
    expect(faulty.map(({ id }) => id)).toEqual([]);
  });

  it('draws one solid alike however it is stated', () => {
    const volume = (name: string): number => solids(`ifc4x3/${name}.ifc`).reduce((sum, { mesh }) => sum + mesh.volume, 0);
    expect(volume('curve-parameters-in-degrees')).toBeCloseTo(volume('curve-parameters-in-radians'), 0);
    // a profile of 9 m² along 300 m, held up by a fixed direction or set upright
    expect(volume('sectioned-solid-horizontal') / 2700).toBeCloseTo(1, 3);
    // 9 m² × 300 m is 2700 m³; three digits allow a deviation of 0.0005, about 1.35 m³.
    expect(volume('fixed-reference-swept-area-solid') / 2700).toBeCloseTo(1, 3);
  });

  it('places signals along a track where the file reckons them itself', () => {
    const file = open('ifc4x3/linear-placement-of-signal.ifc');
    const g = new GeoCtx(file);
    const placements = file.ofType('IFCLINEARPLACEMENT');
    expect(placements.length).toBeGreaterThan(20);
    for (const id of placements) {
      // Taking the parent's placement out leaves the signal's position relative to it, the frame
      // in which `CartesianPosition` is compared.
      const own = mul(invert(g.placement(g.r(id, 'PlacementRelTo')))!, g.placement(id));
      const stated = g.axis2(g.r(id, 'CartesianPosition'));
      // Elements 12 to 14 of the matrix are its translation, so only the place is compared here,
      // not the direction.
      expect(distance(own.slice(12, 15), stated.slice(12, 15))).toBeLessThan(0.002);
    }
  });

  it('reads its track alignment', () => {
    const file = open('ifc4x3/linear-placement-of-signal.ifc');
    const [track] = readAlignments(file);
    expect(track.h).toHaveLength(9);
    expect(track.length).toBeCloseTo(1029.3720713, 5);
    // four transitions, two arcs: the ends and a point for each arc
    expect(track.pis.map((p) => Math.round(p.r))).toEqual([0, 1000, 1000, 0]);
    expect(track.cant!.curves).toMatchObject([{ cant: expect.closeTo(60, 6) }, { cant: expect.closeTo(60, 6) }]);
    // The drawn polyline has to arrive at the last of the alignment's points, so an error that
    // adds up along the segments shows here.
    const [last, end] = [track.poly.at(-1)!, track.pis.at(-1)!];
    expect(Math.hypot(last.x - end.x, last.y - end.y)).toBeLessThan(0.001);
    const reading = read43(file);
    expect(reading.alignments[0].length).toBeCloseTo(1029.3720713, 5);
  });
});
