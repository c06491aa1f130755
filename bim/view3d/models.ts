/// The open models in the scene: one layer each, made from its display batches, and what of them is shown.
/// Edge lines are filled in once a model is up, batch by batch, between frames.

import { Box3, BufferAttribute, BufferGeometry, Color, DoubleSide, Group, LineSegments, type Material, Matrix4, type PerspectiveCamera, Mesh, MeshDepthMaterial, Vector3, WebGLRenderTarget } from 'three';
import { boundsMapOf, boundsOf, type Box, byKey } from '../model/bounds';
import { creaseAngle } from '../ifc/geometry/cuts/crease';
import { type BatchEdges, batchEdgesAsync, joinEdges } from '../model/edges';
import { KEY_SPAN, type LoadedModel, type ModelBatch } from '../model/types';
import type { Rgba } from '../ifc/meshes';
import { Visibility } from '../model/visibility';
import { ClipStage } from './clipping';
import { type BatchMesh, batchMesh, type EdgeLines, edgeLines, type EdgePart, fillLines, freeObject, type ModelLayer, showBatch, showLines, takeRuns, trimLines } from './layers';
import { edgeMaterial, faceMaterial, ghostMaterial, SPACE } from './materials';
import { Specks } from './specks';
import { PLOT } from './stage';
import { isDark } from './theme';

export type DisplayMode = 'shaded' | 'edges' | 'wireframe';

const EDGE_FRAME = 250; // ms until a first frame shows the edges that have come; each next one waits twice as long
const SLICE = 12; // ms of work between two pauses
const STEP = 6; // ms, while a model that was read waits to be shown
const SEND = 4e6; // bytes of a new model that go to the graphics card with one frame
const EDGE = 'edge '; // begins the names of the lines' materials
const WIRE_FACES = 0.05; // what "wireframe" leaves of the faces, so that nothing is empty before its edges come

export class ModelStage extends ClipStage {
  readonly layers = new Map<number, ModelLayer>();
  readonly matrices = new Map<number, Matrix4>();
  readonly hiddenModels = new Set<number>();
  readonly vis = new Visibility();
  /// How far the exploded view moves a batch, in its model's own space.
  readonly shifts = new Map<ModelBatch, [number, number, number]>();

  // over all layers; `relist` renews them
  meshes: BatchMesh[] = [];
  edges: EdgeLines[] = [];
  spaceMeshes: BatchMesh[] = [];
  batches: ModelBatch[] = [];
  markers: BatchMesh[] = [];
  markerLines: EdgeLines[] = [];
  edgesAvailable = false;

  displayMode: DisplayMode = 'edges';
  spacesOn = false;
  /// Changes when another document takes the place of the one shown; 0 without any.
  docTag = 0;

  onEdgesReady?: (layer: ModelLayer) => void;

  protected readonly shadowMaterial = this.clipped(new MeshDepthMaterial({ side: DoubleSide }));
  /// What of a large new model is still to be sent to the graphics card, and not drawn before.
  protected readonly coming = new Map<BatchMesh, ModelLayer>();
  private documents = 0;
  private readonly specks = new Specks();

  /// Lets the driver translate the shaders of models while the first file is still being read. They stay as long as the
  /// materials that asked for them.
  protected warmUp(): void {
    const made = (...names: string[]) => {
      const geometry = new BufferGeometry();
      for (const name of names) geometry.setAttribute(name, new BufferAttribute(new Float32Array(3), 3));
      return geometry;
    };
    const [plain, tinted] = [made('position', 'normal'), made('position', 'normal', 'color')];
    const face = (color: Rgba, colored = false) => new Mesh(colored ? tinted : plain, this.clipped(faceMaterial(color, colored)));
    const lines = new LineSegments(made('position'), this.clipped(edgeMaterial(this.colors.edge, 0.8, this.edgePixels)));
    this.warm.add(face([1, 1, 1, 1]), face([1, 1, 1, 0.5]), face([1, 1, 1, 1], true), lines);
    const { renderer } = this;
    renderer.compile(this.warm, this.camera, this.scene);
    // shadows are drawn into a picture of their own, for which the driver has other shaders
    const picture = new WebGLRenderTarget(1, 1);
    renderer.setRenderTarget(picture);
    renderer.compile(new Mesh(plain, this.shadowMaterial), this.camera, this.scene);
    renderer.setRenderTarget(null);
    picture.dispose();
    // asked for while frames are drawn, the places of the shaders' values would have to wait for those
    if (!renderer.extensions.has('KHR_parallel_shader_compile')) return;
    void renderer.compileAsync(this.warm, this.camera, this.scene).then(() => {
      for (const program of renderer.info.programs ?? []) {
        program.getUniforms();
        program.getAttributes();
      }
    });
  }
  private readonly warm = new Group();

