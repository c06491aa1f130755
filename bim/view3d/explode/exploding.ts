/// Draws the models pulled apart. Storeys move as they are; roofs and outer walls are cut out of their batches first,
/// and put back when the exploded view ends.

import { Box3, Vector3 } from 'three';
import type { BatchEdges } from '../../model/edges';
import { KEY_SPAN, type LoadedModel, type ModelBatch } from '../../model/types';
import { type BatchMesh, edgeLines, type EdgeLines, fillLines, freeObject, type ModelLayer, showBatch, showLines } from '../layers';
import { release } from '../models';
import { WalkStage } from '../walk/walking';
import { explodeOffset, type ExplodeSpec, MAX_PCT, normSpec, type Part, type PartBatch, splitForExplode, storeySteps } from './explode';

/**
 * What a layer was before it was pulled apart, and what was made for it since. An entry exists for
 * as long as the layer is pulled, even if nothing had to be cut, and join needs it to restore the
 * layer.
 */
interface Apart {
  meshes: BatchMesh[]; // of the layer as it was
  edges: EdgeLines[];
  box: Box3;
  pieces: BatchMesh[]; // cut out of them
  pieceEdges: EdgeLines[];
  /**
   * Edge pieces list all batches of their storey, so their part can't be read from a batch and is
   * kept here.
   */
  partOf: Map<EdgeLines, Part>;
  steps: Map<number, number>;
  whole: boolean; // its edges are still on their way, so nothing is cut yet
}

/**
 * Batches that were not cut have no part and move with their storey alone.
 */
const partOf = (batch: ModelBatch): Part => (batch as Partial<PartBatch>).part ?? '';

/**
 * Each layer goes through pull, which cuts it, fit, which widens its box, and shift, which moves
 * it; join undoes all three. The overrides join a layer before the base class disposes of it or
 * replaces its batches, and then run setExplode again, which pulls whatever has no entry in apart.
 */
export class ExplodeStage extends WalkStage {
  private spec: ExplodeSpec | null = null;
  private spread = '';
  private readonly models = new Map<number, LoadedModel>();
  private readonly apart = new Map<number, Apart>();
  /// Metres of one unit in which a model's storeys state their elevations.
  elevationUnit: (mi: number) => number = () => 1;

  /// Pulls the models apart, or ends that.
  setExplode(spec: Partial<ExplodeSpec> | null): void {
    const next = spec && normSpec(spec);
    // A percentage that rounds to 0 ends the view just as null does: 0.04 becomes 0.
    this.spec = next?.pct ? next : null;
    if (!this.spec) {
      for (const layer of this.layers.values()) this.join(layer);
      this.shifts.clear();
      this.relist();
      this.renewShadows();
      return this.render();
    }
    const { gap, wallOut, walls } = this.spec;
    // The percentage is left out because boxes are fitted for the full spread. Changing it alone
    // therefore skips cutting and fitting and only moves the pieces.
    const spread = [gap, wallOut, walls].join();
    const fresh = [...this.layers.values()].filter((layer) => !this.apart.has(layer.mi));
    for (const layer of fresh) this.pull(layer);
    if (fresh.length || spread !== this.spread) {
      this.spread = spread;
      for (const layer of this.layers.values()) this.fit(layer);
      this.relist();
    }
    this.shift();
  }

  override setModel(model: LoadedModel, mi = Math.floor(model.keyBase / KEY_SPAN), markers?: ModelBatch[]): ModelLayer {
    // Kept even while nothing is exploded, since a later pull reads the storeys and classes from
    // here.
    this.models.set(mi, model);
    const layer = super.setModel(model, mi, markers);
    if (this.spec) this.setExplode(this.spec);
    return layer;
  }

  override removeModel(mi: number): void {
    super.removeModel(mi);
    this.models.delete(mi);
  }

  override disposeLayer(layer: ModelLayer): void {
    // Besides freeing the pieces, this drops the entry in apart; if it stayed, a later layer with
    // the same index would count as pulled already and never be cut.
    this.join(layer);
    super.disposeLayer(layer);
  }

