/// One open model on its way into an OpenUSD stage: its site, building and storeys, and under each storey its
/// elements by discipline, with their meshes and what the model says of them.

import type { UsdBuilder } from '../../../formats/usd/builder';
import { V, type Value, valueOf } from '../../../formats/usd/values';
import { type Matrix, normalMatrix } from '../../ifc/geometry/math';
import type { IfcFile } from '../../ifc/model';
import type { SpatialNode } from '../../ifc/types';
import { attributes } from '../../model/index/attributes';
import { type ElementRow, elementTable } from '../../model/index/element-table';
import { indexText } from '../../model/index/values';
import type { ModelBatch } from '../../model/types';
import type { Rgba } from '../../ifc/meshes';
import type { UsdEntry, UsdReport } from './bim-usd';
import { type Discipline, disciplineOf } from './disciplines';
import { ElementProperties } from './properties';
import { buildingsOf, findType } from './spatial';

/**
 * Turns one loaded model into prims: first the site, buildings and storeys, then the elements that
 * have triangles, each with one mesh for each material. The spatial structure has to be written
 * first, because elements find their parents in the map that it fills. Triangles lie in batches by
 * colour, so an element's pieces are gathered from all batches before it is written. The long
 * loops are generators, which lets the caller pause between steps.
 */
export interface Stage {
  builder: UsdBuilder;
  report: UsdReport;
  look(color: Rgba): string;
}

/**
 * Site · points is the whole way from a batch to the file's coordinates. The translation can sit
 * in either: for a model moved 5000 m along x, placingOf takes the 5000 out of points and adds it
 * to site, and the product stays the same.
 */
export interface Placing {
  /// From the batches' frame to the stage's, Z up.
  points: Matrix;
  /// From there to the file's coordinates: the site's own transform.
  site?: Matrix;
}

/// One element's triangles of one batch.
interface Run {
  batch: ModelBatch;
  at: number; // among the batch's runs
}

/**
 * 49152, a multiple of 3. The counters tested against it fill up in threes, so they do meet it: a
 * pause every 16384 points or triangles.
 */
const PAUSE = 3 << 14; // numbers between two steps
const CUSTOM = { custom: true, uniform: true };
const NONE = V('token', 'none');
const TRUE = V('bool', true);
const PER_VERTEX = { interpolation: V('token', 'vertex') };

export class ModelStage {
  private readonly file: IfcFile;
  private readonly properties: ElementProperties;
  private readonly rows: ReadonlyMap<number, ElementRow>;
  /**
   * Also tells writeElement which lines have a prim already, so that a site with a shape doesn't
   * get a second one.
   */
  private readonly spatial = new Map<number, string>(); // line number to prim
  private readonly groups = new Map<string, string>(); // parent and discipline to prim
  private readonly threes = new Map<number, Value>(); // the corners of so many triangles
  private building = '';
  /**
   * Stays empty until an element turns up whose storey has no prim.
   */
  private unplaced = '';

  constructor(
    private readonly stage: Stage,
    private readonly entry: UsdEntry,
    private readonly placing: Placing,
  ) {
    const { ifc } = entry;
    this.file = ifc.api.file(ifc.mid);
    this.properties = new ElementProperties(this.file);
    this.rows = elementTable(this.file).current();
  }

  /**
   * Progress is told after every 64th element only, so the last report can fall short of 1: with
   * 100 elements the only one is 0.64.
   */
  *write(tree: SpatialNode | undefined, progress: (part: number) => void): Generator<void, void> {
    const { model } = this.entry;
    this.writeStructure(tree);
    const elements = new Map<number, Run[]>();
    for (const batch of model.batches) {
      for (const [at, key] of batch.elems.ids.entries()) {
        // Runs without triangles are dropped here, so an element that has no others gets no prim
        // at all.
        if (!batch.elems.tn[at]) continue;
        const runs = elements.get(key - model.keyBase);
        if (runs) runs.push({ batch, at });
        else elements.set(key - model.keyBase, [{ batch, at }]);
      }
      yield;
    }
    let done = 0;
    for (const [id, runs] of elements) {
      yield* this.writeElement(id, runs);
      if (++done % 64 === 0) progress(done / elements.size);
    }
  }