  get edgesOn(): boolean {
    return this.displayMode === 'edges';
  }

  /// Makes ready what `setModel` needs of a large model, in steps between which the page can draw.
  async prepare({ batches, keyBase }: LoadedModel, mi = Math.floor(keyBase / KEY_SPAN)): Promise<void> {
    const steps = this.layerSteps(batches, mi, [], new Map());
    let since = performance.now();
    for (let step = steps.next(); ; step = steps.next()) {
      if (step.done) {
        this.prepared.set(batches, step.value);
        return turn();
      }
      if (performance.now() - since < STEP) continue;
      await turn();
      since = performance.now();
    }
  }
  private readonly prepared = new WeakMap<readonly ModelBatch[], ModelLayer>();

  /// Shows a loaded model in place of the one that had its index. `markers` are weld markers.
  setModel(model: LoadedModel, mi = Math.floor(model.keyBase / KEY_SPAN), markers: ModelBatch[] = []): ModelLayer {
    const before = this.layers.get(mi);
    if (!this.layers.size) this.docTag = ++this.documents;
    if (before) this.disposeLayer(before);
    this.layers.delete(mi);
    const ready = markers.length ? undefined : this.prepared.get(model.batches);
    const layer = ready?.mi === mi ? ready : this.makeLayer(model.batches, mi, markers);
    this.prepared.delete(model.batches);
    if (before) layer.hiddenStoreys = before.hiddenStoreys;
    layer.classAt = (key) => model.classOf.get(key - model.keyBase);
    this.layers.set(mi, layer);
    const matrix = this.matrices.get(mi);
    if (matrix) layer.group.matrix.copy(matrix);
    layer.group.visible = !this.hiddenModels.has(mi);
    this.root.add(layer.group);
    layer.group.updateMatrixWorld(true);
    for (const mesh of [...layer.meshes, ...layer.markers]) showBatch(mesh, this.vis, 'all');
    if (layer.meshes.reduce((sum, mesh) => sum + weightOf(mesh), 0) > 2 * SEND) for (const mesh of layer.meshes) this.coming.set(mesh, layer);
    this.relist();
    this.renewShadows();
    void this.fillEdges(layer);
    return layer;
  }

  constructor(host: HTMLElement) {
    super(host);
    this.scene.add(this.specks.points);
  }

  override dispose(): void {
    this.specks.dispose();
    super.dispose();
  }

  override draw(force = false): void {
    if (this.coming.size) this.sendNext(force);
    this.specks.follow(this.camera.position.distanceTo(this.controls.target));
    super.draw(force);
  }

  override drawImmersed(head: PerspectiveCamera): void {
    if (this.coming.size) this.sendNext(false);
    super.drawImmersed(head);
  }

  /// Sends the next batches of a new model, so that no single frame waits for all of them.
  private sendNext(all: boolean): void {
    let bytes = 0;
    for (const [mesh, layer] of this.coming) {
      if (bytes > SEND && !all) break;
      this.coming.delete(mesh);
      if (mesh.userData.dead) continue;
      bytes += weightOf(mesh);
      mesh.visible = this.shows(layer, mesh.userData.batch);
    }
    if (this.coming.size) return this.render();
    this.renewShadows();
    this.allSent();
  }

  protected allSent(): void {}

  /// Takes one model out of the scene.
  removeModel(mi: number): void {
    const layer = this.layers.get(mi);
    if (!layer) return;
    this.disposeLayer(layer);
    this.layers.delete(mi);
    this.matrices.delete(mi);
    this.hiddenModels.delete(mi);
    if (!this.layers.size) this.docTag = 0;
    this.relist();
    this.renewShadows();
  }