  override replaceBatches(...change: Parameters<WalkStage['replaceBatches']>): ModelBatch[] {
    const layer = this.layers.get(change[0]);
    // The base class has to find the layer's own meshes, not the pieces. Joining also makes the
    // layer count as fresh, so setExplode cuts the new batches.
    if (layer) this.join(layer);
    const batches = super.replaceBatches(...change);
    if (this.spec) this.setExplode(this.spec);
    return batches;
  }

  override async fillEdges(layer: ModelLayer): Promise<void> {
    await super.fillEdges(layer);
    // Looked up after the wait, as the view may have ended or changed meanwhile. A layer that is
    // already cut has whole unset and is left alone.
    if (!this.spec || !layer.edgesReady || !this.apart.get(layer.mi)?.whole) return;
    this.join(layer);
    this.setExplode(this.spec);
  }

  /// Cuts roof and outer walls out of a layer.
  private pull(layer: ModelLayer): void {
    const model = this.models.get(layer.mi);
    const { meshes, edges, box, group } = layer;
    const whole = !model || !layer.edgesReady;
    const unit = this.elevationUnit(layer.mi);
    // Steps compare elevations with limits in metres, so they are converted first. Without storeys
    // the map is empty and everything stays at step 0.
    const steps = storeySteps((model?.storeys ?? []).map(({ id, elevation = 0 }) => ({ id, elevation: elevation * unit })));
    const own: Apart = { meshes, edges, box, pieces: [], pieceEdges: [], partOf: new Map(), steps, whole };
    this.apart.set(layer.mi, own);
    // Such a layer still moves storey by storey, with roof and walls in place; fillEdges pulls it
    // again once its edges are there.
    if (whole) return;
    const split = splitForExplode(layer.batches, model.classOf, model.keyBase);
    const made = split.filter((batch): batch is PartBatch => 'part' in batch);
    if (!made.length) return;
    // Batches that need no cutting come back from splitForExplode as the same objects, so identity
    // tells which ones were replaced.
    const stays = new Set(split);
    const cut = new Set(layer.batches.filter((batch) => !stays.has(batch)));

    const more = this.makeLayer(made, layer.mi, []);
    // Only the meshes of this helper layer are wanted; the edges are divided from the existing
    // ones below.
    for (const lines of more.edges) freeObject(lines);
    own.pieces = more.meshes;
    // Taken out of the scene but not freed, because join puts these same meshes back. The lists
    // are replaced rather than changed, so the ones held in own stay as they were.
    for (const mesh of meshes) if (cut.has(mesh.userData.batch)) mesh.removeFromParent();
    group.add(...own.pieces);
    layer.meshes = [...meshes.filter((mesh) => !cut.has(mesh.userData.batch)), ...own.pieces];

    const partOfKey = new Map<number, Part>();
    for (const batch of made) if (batch.part) for (const key of batch.elems.ids) partOfKey.set(key, batch.part);
    layer.edges = edges.flatMap((lines) => {
      const { batches, edges: found } = lines.userData;
      if (!found || !batches.some((batch) => cut.has(batch))) return [lines];
      lines.removeFromParent();
      const [{ storey, space }] = batches;
      // All batches of one edge object share storey and space. The pieces get that storey's new
      // batches, and shift reads the storey from the first of them.
      const now = split.filter((batch) => batch.storey === storey && batch.space === space);
      return edgesByPart(found, partOfKey).map(([part, some]) => {
        const piece = edgeLines(now, lines.material);
        piece.renderOrder = lines.renderOrder;
        fillLines(piece, some, []);
        own.partOf.set(piece, part);
        own.pieceEdges.push(piece);
        group.add(piece);
        return piece;
      });
    });
    this.follow(layer);
  }

  /// Puts a layer together again.
  private join(layer: ModelLayer): void {
    const own = this.apart.get(layer.mi);
    if (!own) return;
    this.apart.delete(layer.mi);
    for (const mesh of own.pieces) {
      release(mesh);
      mesh.removeFromParent();
    }
    for (const lines of own.pieceEdges) {
      freeObject(lines);
      lines.removeFromParent();
    }
    layer.group.add(...own.meshes, ...own.edges);
    Object.assign(layer, { meshes: own.meshes, edges: own.edges, box: own.box });
    // Takes back the translation that shift wrote into the matrices.
    for (const object of [...own.meshes, ...own.edges]) object.matrix.identity();
    this.follow(layer);
  }

