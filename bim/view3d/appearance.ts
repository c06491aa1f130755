/// How the models are dressed: the selection, colours laid over elements, see-through models, display modes
/// and looks. A colour set for an element lies over the look; the selection lies over both.

import { BufferAttribute, Color, SRGBColorSpace } from 'three';
import { eachRun } from '../model/bounds';
import { KEY_SPAN, type LoadedModel, type ModelBatch } from '../model/types';
import type { Rgba } from '../ifc/meshes';
import { Highlight } from './highlight';
import type { ModelLayer } from './layers';
import { cleanLook, type Look, PASS_LOOKS } from './look/looks3d';
import { LookPass } from './look/look-pass';
import { SPACE } from './materials';
import type { DisplayMode } from './models';
import { PreviewStage } from './preview';

/// What some looks paint everything solid with.
const PAINTS: Partial<Record<Look, Rgba>> = { clay: [0.86, 0.83, 0.78, 1], ink: [1, 1, 1, 1] };

const TOLD_ROOM = 0.7; // opacity of a room that has a colour

/// A moving view draws the looks of the pass only up to this many triangles.
export const TRI_BUDGET = 3_000_000;

export class LookStage extends PreviewStage {
  readonly selection = new Set<number>();
  colorMap: ReadonlyMap<number, string> | null = null;
  look: Look = 'shaded';
  lookDrawn: Look = 'shaded';
  pass: LookPass | null = null;

  onLookChange?: () => void;
  onLookFail?: () => void;

  protected readonly lit = new Highlight((material) => this.clipped(material));
  protected readonly under = new Highlight((material) => this.clipped(material), true);
  /// The element under the pointer.
  hovered: number | null = null;
  private also: number[] = [];
  private colored: ReadonlySet<number> = new Set();

  constructor(host: HTMLElement) {
    super(host);
    this.scene.add(this.lit.group, this.under.group);
  }

  override dispose(): void {
    this.lit.dispose();
    this.under.dispose();
    this.pass?.dispose();
    super.dispose();
  }

  /// The object that draws the selection.
  get highlight(): Highlight['group'] {
    return this.lit.group;
  }

  /// The one selected element, when it is one.
  get selected(): number | null {
    return this.selection.size === 1 ? [...this.selection][0] : null;
  }

  /// Selects elements. `also` are drawn with them without being selected: an element's parts.
  select(keys: Iterable<number> | number | null | undefined, also: Iterable<number> = []): void {
    this.selection.clear();
    for (const key of typeof keys === 'number' ? [keys] : (keys ?? [])) this.selection.add(key);
    this.also = [...also];
    this.showSelection();
    this.render();
  }

  /// Shows lightly what a click would take.
  hover(key: number | null): void {
    const found = key !== null && this.selection.has(key) ? null : key;
    if (found === this.hovered) return;
    this.hovered = found;
    this.under.show(new Set(found === null ? [] : [found]), this.vis, this.meshes, this.edges);
    this.render();
  }

  /// What is selected, with the parts that are drawn for it.
  get selectedWhole(): ReadonlySet<number> {
    return this.also.length ? new Set([...this.selection, ...this.also]) : this.selection;
  }

  protected showSelection(): void {
    this.hover(null);
    this.lit.show(this.selectedWhole, this.vis, [...this.meshes, ...this.markers], this.edges);
  }

  override previewStart(): void {
    this.selection.clear();
    this.also = [];
    super.previewStart();
  }

  override removeModel(mi: number): void {
    if (!this.layers.has(mi)) return;
    const stays = (key: number) => Math.floor(key / KEY_SPAN) !== mi;
    this.select([...this.selection].filter(stays), this.also.filter(stays));
    super.removeModel(mi);
  }

  override setModel(model: LoadedModel, mi?: number, markers?: ModelBatch[]): ModelLayer {
    const layer = super.setModel(model, mi, markers);
    if (this.colorMap || PAINTS[this.look]) this.paintLayer(layer);
    return layer;
  }

  override replaceBatches(...change: Parameters<PreviewStage['replaceBatches']>): ModelBatch[] {
    const batches = super.replaceBatches(...change);
    const layer = this.layers.get(change[0]);
    if (layer && (this.colorMap || PAINTS[this.look])) this.paintLayer(layer);
    return batches;
  }

  protected override applyDisplayMode(): void {
    super.applyDisplayMode();
    this.showSelection();
  }

  override applyVisibility(draw = true): void {
    super.applyVisibility(false);
    this.showSelection();
    if (draw) this.render();
  }