  /// Draws changed elements anew without touching the rest of their model: what the batches hold of `keys` is
  /// blanked where it lies, the batches `gone` go, and `made` come. Gives the batches that draw the model now.
  replaceBatches(mi: number, keys: ReadonlySet<number>, gone: ReadonlySet<ModelBatch>, made: ModelBatch[]): ModelBatch[] {
    const layer = this.layers.get(mi);
    if (!layer) return made;
    const [stays, goes]: BatchMesh[][] = [[], []];
    for (const mesh of layer.meshes) (!gone.has(mesh.userData.batch) && takeRuns(mesh, keys, this.vis) ? stays : goes).push(mesh);
    for (const mesh of goes) {
      release(mesh);
      mesh.removeFromParent();
      this.shifts.delete(mesh.userData.batch);
    }
    const more = made.length ? this.makeLayer(made, mi, []) : null;
    if (more) {
      layer.group.add(...more.meshes, ...more.edges);
      layer.edges = [...layer.edges, ...more.edges];
      layer.edgeJobs = more.edgeJobs;
      for (const mesh of more.meshes) showBatch(mesh, this.vis, 'all');
    }
    layer.meshes = [...stays, ...(more?.meshes ?? [])];
    layer.box = boxRound(layer.meshes);
    layer.spaceMeshes = layer.meshes.filter((mesh) => mesh.userData.space);
    layer.batches = layer.meshes.map((mesh) => mesh.userData.batch);
    layer.group.updateMatrixWorld(true);
    this.relist();
    this.applyVisibility();
    this.renewShadows();
    void this.fillEdges(layer);
    return layer.batches;
  }

  /// Makes a layer, or more of the one that is there: new batches share its materials.
  protected makeLayer(batches: ModelBatch[], mi: number, markers: ModelBatch[]): ModelLayer {
    const steps = this.layerSteps(batches, mi, markers, this.layers.get(mi)?.materials ?? new Map());
    for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
  }

  /// It can rest after each batch.
  private *layerSteps(batches: ModelBatch[], mi: number, markerBatches: ModelBatch[], materials: ModelLayer['materials']): Generator<void, ModelLayer> {
    const group = new Group();
    group.name = `model ${mi}`;
    group.matrixAutoUpdate = false;

    const ghost = this.shared(materials, 'ghost', () => ghostMaterial(this.colors.cap));
    const lineMaterials = [0.8, 0.16].map((opacity) => this.shared(materials, `${EDGE}${opacity}`, () => edgeMaterial(this.colors.edge, opacity, this.edgePixels)));
    const jobs: ModelLayer['edgeJobs'] = [];
    const meshOf = (marker: boolean) => (batch: ModelBatch) => {
      const color = batch.space ? SPACE : batch.color;
      const mesh = batchMesh(batch, [this.paintOf(materials, color), ghost], marker);
      const clear = color[3] < 0.999;
      mesh.castShadow = !clear;
      mesh.receiveShadow = !batch.space;
      mesh.customDepthMaterial = this.shadowMaterial;
      // edge lines come between what is solid and what is clear, so that they are seen through glass
      mesh.renderOrder = clear ? 2 : 0;
      group.add(mesh);
      return mesh;
    };
    const linesOf = (list: ModelBatch[]) => {
      const lines = edgeLines(list, lineMaterials);
      lines.renderOrder = 1;
      jobs.push(lines);
      group.add(lines);
      return lines;
    };
    const meshes: BatchMesh[] = [];
    for (const batch of batches) {
      meshes.push(meshOf(false)(batch));
      yield;
    }
    const markers = markerBatches.map(meshOf(true));
    const storeys = new Map<string, ModelBatch[]>();
    for (const batch of batches) {
      const name = `${batch.storey} ${batch.space}`;
      const list = storeys.get(name);
      if (list) list.push(batch);
      else storeys.set(name, [batch]);
    }
    const edges: EdgeLines[] = [];
    for (const list of storeys.values()) {
      edges.push(linesOf(list));
      yield;
    }
    return {
      mi,
      group,
      meshes,
      edges,
      spaceMeshes: meshes.filter((mesh) => mesh.userData.space),
      batches,
      markers,
      markerLines: markerBatches.length ? [linesOf(markerBatches)] : [],
      box: boxRound(meshes),
      edgeJobs: jobs,
      edgesReady: false,
      seeThrough: 0,
      hiddenStoreys: new Set(),
      classAt: () => undefined,
      materials,
    };
  }

