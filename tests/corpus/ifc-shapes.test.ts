/*
 * Draws the products of whole files and checks the meshes in three ways: numbers and indices are
 * valid, different statements of one shape agree in volume and extent, and volumes match those
 * written in the file. All of them get their meshes from a Geometry made by open, and the last two
 * place them in the world through placed. The boolean kernel is shared by the suite and is set
 * before its first test.
 */
import Module from 'manifold-3d';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import { setBooleanKernel } from '../../bim/ifc/geometry/booleans';
import type { Mesh } from '../../bim/ifc/geometry/mesh';
import { Geometry } from '../../bim/ifc/geometry/products';
import { IfcFile } from '../../bim/ifc/model';
import { dataFolder, hasData } from './data';

const models = join(dataFolder, 'models');
const open = (name: string): Geometry => new Geometry(new IfcFile(new Uint8Array(readFileSync(join(models, name)))));

/// A product's meshes in the world, as 32-bit floats give them.
const placed = (geo: Geometry, pid: number): Mesh[] =>
  geo.pieces(pid).map((piece) => {
    // The next line overwrites positions, so it needs a copy: several pieces may point to the same
    // geomId.
    const mesh = geo.mesh(piece.geomId)!.copy();
    // Rounding comes before the transform, so it acts on the small local coordinates and not on
    // large world ones.
    mesh.pos.set(Float32Array.from(mesh.pos));
    return mesh.transform(piece.matrix);
  });

/// Volume in m³ and corners in metres of everything a file draws.
function whole(name: string): { volume: number; min: number[]; max: number[] } {
  const geo = open(`ifc4x3/${name}.ifc`);
  const u = geo.g.lengthUnit;
  // The box starts inside out, so the first mesh sets all six limits. A file that draws nothing
  // keeps the infinities.
  const out = { volume: 0, min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
  for (const mesh of geo.products().flatMap((pid) => placed(geo, pid))) {
    out.volume += mesh.volume * u ** 3;
    out.min = out.min.map((v, k) => Math.min(v, mesh.bounds!.min[k] * u));
    out.max = out.max.map((v, k) => Math.max(v, mesh.bounds!.max[k] * u));
  }
  return out;
}

describe.runIf(hasData)('shapes in files of other programs', () => {
  beforeAll(async () => {
    const kernel = await Module();
    // Manifold needs this call after loading, before its classes can be used.
    kernel.setup();
    setBooleanKernel(kernel);
  });

  const names = hasData
    ? ['ifc2x3', 'ifc4', 'ifc4x3'].flatMap((folder) => readdirSync(join(models, folder)).map((name) => `${folder}/${name}`))
    : [];

  it.each(names.filter((name) => name.endsWith('.ifc')))('%s draws, every vertex in its place', { timeout: 60_000 }, (name) => {
    const geo = open(name);
    for (const pid of geo.products()) {
      for (const { geomId, matrix } of geo.pieces(pid)) {
        const { pos, nrm, idx, vertexCount } = geo.mesh(geomId)!;
        expect(pos.every(Number.isFinite) && nrm.every(Number.isFinite) && matrix.every(Number.isFinite)).toBe(true);
        // An index equal to vertexCount is already one too far, as vertices count from 0.
        expect(idx.every((v) => v < vertexCount)).toBe(true);
      }
    }
    expect(geo.g.notes).toEqual([]);
  });

  it.each([
    ['a basin', ['basin-faceted-brep', 'basin-advanced-brep', 'basin-tessellation']],
    ['a curved beam', ['beam-revolved-solid', 'beam-curved-i-shape-tessellated']],
    ['a block', ['extruded-solid', 'csg-primitive', 'brep-model', 'surface-model', 'triangulated-item', 'mapped-shape-without-transformation']],
  ])('%s is the same however it is stated', (_, [first, ...others]) => {
    const a = whole(first);
    // The diagonal of the first shape sets the tolerance for the corners: at 2 m, each may be off
    // by less than 2 cm.
    const size = Math.hypot(...a.max.map((v, k) => v - a.min[k]));
    for (const b of others.map(whole)) {
      expect(Math.abs(b.volume / a.volume - 1)).toBeLessThan(0.01);
      for (const end of ['min', 'max'] as const) {
        a[end].forEach((v, k) => expect(Math.abs(b[end][k] - v)).toBeLessThan(size * 0.01));
      }
    }
  });

  // Each of these programs states the volume of its elements, openings and roof cuts taken off.
  it.each([
    ['ifc2x3/timber-roof-structure.ifc', 141, 141],
    ['ifc2x3/steel-parts.ifc', 78, 78],
    ['ifc4/Ifc4_SampleHouse.ifc', 56, 62], // overlapping parts of doors and windows count twice here
    ['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 117, 126], // joined beams are drawn longer than they are counted
  ])('%s: at least %i of %i elements have the volume that the file states', { timeout: 60_000 }, (name, least, all) => {
    const geo = open(name);
    const { g, f } = geo;
    // Maps an element's id to the relations that name it, so the sets of each product are found
    // without a search through the file.
    const sets = f.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects');
    let [stated, met] = [0, 0];
    for (const pid of geo.products()) {
      const volumes = (sets.get(pid) ?? []).flatMap((relation) => {
        const set = g.r(relation, 'RelatingPropertyDefinition');
        // A quantity set has Quantities and a property set has HasProperties; both are gathered,
        // since programs state volumes in either.
        const values = [...g.refs(g.a(set, 'Quantities')), ...g.refs(g.a(set, 'HasProperties'))];
        const ofVolume = values.filter((value) => /volume/i.test(g.str(g.a(value, 'Name')) ?? ''));
        // A value that is no number becomes NaN. It still counts as stated but matches nothing, as
        // comparisons with NaN are false.
        return ofVolume.map((value) => g.num(g.a(value, 'VolumeValue') ?? g.a(value, 'NominalValue'), NaN));
      });
      if (!volumes.length) continue;
      stated++;
      const drawn = placed(geo, pid).reduce((sum, mesh) => sum + mesh.volume, 0) * g.lengthUnit ** 3;
      // One matching volume is enough. The fixed part helps tiny elements: at 0.5 m³ the limit is
      // 0.00501, at 0.0001 m³ it is 0.000011.
      if (volumes.some((volume) => Math.abs(drawn - volume) <= volume * 0.01 + 1e-5)) met++;
    }
    // The number of elements with a stated volume must fit exactly, or a lower count could hide
    // behind the minimum below.
    expect(stated).toBe(all);
    expect(met).toBeGreaterThanOrEqual(least);
  });
});