  // ---- the spatial structure

  private writeStructure(tree: SpatialNode | undefined): void {
    const { stage: { builder, report }, entry, placing } = this;
    // Site and building are written even when the tree has none, so storeys have the same depth in
    // every export.
    const site = this.writeSpatial(builder.root, findType(tree, 'IFCSITE')?.expressID, 'Site');
    if (placing.site) builder.setMatrix(site, placing.site);
    this.building = this.writeSpatial(site, findType(tree, 'IFCBUILDING')?.expressID, 'Building');
    const buildings = buildingsOf(tree);
    for (const { id } of entry.model.storeys) {
      const own = buildings.get(id);
      // A storey without a building of its own goes to the first one. Further buildings are made
      // when their first storey comes up, so one without storeys gets no prim.
      const building = own === undefined ? this.building : (this.spatial.get(own) ?? this.writeSpatial(site, own, 'Building'));
      this.writeSpatial(building, id, 'Storey');
      report.storeys++;
    }
  }

  /// A prim for a line of the spatial structure, and one that says nothing where the model has no such line.
  private writeSpatial(parent: string, id: number | undefined, otherwise: string): string {
    const { builder } = this.stage;
    if (id === undefined) return builder.group(parent, otherwise);
    const text = this.reader(id);
    const displayName = text('Name') ?? text('LongName') ?? otherwise;
    const prim = builder.group(parent, displayName, { displayName });
    this.spatial.set(id, prim);
    this.identify(prim, this.entry.ifc.className(id), { globalId: text('GlobalId'), name: text('Name'), longName: text('LongName'), description: text('Description') });
    return prim;
  }

  private groupFor(storey: number | undefined, discipline: Discipline): string {
    const { spatial, groups, stage: { builder } } = this;
    // No line has the number -1, so elements without a storey end up in the one "Unplaced" group,
    // as do those whose storey wasn't written.
    const parent = spatial.get(storey ?? -1) ?? (this.unplaced ||= builder.group(this.building, 'Unplaced'));
    const key = `${parent} ${discipline}`;
    let group = groups.get(key);
    // USD viewers commonly hide the purpose "guide" by default, which keeps the volumes of spaces
    // from covering the rooms.
    if (!group) groups.set(key, (group = builder.group(parent, discipline, discipline === 'Spaces' ? { purpose: 'guide' } : {})));
    return group;
  }

  // ---- elements

  private *writeElement(id: number, runs: readonly Run[]): Generator<void, void> {
    const { builder, report, look } = this.stage;
    // a site can have a shape of its own
    const prim = this.spatial.get(id) ?? this.writeAbout(id);
    // Colours that round alike share a material, such as opacities of 0.501 and 0.504, so runs of
    // different batches can end up in one mesh.
    const byLook = new Map<string, Run[]>();
    for (const run of runs) {
      const material = look(run.batch.color);
      const same = byLook.get(material);
      if (same) same.push(run);
      else byLook.set(material, [run]);
    }
    for (const [material, own] of byLook) builder.bind(yield* this.writeMesh(prim, own), material);
    report.elements++;
  }

  /// The element's prim with all that the model says of it.
  private writeAbout(id: number): string {
    const { stage: { builder, report }, entry: { ifc, model }, file } = this;
    const cls = model.classOf.get(id) ?? ifc.className(id);
    const text = this.reader(id);
    const predefinedType = text('PredefinedType');
    const group = this.groupFor(model.storeyOf.get(id), disciplineOf(file.schema, cls, predefinedType));
    const displayName = text('Name') ?? cls.replace(/^Ifc/, '');
    const prim = builder.prim(group, displayName, 'Xform', { kind: 'component', displayName });
    const row = this.rows.get(id);
    this.identify(prim, cls, {
      globalId: text('GlobalId'),
      name: text('Name'),
      longName: text('LongName'),
      description: text('Description'),
      objectType: text('ObjectType'),
      tag: text('Tag'),
      predefinedType,
      typeName: row?.type,
      material: row?.material,
    });
    // The specs are shared between elements that have the same set, so they must not be changed
    // for a single prim.
    for (const { name, spec } of this.properties.of(id)) {
      builder.layer.addProperty(prim, name, spec);
      report.properties++;
    }
    return prim;
  }