  /// Drawing many batches is quick when they share their material.
  protected paintOf(materials: ModelLayer['materials'], color: Rgba, tinted = false): Material {
    return this.shared(materials, tinted ? `tinted ${color[3]}` : color.join(), () => faceMaterial(color, tinted));
  }

  private shared(materials: ModelLayer['materials'], name: string, make: () => Material): Material {
    let material = materials.get(name);
    if (!material) materials.set(name, (material = this.clipped(make())));
    return material;
  }

  /// Frees a layer. Late edges and picking trees find that it is no longer in `layers`, or its meshes dead.
  disposeLayer(layer: ModelLayer): void {
    for (const mesh of [...layer.meshes, ...layer.markers]) release(mesh);
    for (const lines of [...layer.edges, ...layer.markerLines]) freeObject(lines);
    for (const material of layer.materials.values()) material.dispose();
    layer.group.removeFromParent();
  }

  /// Renews the lists over all layers, what is shown of them, and the scene box.
  relist(): void {
    const layers = [...this.layers.values()];
    for (const layer of layers) this.trimEdges(layer);
    this.meshes = layers.flatMap((layer) => layer.meshes);
    this.edges = layers.flatMap((layer) => layer.edges);
    this.spaceMeshes = layers.flatMap((layer) => layer.spaceMeshes);
    this.batches = layers.flatMap((layer) => layer.batches);
    this.markers = layers.flatMap((layer) => layer.markers);
    this.markerLines = layers.flatMap((layer) => layer.markerLines);
    this.edgesAvailable = this.edges.length > 0;
    this.applyDisplayMode();

    const shown = layers.filter((layer) => layer.group.visible);
    this.box.makeEmpty();
    const add = (box: Box3 | null | undefined, matrix: Matrix4) => {
      if (box && !box.isEmpty()) this.box.union(box.clone().applyMatrix4(matrix));
    };
    for (const layer of shown) add(layer.box, layer.group.matrix);
    if (this.box.isEmpty()) {
      for (const layer of shown) {
        for (const mesh of [...layer.spaceMeshes, ...layer.markers]) add(mesh.geometry.boundingBox, layer.group.matrix);
      }
    }
    for (const extra of this.extraBoxes) add(extra(), new Matrix4());
    this.specks.fit(layers, this.box, this.vis);
    this.ground.fit(this.box.isEmpty() && shown.length ? PLOT : this.box);
    this.aimSun();
  }

  /// Edge lines follow the batches that an edit changed or took away.
  private trimEdges(layer: ModelLayer): void {
    const batches = new Set(layer.batches);
    layer.edges = layer.edges.filter((lines) => {
      trimLines(lines, batches);
      if (lines.userData.batches.some((batch) => batches.has(batch))) return true;
      freeObject(lines);
      lines.removeFromParent();
      return false;
    });
  }

  async fillEdges(layer: ModelLayer): Promise<void> {
    const jobs = layer.edgeJobs;
    layer.edgeJobs = null;
    if (!jobs) return;
    const alive = () => this.layers.get(layer.mi) === layer;
    layer.edgesReady = false;
    await turn();
    let nextFrame = performance.now() + EDGE_FRAME;
    let wait = EDGE_FRAME;
    let slice = performance.now();
    const pause = async () => {
      await turn();
      slice = performance.now();
    };
    for (const lines of jobs) {
      if (!lines.parent) continue;
      const found: BatchEdges[] = [];
      const parts: EdgePart[] = [];
      let runs = 0;
      for (const batch of lines.userData.batches) {
        const { elems } = batch;
        // many small batches share a slice
        if (performance.now() - slice > SLICE) await pause();
        if (!alive()) return;
        const edges = await batchEdgesAsync(batch, (key) => creaseAngle(layer.classAt(key)), { sliceMs: SLICE, yieldFn: pause, alive });
        if (!edges || !alive()) return;
        found.push(edges);
        parts.push({ batch, elems, from: runs, to: (runs += edges.ids.length) });
      }
      const edges = joinEdges(found);
      byKey(edges.ids);
      fillLines(lines, edges, parts);
      trimLines(lines, new Set([...layer.batches, ...layer.markers.map((mesh) => mesh.userData.batch)]));
      showLines(lines, this.vis, 'all');
      if (performance.now() < nextFrame) continue;
      wait *= 2;
      nextFrame = performance.now() + wait;
      this.applyDisplayMode();
      this.render();
    }
    layer.edgesReady = true;
    this.applyDisplayMode();
    this.applyVisibility(false);
    this.render();
    this.onEdgesReady?.(layer);
  }