  /// Everything else that a layer keeps of its meshes.
  private follow(layer: ModelLayer): void {
    // Derived from layer.meshes, so pull and join must set that list before they call this.
    layer.spaceMeshes = layer.meshes.filter((mesh) => mesh.userData.space);
    layer.batches = layer.meshes.map((mesh) => mesh.userData.batch);
    for (const mesh of layer.meshes) showBatch(mesh, this.vis, 'all');
    for (const lines of layer.edges) showLines(lines, this.vis, 'all');
    this.paintLayer(layer);
    layer.group.updateMatrixWorld(true);
    void this.prepareHits(layer);
  }

  private offset({ steps }: Apart, storey: number, part: Part, spec: ExplodeSpec): [number, number, number] {
    // The 0 covers a model without storeys, where the maximum of nothing would be -Infinity. With
    // steps -1, 0, 1 and a gap of 3 the roof rises (1 + 1) * 3 = 6 at full spread.
    return explodeOffset(steps.get(storey), part, Math.max(0, ...steps.values()), spec);
  }

  /// Makes room in a layer's box for its full spread.
  private fit(layer: ModelLayer): void {
    const own = this.apart.get(layer.mi);
    if (!own) return;
    const full = { ...this.spec!, pct: MAX_PCT };
    // Starts from the saved box each time, so a smaller gap shrinks it again. Offsets grow in
    // proportion to the percentage, so a box holding both the start and the full spread holds the
    // places between as well.
    layer.box = own.box.clone();
    for (const { geometry, userData } of layer.meshes) {
      const { batch, space } = userData;
      if (!space && geometry.boundingBox) layer.box.union(geometry.boundingBox.clone().translate(new Vector3(...this.offset(own, batch.storey, partOf(batch), full))));
    }
  }

  /// Moves every piece to its place.
  private shift(): void {
    this.shifts.clear();
    for (const layer of this.layers.values()) {
      const own = this.apart.get(layer.mi);
      if (!own) continue;
      for (const mesh of layer.meshes) {
        const { batch } = mesh.userData;
        const offset = this.offset(own, batch.storey, partOf(batch), this.spec!);
        this.shifts.set(batch, offset);
        // Sets the whole offset rather than adding to the last one, so repeated calls don't add
        // up.
        mesh.matrix.makeTranslation(...offset);
      }
      for (const lines of layer.edges) lines.matrix.makeTranslation(...this.offset(own, lines.userData.batches[0].storey, own.partOf.get(lines) ?? '', this.spec!));
      // The matrices were written directly, so the world matrices are renewed before the selection
      // is drawn, as highlights copy them.
      layer.group.updateMatrixWorld(true);
    }
    this.lastFace = null;
    this.showSelection();
    if (this.clip.length) this.updateCaps();
    this.renewShadows();
    this.render();
  }
}

/// The edges of a storey, apart for each part that moves by itself.
function edgesByPart({ ids, s0, sn, positions }: BatchEdges, partOfKey: ReadonlyMap<number, Part>): [Part, BatchEdges][] {
  const runs = new Map<Part, number[]>();
  ids.forEach((key, run) => {
    // Keys without an entry belong to elements that stay with their storey.
    const part = partOfKey.get(key) ?? '';
    const own = runs.get(part);
    if (own) own.push(run);
    else runs.set(part, [run]);
  });
  return [...runs].map(([part, own]) => {
    // s0 and sn count segments, each of two corners or 6 numbers. Two runs of 4 and 2 segments get
    // s0 of 0 and 4 and fill 36 numbers.
    const made = { positions: new Float32Array(own.reduce((sum, run) => sum + sn[run], 0) * 6), ids: Uint32Array.from(own, (run) => ids[run]), s0: new Uint32Array(own.length), sn: Uint32Array.from(own, (run) => sn[run]) };
    let at = 0;
    own.forEach((run, i) => {
      made.s0[i] = at;
      made.positions.set(positions.subarray(s0[run] * 6, (s0[run] + sn[run]) * 6), at * 6);
      at += sn[run];
    });
    return [part, made];
  });
}
