/// A file appears while it opens: the pieces that the geometry workers send are merged into one mesh a
/// frame, and the camera keeps what has arrived in view until the person moves it. Where frames are slow, they are
/// drawn rarely, so that most of the time is left to opening the file.

import { Box3, BufferAttribute, BufferGeometry, Color, DoubleSide, Group, Mesh, MeshLambertMaterial, Sphere, SRGBColorSpace, Vector3 } from 'three';
import type { LoadedModel, ModelBatch } from '../model/types';
import type { Piece } from '../ifc/meshes';
import type { ModelLayer } from './layers';
import { toned } from './materials';
import { ModelStage } from './models';

export interface PreviewState {
  group: Group;
  mat: MeshLambertMaterial;
  box: Box3; // of what has arrived
  fitted: Box3; // what the camera was last fitted to
  moved: boolean; // the person moved the camera
  queue: Piece[][];
  raf: number;
  wait: ReturnType<typeof setTimeout> | undefined; // for the next merge, after a slow frame
}

const QUICK = 34; // ms: a frame that takes no longer needs no rest
const REST = 4; // times as long as a slow frame took, nothing is merged
const LONGEST = 400; // ms

export class PreviewStage extends ModelStage {
  preview: PreviewState | null = null;
  /// Elements shown so far.
  previewCount = 0;
  previewWhole = false; // the pieces are those of the whole file now, not of its beginning

  private readonly previewMoved = () => {
    if (this.preview) this.preview.moved = true;
  };

  /// Clears the scene for a file that takes its place.
  /// The preview that shows now, to tell whether it is still the same one.
  get previewing(): object | null {
    return this.preview;
  }

  previewStart(): void {
    this.previewEnd();
    for (const layer of this.layers.values()) this.disposeLayer(layer);
    this.layers.clear();
    this.matrices.clear();
    this.hiddenModels.clear();
    this.docTag = 0;
    this.relist();
    const group = new Group();
    group.name = 'preview';
    this.root.add(group);
    const mat = this.clipped(toned(new MeshLambertMaterial({ vertexColors: true, side: DoubleSide })));
    this.preview = { group, mat, box: new Box3(), fitted: new Box3(), moved: false, queue: [], raf: 0, wait: undefined };
    this.previewCount = 0;
    this.previewWhole = false;
    this.controls.addEventListener('start', this.previewMoved);
    this.render();
  }

  previewPieces(pieces: Piece[]): void {
    const { preview } = this;
    if (!preview) return;
    preview.queue.push(pieces);
    this.mergeSoon(preview);
  }

  private mergeSoon(preview: PreviewState): void {
    if (preview.wait === undefined) preview.raf ||= requestAnimationFrame(() => this.mergePieces(preview));
  }