  /// Shows the visibility state `vis`. What did not change since the last call costs nothing.
  applyVisibility(draw = true): void {
    const changed = this.vis.takeChanged();
    if (changed === 'all' || changed.size) {
      for (const mesh of this.meshes) showBatch(mesh, this.vis, changed);
      for (const mesh of this.markers) showBatch(mesh, this.vis, changed);
      for (const lines of this.edges) showLines(lines, this.vis, changed);
      for (const lines of this.markerLines) showLines(lines, this.vis, changed);
      if (changed === 'all') this.specks.fit([...this.layers.values()], this.box, this.vis);
      else this.specks.change(changed, this.vis);
      this.renewShadows();
    }
    if (draw) this.render();
  }

  setModelVisible(mi: number, shown: boolean): void {
    if (shown) this.hiddenModels.delete(mi);
    else this.hiddenModels.add(mi);
    const layer = this.layers.get(mi);
    if (!layer || layer.group.visible === shown) return;
    layer.group.visible = shown;
    this.relist();
  }

  setStoreyVisible(storey: number, shown: boolean, mi = 0): void {
    const layer = this.layers.get(mi);
    if (!layer) return;
    if (shown) layer.hiddenStoreys.delete(storey);
    else layer.hiddenStoreys.add(storey);
    this.applyDisplayMode();
    this.renewShadows();
  }

  setSpacesVisible(on: boolean): void {
    this.spacesOn = on;
    this.applyDisplayMode();
    this.render();
  }

  /// Where a model is drawn: 16 numbers column by column, or nothing when it was not moved.
  modelMatrix(mi: number): number[] | undefined {
    return this.matrices.get(mi)?.toArray();
  }

  placeModel(mi: number, matrix: Matrix4 | readonly number[] | null): void {
    const made = matrix && (matrix instanceof Matrix4 ? matrix.clone() : new Matrix4().fromArray(matrix));
    if (made) this.matrices.set(mi, made);
    else this.matrices.delete(mi);
    const layer = this.layers.get(mi);
    if (!layer) return;
    layer.group.matrix.copy(made ?? new Matrix4());
    layer.group.updateMatrixWorld(true);
    this.relist();
  }

  private shows({ hiddenStoreys }: ModelLayer, batch: ModelBatch): boolean {
    return !hiddenStoreys.has(batch.storey) && (!batch.space || this.spacesOn);
  }

  protected get drawsEdges(): boolean {
    return this.displayMode !== 'shaded';
  }

  /// Where lines are all there is, they have to stand out from the page.
  private paintEdges(): void {
    const { bg, ink, edge } = this.colors;
    // at night the page is dark, whatever its colours
    const out = isDark({ bg: this.moodBg ?? bg }) === isDark({ bg }) ? ink : bg;
    const color = this.displayMode === 'wireframe' ? out : edge;
    for (const lines of [...this.edges, ...this.markerLines]) {
      for (const material of lines.material) (material as Material & { color: Color }).color.copy(color);
    }
  }

  /// Brings what is drawn of each object in line with display mode, storeys and spaces.
  protected applyDisplayMode(): void {
    for (const layer of this.layers.values()) {
      for (const mesh of [...layer.meshes, ...layer.markers]) mesh.visible = !this.coming.has(mesh) && this.shows(layer, mesh.userData.batch);
      for (const lines of [...layer.edges, ...layer.markerLines]) {
        lines.visible = this.drawsEdges && !!lines.userData.edges && this.shows(layer, lines.userData.batches[0]);
      }
      this.dress(layer);
    }
    this.paintEdges();
  }

