/// The map layers of the active model, laid under its plans and on the ground of the 3D view. The layers are kept in
/// the IFC file and follow it: edits, undo, another model, another place on the earth.

import { Vector3 } from 'three';
import { dispose, type Dispose } from '../../../base/dispose';
import { onSpaceChange } from '../../../shell/look/space';
import { h } from '../../../shell/look/h';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { apply, invert, type Matrix } from '../../ifc/geometry/math';
import type { Overlay } from '../../plan/canvas/plan-view';
import { commit } from '../../core/commit';
import { writerOf } from '../../core/writer-of';
import { fileToViewer, readGeoref, type GeorefRecord } from '../georef/ifc-geo';
import { loadCatalog, type Frame, type Place } from '../systems/crs';
import { mapListText, storedMaps, writeMapList } from './map-list';
import { MapConsent } from './map-consent';
import { MapGround } from './map-ground';
import { withKeys } from './map-keys';
import { freshState, MapPainter, type LayerState, type PictureEntry } from './map-painter';
import { pictureIds, readPicture, type StoredPicture } from './map-pictures';
import { isInternet, readMaps, type MapLayer } from './map-records';
import type { Affine, ViewBox, WarpPiece } from './placing';
import { frameOf } from './project-frame';
import { TileStore } from './tile-store';

export interface BimMaps {
  readonly layers: readonly MapLayer[];
  /// Where the model stands; null when nobody said it.
  readonly place: GeorefRecord | null;
  /// The same as map layers need it; null also when the place is on a map whose coordinate system isn't known here.
  readonly frame: Frame | null;
  /// Longitude and latitude of the middle of what is open.
  middle(): Place | null;
  internet: boolean;
  shows(layer: MapLayer): boolean;
  /// Whether the person let this layer ask its server.
  allowed(layer: MapLayer): boolean;
  allow(layer: MapLayer): void;
  state(id: string): LayerState;
  /// Writes another list, as one undo step. Gives what went wrong, in words.
  change(layers: readonly MapLayer[], step: { label: string; verb: string }, fresh?: readonly StoredPicture[]): Promise<string>;
  /// Switches a layer on or off.
  show(layer: MapLayer, on: boolean): Promise<string>;
  /// A value while its control moves; null is the stored one.
  fade(id: string, opacity: number | null): void;
  /// How far a picture lies from the building, m.
  distanceTo(picture: MapLayer): number;
  onChange(listener: () => void): Dispose;
  dispose: Dispose;
}

const REACH = 300; // m, the least side of the map in the 3D view
const DRAPE_PX = 2048;
const DRAPE_EVERY = 250; // ms
/// How much of the sheet's colour lies over a map, so that the drawing stands out: everywhere, and inside the building.
const VEIL = { paper: [0.38, 0.82], model: [0.62, 0.82] } as const;