  /// Sees how long the frame takes that is asked for now, and rests accordingly.
  private restAfter(preview: PreviewState): void {
    const start = performance.now();
    const rest = (ms: number) => {
      preview.wait = setTimeout(() => {
        preview.wait = undefined;
        if (preview.queue.length) this.mergeSoon(preview);
      }, ms);
    };
    rest(LONGEST);
    // the second frame from now begins when the first has been drawn
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        if (this.preview !== preview) return;
        clearTimeout(preview.wait);
        const took = performance.now() - start;
        rest(took > QUICK ? Math.min(took * REST, LONGEST) : 0);
      }),
    );
  }

  /// Takes no more pieces. What there is stays until the finished model is drawn.
  private stopMerging(): void {
    const { preview } = this;
    if (!preview) return;
    preview.queue = [];
    cancelAnimationFrame(preview.raf);
    clearTimeout(preview.wait);
  }

  protected override allSent(): void {
    this.previewEnd();
  }

  previewEnd(): void {
    const { preview } = this;
    if (!preview) return;
    this.stopMerging();
    this.preview = null;
    this.controls.removeEventListener('start', this.previewMoved);
    for (const mesh of preview.group.children as Mesh[]) mesh.geometry.dispose();
    preview.mat.dispose();
    preview.group.removeFromParent();
  }

  override setModel(model: LoadedModel, mi?: number, markers?: ModelBatch[]): ModelLayer {
    const { preview } = this;
    const first = !this.layers.size;
    const layer = super.setModel(model, mi, markers);
    if (this.coming.size) this.stopMerging();
    else this.previewEnd();
    // a first model is framed, unless the person already found a place to look from
    if (first && !preview?.moved) this.view('iso');
    return layer;
  }

  private mergePieces(preview: PreviewState): void {
    preview.raf = 0;
    if (this.preview !== preview) return;
    // spaces are hidden at first, so they are not shown here either
    const pieces = preview.queue.flatMap((group) => group.filter(({ pass }) => pass === 0));
    preview.queue = [];
    if (!pieces.length) return;

    let vertices = 0;
    let corners = 0;
    for (const { pos, idx } of pieces) {
      vertices += pos.length / 3;
      corners += idx.length;
    }
    const positions = new Float32Array(vertices * 3);
    const normals = new Float32Array(vertices * 3);
    const colors = new Uint16Array(vertices * 3);
    const index = new Uint32Array(corners);
    const tint = new Color();
    let [x0, y0, z0, x1, y1, z1] = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
    let vertex = 0;
    let corner = 0;
    for (const { color, pos, nrm, idx } of pieces) {
      positions.set(pos, vertex * 3);
      normals.set(nrm, vertex * 3);
      tint.setRGB(color[0], color[1], color[2], SRGBColorSpace);
      const [r, g, b] = [tint.r * 65535, tint.g * 65535, tint.b * 65535];
      for (let i = 0, to = vertex * 3; i < pos.length; i += 3, to += 3) {
        colors[to] = r;
        colors[to + 1] = g;
        colors[to + 2] = b;
        const [x, y, z] = [pos[i], pos[i + 1], pos[i + 2]];
        if (x < x0) x0 = x;
        if (x > x1) x1 = x;
        if (y < y0) y0 = y;
        if (y > y1) y1 = y;
        if (z < z0) z0 = z;
        if (z > z1) z1 = z;
      }
      for (let i = 0; i < idx.length; i++) index[corner + i] = idx[i] + vertex;
      vertex += pos.length / 3;
      corner += idx.length;
    }
    const geometry = new BufferGeometry();
    // both are needed when the arrays are gone already
    geometry.boundingBox = new Box3(new Vector3(x0, y0, z0), new Vector3(x1, y1, z1));
    geometry.boundingSphere = geometry.boundingBox.getBoundingSphere(new Sphere());
    const attributes = [new BufferAttribute(positions, 3), new BufferAttribute(normals, 3), new BufferAttribute(colors, 3, true), new BufferAttribute(index, 1)];
    geometry.setAttribute('position', attributes[0]).setAttribute('normal', attributes[1]).setAttribute('color', attributes[2]).setIndex(attributes[3]);
    // the graphics card has its own copy by then
    for (const attribute of attributes) attribute.onUpload(release);

    const mesh = new Mesh(geometry, preview.mat);
    mesh.matrixAutoUpdate = false;
    preview.group.add(mesh);
    preview.box.union(geometry.boundingBox);
    this.previewCount = Math.max(this.previewCount, ...pieces.map((piece) => piece.index + 1));
    this.followPreview(preview);
    this.render();
    this.restAfter(preview);
  }

  /// Fits the camera when what has arrived outgrew what it was last fitted to by a tenth.
  private followPreview({ box, fitted, moved }: PreviewState): void {
    this.box.copy(box);
    const size = (of: Box3) => (of.isEmpty() ? 0 : of.getSize(new Vector3()).length());
    if (moved || size(box) < size(fitted) * 1.1) return;
    fitted.copy(box);
    this.ground.fit(box);
    this.aimSun();
    this.view('iso');
  }
}

function release(this: BufferAttribute): void {
  (this as { array: unknown }).array = null;
}