  /// Gives the materials of a layer the opacity that its see-through share and the display mode ask for.
  protected dress(layer: ModelLayer): void {
    const faces = this.displayMode === 'wireframe' ? WIRE_FACES : 1;
    for (const [name, each] of layer.materials) {
      const own = ownOf(each);
      const share = (1 - layer.seeThrough) * (name.startsWith(EDGE) ? 1 : faces);
      const transparent = own.transparent || share < 1;
      if (each.transparent !== transparent) each.needsUpdate = true;
      each.transparent = transparent;
      each.opacity = own.opacity * share;
      each.depthWrite = own.depthWrite && share === 1;
    }
  }

  protected override applyLight(): void {
    super.applyLight();
    this.paintEdges();
  }

  override applyTheme(): void {
    super.applyTheme();
    this.specks.paint(this.colors.ink);
    for (const mesh of [...this.meshes, ...this.markers]) (mesh.material[1] as Material & { color: Color }).color.copy(this.colors.cap);
  }

  allKeys(): number[] {
    const keys = new Set<number>();
    for (const batch of this.batches) for (const key of batch.elems.ids) keys.add(key);
    return [...keys];
  }

  /// The box round elements where they are drawn, over all models.
  keyBounds(keys: Iterable<number>): Box | null {
    const wanted = new Set(keys);
    const all = new Box3();
    this.eachBatch((batch, carry) => {
      const box = boundsOf([batch], wanted);
      if (box) all.union(carry(box));
    });
    return all.isEmpty() ? null : plainBox(all);
  }

  keyBoundsMap(keys: Iterable<number>): Map<number, Box> {
    const wanted = new Set(keys);
    const boxes = new Map<number, Box3>();
    this.eachBatch((batch, carry) => {
      for (const [key, box] of boundsMapOf([batch], wanted)) {
        const carried = carry(box);
        boxes.set(key, boxes.get(key)?.union(carried) ?? carried);
      }
    });
    return new Map([...boxes].map(([key, box]) => [key, plainBox(box)]));
  }

  frameKeys(keys: Iterable<number>): boolean {
    return this.frameBounds(this.keyBounds(keys));
  }

  private eachBatch(visit: (batch: ModelBatch, carry: (box: Box) => Box3) => void): void {
    for (const layer of this.layers.values()) {
      for (const batch of [...layer.batches, ...layer.markers.map((mesh) => mesh.userData.batch)]) {
        const shift = new Vector3().fromArray(this.shifts.get(batch) ?? [0, 0, 0]);
        visit(batch, ({ min, max }) =>
          new Box3(new Vector3().fromArray(min), new Vector3().fromArray(max)).translate(shift).applyMatrix4(layer.group.matrix),
        );
      }
    }
  }
}

/// The box of the elements; spaces don't count.
function boxRound(meshes: readonly BatchMesh[]): Box3 {
  const box = new Box3();
  for (const { geometry, userData } of meshes) if (!userData.space) box.union(geometry.boundingBox!);
  return box;
}

/// Bytes that a mesh takes on the graphics card.
function weightOf({ userData: { batch } }: BatchMesh): number {
  return 2 * batch.positions.byteLength + batch.indices.byteLength;
}

/// Frees a mesh. A picking tree that comes for it later finds it dead.
export function release(mesh: BatchMesh): void {
  Object.assign(mesh.userData, { dead: true, treeWant: undefined, fullTree: undefined });
  freeObject(mesh);
}

/// A material's own drawing, as it was before anything made it see-through.
function ownOf(material: Material): Pick<Material, 'opacity' | 'transparent' | 'depthWrite'> {
  material.userData.own ??= { opacity: material.opacity, transparent: material.transparent, depthWrite: material.depthWrite };
  return material.userData.own;
}

function plainBox({ min, max }: Box3): Box {
  return { min: min.toArray(), max: max.toArray() };
}

/// A pause for the page. A page that draws no frames has nothing to wait for.
function turn(): Promise<void> | void {
  if (!document.hidden) return new Promise((resolve) => setTimeout(resolve));
}