/// `attrib` holds what must be told of the maps' sources: the plan's pane and the 3D view's.
export async function installBimMaps(app: HalvynContext, attrib: { plan: HTMLElement; view3d: HTMLElement }): Promise<BimMaps> {
  await loadCatalog();
  const { ST, stage } = app;
  const { viewer } = ST;
  const { kit } = ST.modelUi!;
  const consent = new MapConsent();
  const listeners = new Set<() => void>();
  const states = new Map<string, LayerState>();
  const pictures = new Map<string, PictureEntry>();
  const ground = new MapGround(viewer);
  const told = { plan: h('div', { class: 'map-sources', hidden: true }), view3d: h('div', { class: 'map-sources', hidden: true }) };
  attrib.plan.append(told.plan);
  attrib.view3d.append(told.view3d);

  let entry: ModelEntry | null = null;
  let project = '';
  let stored = '';
  let layers: MapLayer[] = [];
  let place: GeorefRecord | null = null;
  let placeText = '';
  let unitMm = 1;
  let frame: Frame | null = null;

  const addressOf = ({ template, url }: MapLayer) => template || url;
  const state = (id: string): LayerState => {
    let known = states.get(id);
    if (!known) states.set(id, (known = freshState()));
    return known;
  };
  const tell = () => {
    for (const listener of [...listeners]) listener();
  };
  const allowed = (layer: MapLayer) => !isInternet(layer) || consent.allows(project, addressOf(layer));
  const shows = (layer: MapLayer) => layer.visible && allowed(layer) && (consent.internet || !isInternet(layer));

  const store = new TileStore<WarpPiece[]>({
    internet: () => consent.internet,
    state,
    fetch: (address, options) => fetch(withKeys(String(address)), options),
    changed(what) {
      if (what === 'picture') redraw();
      else tell();
    },
  });
  /// A picture of the project, decoded when it is first painted.
  const picture = (id: string): PictureEntry => {
    let known = pictures.get(id);
    if (known) return known;
    const blob = entry && readPicture(writerOf(entry), id);
    const made: PictureEntry = (known = { status: blob ? 'loading' : 'missing', img: null });
    pictures.set(id, made);
    if (blob) {
      void createImageBitmap(blob)
        .then((img) => Object.assign(made, { status: 'ok', img }))
        .catch(() => (made.status = 'error'))
        .then(() => {
          if (pictures.get(id) === made) redraw();
          else made.img?.close();
        });
    }
    return known;
  };
  const dropPictures = () => {
    for (const { img } of pictures.values()) img?.close();
    pictures.clear();
  };
  const painter = new MapPainter({ layers: () => layers, shows, frame: () => frame, state, picture, store });

  // What the model says

  const sync = () => {
    const next = app.cur();
    if (next !== entry) {
      entry = next;
      stored = placeText = '';
      layers = [];
      states.clear();
      store.dispose();
      dropPictures();
    }
    const w = entry && writerOf(entry);
    project = (w && w.guidOf(w.index.ofType('IFCPROJECT')[0])) ?? '';
    unitMm = w?.unitMm ?? 1;
    const text = w ? mapListText(w) : '';
    if (text !== stored) {
      stored = text;
      const notes: Parameters<typeof readMaps>[1] = [];
      layers = readMaps(storedMaps(text), notes, w && pictureIds(w));
      for (const { key, values } of notes) app.status(app.t(key, values), true);
      for (const [id, { img }] of pictures) {
        if (layers.some(({ image }) => image === id)) continue;
        img?.close();
        pictures.delete(id);
      }
      for (const id of [...states.keys()]) {
        if (layers.some((layer) => layer.id === id)) continue;
        states.delete(id);
        store.stop(id);
      }
    }
    const standing = entry && readGeoref(entry.ifc.api, entry.ifc.mid);
    const where = JSON.stringify(standing);
    if (where !== placeText) {
      placeText = where;
      place = standing;
      frame = frameOf(place);
      painter.renewFrame();
    }
    follow();
    tell();
  };

  // The plan

  const underPlan: Overlay = (ctx, view, colours) => {
    const { S, viewRange } = kit;
    const sources = layers.some(shows) && S.planM && viewRange.kind !== 'rcp' && !viewRange.drafting ? paintPlan(ctx, view, colours.sheet, S.planM) : [];
    showSources(told.plan, sources.join('; '));
  };
  const paintPlan = (ctx: CanvasRenderingContext2D, view: Parameters<Overlay>[1], sheet: string, storey: Matrix): string[] => {
    const sources = painter.paint(ctx, toPane(view.toScreen, storey, unitMm), { w: view.w, h: view.h2, dpr: view.dpr });
    ctx.setTransform(view.dpr, 0, 0, view.dpr, 0, 0);
    const [everywhere, inside] = VEIL[document.documentElement.dataset.space === 'model' ? 'model' : 'paper'];
    ctx.fillStyle = sheet;
    ctx.globalAlpha = everywhere;
    ctx.fillRect(0, 0, view.w, view.h2);
    ctx.globalAlpha = inside;
    const rooms = new Path2D();
    for (const { poly } of view.scene.rooms) {
      for (const [i, p] of poly.entries()) rooms[i ? 'lineTo' : 'moveTo'](...view.toScreen(p));
      rooms.closePath();
    }
    ctx.fill(rooms);
    return sources;
  };

  // The ground of the 3D view

  /// The middle of what the view shows, in project coordinates.
  const middleOf = () => {
    if (!entry || viewer.box.isEmpty()) return null;
    const toViewer = fileToViewer({ api: entry.ifc.api, mid: entry.ifc.mid, placed: viewer.modelMatrix(entry.mi) as Matrix | undefined });
    const middle = viewer.box.getCenter(new Vector3());
    const [x, y, z] = apply(invert(toViewer)!, middle.x, middle.y, middle.z);
    return { x, y, z, toViewer };
  };
  let due: ReturnType<typeof setTimeout> | undefined;
  let last = 0;
  let draped = ''; // what the picture on the ground shows
  const drape = () => {
    due = undefined;
    const at = layers.some(shows) && stage.layout !== 'plan' ? middleOf() : null;
    if (!entry || !at) return bare();
    const { x, y, z, toViewer } = at;
    const size = viewer.box.getSize(new Vector3());
    // in steps, so that most edits of the building leave the picture as it is
    const side = REACH * 2 ** (Math.ceil(2 * Math.log2(Math.max(1, (5 * Math.max(size.x, size.z)) / REACH))) / 2);
    const half = (side * 500) / unitMm;
    const [cx, cy] = [x, y].map((value) => Math.round((value * 16) / half) * (half / 16));
    const around: ViewBox = { minX: cx - half, minY: cy - half, maxX: cx + half, maxY: cy + half };
    const name = JSON.stringify([around, stored, placeText]);
    if (name !== draped) {
      last = performance.now();
      const picture = painter.drape(around, DRAPE_PX);
      if (!picture) return bare();
      draped = name;
      ground.paint(picture.canvas);
      showSources(told.view3d, picture.attribution);
    }
    const level = viewer.scene.getObjectByName('ground')?.position.y ?? viewer.box.min.y;
    const corners = [[around.minX, around.maxY], [around.maxX, around.maxY], [around.maxX, around.minY], [around.minX, around.minY]];
    ground.show(corners.map(([px, py]) => new Vector3(...apply(toViewer, px, py, z)).setY(level)));
  };
  const bare = () => {
    draped = '';
    ground.hide();
    store.wanted.drape.clear();
    store.settle();
    showSources(told.view3d, '');
  };

  /// The building or its view changed.
  const follow = () => {
    kit.pv.render();
    due ??= setTimeout(drape, Math.max(0, last + DRAPE_EVERY - performance.now()));
  };
  /// The maps changed.
  const redraw = () => {
    draped = '';
    follow();
  };

  const { underlays } = kit.pv;
  underlays.push(underPlan);
  const stop = dispose(
    app.on('active', sync),
    app.on('edit', sync),
    app.on('models', follow),
    app.on('visibility', follow),
    stage.onChange(follow),
    onSpaceChange(follow),
    () => underlays.splice(underlays.indexOf(underPlan), 1),
  );

  const change: BimMaps['change'] = async (next, step, fresh) => (await commit(app, writeMapList(next, fresh), step)).problem;
  sync();

  return {
    shows,
    allowed,
    allow: (layer) => consent.allow(project, addressOf(layer)),
    state,
    change,
    get layers() {
      return layers;
    },
    get place() {
      return place;
    },
    get frame() {
      return frame;
    },
    middle() {
      const at = middleOf();
      const [lon, lat] = (at && frame?.to(null)(at.x, at.y)) ?? [NaN, NaN];
      return Number.isFinite(lon) && Number.isFinite(lat) ? [lon, lat] : null;
    },
    get internet() {
      return consent.internet;
    },
    set internet(on) {
      consent.internet = on;
      store.stop();
      states.clear();
      redraw();
      tell();
    },
    async show(layer, on) {
      store.stop(layer.id);
      states.delete(layer.id);
      if (on && isInternet(layer)) consent.allow(project, addressOf(layer));
      const problem = layer.visible === on ? '' : await change(layers.map((each) => (each === layer ? { ...each, visible: on } : each)), { label: layer.name, verb: on ? 'mapl.verb.on' : 'mapl.verb.off' });
      redraw();
      tell();
      return problem;
    },
    fade(id, opacity) {
      state(id).opacity = opacity;
      redraw();
    },
    distanceTo(layer) {
      const [box, at] = [painter.extents([layer]), middleOf()];
      if (!box || !at) return 0;
      const beside = (value: number, from: number, to: number) => Math.max(from - value, value - to, 0);
      return (Math.hypot(beside(at.x, box.minX, box.maxX), beside(at.y, box.minY, box.maxY)) * unitMm) / 1000;
    },
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose() {
      stop();
      clearTimeout(due);
      ground.dispose();
      store.dispose();
      dropPictures();
      told.plan.remove();
      told.view3d.remove();
      kit.pv.render();
    },
  };
}

function showSources(element: HTMLElement, text: string): void {
  element.textContent = text;
  element.hidden = !text;
}

/// From project coordinates to the pixels of the plan's pane. `storey` is the place of the storey in the world, mm.
function toPane(toScreen: (p: [number, number]) => readonly [number, number], storey: Matrix, unitMm: number): Affine {
  const back = invert(storey)!;
  const at = (x: number, y: number) => {
    const [px, py] = apply(back, x * unitMm, y * unitMm, storey[14]);
    return toScreen([px, py]);
  };
  // far from the origin single steps would drown, so the slopes are taken over a long way
  const far = 1e6;
  const [[e, f], [ax, ay], [cx, cy]] = [at(0, 0), at(far, 0), at(0, far)];
  return [(ax - e) / far, (ay - f) / far, (cx - e) / far, (cy - f) / far, e, f];
}