  override applyTheme(): void {
    super.applyTheme();
    this.lit.paint(this.colors.pick);
    this.under.paint(this.colors.pick);
  }

  /// Colours elements, by a map from element key to a colour as the page's styles write it.
  setColors(map: ReadonlyMap<number, string> | null | undefined): void {
    this.colorMap = map?.size ? map : null;
    this.colored = new Set(map?.keys());
    for (const layer of this.layers.values()) this.paintLayer(layer);
    this.render();
  }

  /// Draws a model so many per cent see-through; 0 gives it back its own look.
  setModelSeeThrough(mi: number, share: unknown): void {
    const layer = this.layers.get(mi);
    if (!layer) return;
    layer.seeThrough = Math.min(100, Math.max(0, Number(share) || 0)) / 100;
    this.dress(layer);
    this.render();
  }

  setDisplayMode(mode: DisplayMode | string): void {
    if (mode !== 'shaded' && mode !== 'edges' && mode !== 'wireframe') return;
    this.displayMode = mode;
    if (this.look !== 'shaded') {
      this.look = 'shaded';
      this.applyClay();
      this.applyLight();
    }
    this.applyDisplayMode();
    this.render();
    this.onLookChange?.();
  }

  setLook(name: unknown): void {
    const look = cleanLook(name);
    const wire = look === 'wireframe';
    this.look = wire ? 'shaded' : look;
    if (wire) this.displayMode = 'wireframe';
    else if (PASS_LOOKS.includes(look) && this.displayMode === 'wireframe') this.displayMode = 'shaded';
    this.applyClay();
    this.applyDisplayMode();
    this.applyLight();
    this.onLookChange?.();
  }

  /// A drawing in ink is made of its lines.
  protected override get drawsEdges(): boolean {
    return super.drawsEdges || this.look === 'ink';
  }

  protected override get fullLight(): boolean {
    return this.look === 'ink';
  }

  /// Paints what is solid in one matte colour, or gives the models back their own.
  applyClay(): void {
    for (const layer of this.layers.values()) this.paintLayer(layer);
  }

  /// Draws the look, or plainly while a large model moves. `force` is for a picture, which always gets the look.
  protected override paint(force: boolean): void {
    const triangles = () => this.meshes.reduce((sum, mesh) => sum + mesh.userData.nSolid, 0);
    if (PASS_LOOKS.includes(this.look) && (force || !this.moving || triangles() <= TRI_BUDGET)) {
      this.pass ??= new LookPass(this.renderer);
      this.pass.paint(this.colors.bg, this.colors.ink);
      if (this.pass.render(this.scene, this.camera, this.look)) {
        this.lookDrawn = this.look;
        return;
      }
      this.look = 'shaded';
      this.applyClay();
      this.applyDisplayMode();
      this.applyLight();
      this.onLookFail?.();
    }
    this.lookDrawn = 'shaded';
    super.paint(force);
  }

  /// Gives the batches of a layer their colours: one for all, or one per corner where some elements have
  /// their own.
  protected paintLayer(layer: ModelLayer): void {
    const own = new Color();
    for (const mesh of layer.meshes) {
      const { batch } = mesh.userData;
      const solid = batch.color[3] >= 0.999;
      const color = batch.space ? SPACE : (solid && PAINTS[this.look]) || batch.color;
      let colors: Uint16Array | undefined;
      if (this.colorMap) {
        const { ids, v0, vn } = batch.elems;
        eachRun(ids, this.colored, (run, key) => {
          colors ??= filled(new Uint16Array(batch.positions.length), own.setRGB(color[0], color[1], color[2], SRGBColorSpace));
          own.setStyle(this.colorMap!.get(key)!, SRGBColorSpace);
          filled(colors.subarray(v0[run] * 3, (v0[run] + vn[run]) * 3), own);
        });
      }
      // a room with a colour of its own is more than a hint
      mesh.material = [this.paintOf(layer.materials, batch.space && colors ? [0, 0, 0, TOLD_ROOM] : color, !!colors), mesh.material[1]];
      if (colors) mesh.geometry.setAttribute('color', new BufferAttribute(colors, 3, true));
      else mesh.geometry.deleteAttribute('color');
    }
    this.dress(layer);
  }
}

function filled(colors: Uint16Array, { r, g, b }: Color): Uint16Array {
  const parts = [r * 65535, g * 65535, b * 65535];
  for (let i = 0; i < colors.length; i++) colors[i] = parts[i % 3];
  return colors;
}