  private reader(id: number): (name: string) => string | undefined {
    const value = attributes(this.file, id);
    return (name) => indexText(value(name));
  }

  private identify(prim: string, cls: string, texts: Record<string, string | undefined>): void {
    const { builder } = this.stage;
    builder.attr(prim, 'ifc:class', 'token', cls, CUSTOM);
    // Missing and empty texts leave no attribute behind.
    for (const [name, text] of Object.entries(texts)) if (text) builder.attr(prim, `ifc:${name}`, 'string', text, CUSTOM);
  }

  private *writeMesh(parent: string, runs: readonly Run[]): Generator<void, string> {
    const { builder, report } = this.stage;
    const m = this.placing.points;
    const n = normalMatrix(m);
    // The totals come first, so that each array is allocated once at its final size.
    const sum = (count: 'vn' | 'tn') => runs.reduce((all, { batch, at }) => all + batch.elems[count][at], 0);
    const triangles = sum('tn');
    const points = new Float32Array(3 * sum('vn'));
    const normals = new Float32Array(points.length);
    const corners = new Int32Array(3 * triangles);
    const [low, high] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
    let [to, corner] = [0, 0];
    for (const { batch, at } of runs) {
      const { positions: p, normals: q, indices, elems } = batch;
      const first = elems.v0[at];
      // Indices count through the whole batch, the new mesh counts from 0. With 100 points already
      // written and a run that starts at vertex 250, raise is -150, and index 252 becomes 102.
      const raise = to / 3 - first;
      for (let i = 3 * first, end = i + 3 * elems.vn[at]; i < end; i += 3, to += 3) {
        for (let axis = 0; axis < 3; axis++) {
          // The assignment yields the number before it is rounded to single precision, so low and
          // high are compared in double.
          const value = (points[to + axis] = m[axis] * p[i] + m[axis + 4] * p[i + 1] + m[axis + 8] * p[i + 2] + m[axis + 12]);
          if (value < low[axis]) low[axis] = value;
          if (value > high[axis]) high[axis] = value;
          normals[to + axis] = n[axis] * q[i] + n[axis + 3] * q[i + 1] + n[axis + 6] * q[i + 2];
        }
        if (to % PAUSE === 0) yield;
      }
      for (let i = 3 * elems.t0[at], end = i + 3 * elems.tn[at]; i < end; i++) {
        corners[corner++] = indices[i] + raise;
        if (corner % PAUSE === 0) yield;
      }
    }
    report.triangles += triangles;
    let threes = this.threes.get(triangles);
    // Every face is a triangle, so meshes with equally many of them can share one array of counts.
    if (!threes) this.threes.set(triangles, (threes = valueOf('int[]', new Int32Array(triangles).fill(3))));

    const mesh = builder.prim(parent, 'Body', 'Mesh');
    // Without this, USD takes a mesh for a Catmull-Clark cage and would round off its edges.
    builder.attr(mesh, 'subdivisionScheme', 'token', NONE, { uniform: true });
    builder.attr(mesh, 'doubleSided', 'bool', TRUE, { uniform: true });
    builder.attr(mesh, 'extent', 'float3[]', [...low, ...high]);
    builder.attr(mesh, 'faceVertexCounts', 'int[]', threes);
    builder.attr(mesh, 'faceVertexIndices', 'int[]', corners);
    builder.attr(mesh, 'points', 'point3f[]', points);
    builder.attr(mesh, 'normals', 'normal3f[]', normals, { fields: PER_VERTEX });
    return mesh;
  }
}
