/// The point cloud that is shown beside the models: one at a time. It is read, placed, coloured, cut and taken away
/// here; the layer draws it, and the bar is what the person sees of it.

import { Box3, Vector2, Vector3 } from 'three';
import { dispose, type Dispose } from '../../base/dispose';
import { runInSlices } from '../../base/slices';
import type { CloudInfo, LoadedCloud } from '../../formats/clouds/cloud';
import { classified, colorSteps } from '../../formats/clouds/display';
import { busy } from '../../shell/busy/busy';
import { formatLocale, t } from '../../shell/texts/i18n';
import type { HalvynContext, ModelEntry } from '../core/state';
import { nextTurn } from '../ifc/api';
import { mul, type Matrix } from '../ifc/geometry/math';
import { getDisplayUnits, lenMark } from '../core/units';
import type { Point3 } from '../view3d/measure/measure';
import { writerOf } from '../core/writer-of';
import { createCloudBar, type CloudBar, type Slice, type SliceAxis } from './cloud-bar-ui';
import { type Crop, loadCrop, readCloudCrop, sameCrop, saveCrop, setCloudCrop } from './crop';
import { mountCrop, type CropUi } from './crop-ui';
import { CloudLayer } from './layer';
import { locateInFile, takeUnit, type Located } from './locate';
import { autoPlace, baseOf, boundsThrough, likelyUnit, offsetBox, placeMatrix, type Box, type ModelPlace, type PlaceMode, type Surroundings, YUP } from './placing';
import { keepPreferences, readPreferences, type CloudPreferences } from './preferences';
import { openCloudFile } from './read-cloud';
import { loadTurn, normalizeTurn, saveTurn, type Turn } from './turn';

export interface CloudsUi {
  /// Reads a file and shows it in the place of the cloud before it. Fails with words for the person.
  open(file: File): Promise<void>;
  /**
   * True as soon as the cloud has its bar and crop, which is before its points are in the layer.
   * `snap` therefore asks for `layer.cloud` as well.
   */
  has(): boolean;
  /// The cloud's point at a place of the page, or null.
  snap(x: number, y: number): Point3 | null;
  /// Where on the earth a point of the cloud lies, in viewer space.
  locate(point: Point3): Promise<Located | null>;
  /**
   * Also ends a reading that is under way, even when no cloud is shown yet.
   */
  remove(): void;
}

export interface CloudHooks {
  cloudShown(on: boolean): void;
  cloudChanged(): void; // it was placed, turned or closed
  locate(): void; // the person wants to know where a point lies
}

/**
 * All that belongs to the one shown cloud. The object is made anew for each opening and its
 * identity serves as a token: code that has awaited something compares `shown` with the object it
 * began with, and gives up if another has taken its place.
 */
interface Shown {
  file: File;
  info: CloudInfo;
  cloud: LoadedCloud;
  layer: CloudLayer;
  bar: CloudBar;
  crop: CropUi;
  turn: Turn;
  mode: PlaceMode;
  /**
   * While set, `settle` keeps the mode as long as it can still be worked out, instead of taking
   * the automatic one.
   */
  chosen: boolean; // by the person
  around: Surroundings;
  box: Box; // in viewer space
  slice: Slice | null;
  notes: string[];
  parts: Dispose;
}

/**
 * Viewer space has Y up. These unit vectors and the indexes in `AXIS` must name the same axis,
 * since `at` is read off the box by index but compared along the normal in the layer.
 */
const NORMALS: Record<SliceAxis, [number, number, number]> = { top: [0, 1, 0], front: [0, 0, 1], side: [1, 0, 0] };
const AXIS: Record<SliceAxis, 0 | 1 | 2> = { top: 1, front: 2, side: 0 };
const CUT = 1.2; // m over the lowest point, where walls, doors and windows show
const RESTS = 200; // ms after its last move in which the camera rests
const BEHIND = 0.1; // m that a point may lie behind a model's face and still be seen on it
const MODES: PlaceMode[] = ['model', 'map', 'center', 'own'];

export function installClouds(app: HalvynContext, hooks: CloudHooks): CloudsUi {
  const { ST, models, stage } = app;
  const { viewer } = ST;
  let preferences = readPreferences();
  let shown: Shown | null = null;
  let loading: AbortController | null = null;
  // Number of the latest colouring. `paint` and `clear` raise it, which makes the results of
  // earlier runs stale.
  let painting = 0;

  async function open(file: File): Promise<void> {
    // Just one reading counts at a time. A new one aborts the one before, and `mine` keeps this
    // call's own controller, since `loading` may belong to a later call after any await.
    loading?.abort();
    const mine = (loading = new AbortController());
    try {
      const read = await busy({ title: t('pc.reading', { name: file.name }), cancel: true }, ({ signal, progress }) =>
        openCloudFile(file, { budget: preferences.budget, signal: AbortSignal.any([signal, mine.signal]), progress }),
      );
      await takeUnit(read.info, read.cloud);
      // The unit is looked up after the busy part has ended, so an abort during that time has to
      // be noticed here, or an outdated cloud would replace the newer one.
      if (mine.signal.aborted) return;
      await show(file, read.info, read.cloud);
    } catch (error) {
      // A stopped reading is no failure and gets a plain status line; anything else goes on to the
      // caller.
      if ((error as Error | null)?.name !== 'AbortError') throw error;
      app.status(t('pc.stopped', { name: file.name }));
    } finally {
      // A later call may have set its own controller already, which must not be cleared here.
      if (loading === mine) loading = null;
    }
  }

  async function show(file: File, info: CloudInfo, cloud: LoadedCloud): Promise<void> {
    // Clouds are matched by file name. After a change of budget the same file is read again, and
    // then unit, place mode and open panel carry over from `before`. They are taken before `clear`
    // ends the old one.
    const before = shown?.file.name === file.name ? shown : null; // the same one, with more or fewer points
    const panel = before?.bar.open ?? null;
    clear();
    if (stage.layout === 'plan') stage.show('split');
    const turn = loadTurn(file.name);
    const unit = before?.cloud.unit ?? likelyUnit(info, cloud);
    if (unit) Object.assign(cloud, { unit, zUnit: before?.cloud.zUnit ?? unit });
    // The order counts: the crop needs the layer, and the bar needs the crop, whose `edit` it
    // calls while it is being made. The crop asks for the box through a function, because `shown`
    // is set only further down.
    const layer = new CloudLayer({ renderer: viewer.renderer, camera: viewer.camera, parent: viewer.root, render: () => viewer.render(), patch: (material) => viewer.clipped(material), rests });
    const crop = mountCrop({ app, layer, frame: modelFrame, box: () => shown?.box ?? null, changed: (next) => void cropChanged(next) });
    const bar = createCloudBar(stage.view3d, crop.element, {
      close: () => remove(true),
      frame: () => shown && viewer.frameBounds(shown.box),
      locate: hooks.locate,
      prefer,
      place: (mode) => void place(mode),
      unit: (unit) => void setUnit(unit),
      turn: (next) => void setTurn(next),
      slice: setSlice,
      sliceAt(at) {
        if (!shown?.slice) return;
        shown.slice.at = at;
        showSlice();
      },
      cropping: (on) => crop.edit(on),
    });
    // Reads `shown` at each call, so the viewer gets the cloud's present box after it was moved.
    // The same function object is what `parts` later looks up to take it out of the list again.
    const own = () => (shown ? new Box3(new Vector3(...shown.box.min), new Vector3(...shown.box.max)) : null);
    viewer.extraBoxes.push(own);
    shown = {
      file, info, cloud, layer, bar, crop, turn,
      mode: before?.mode ?? 'own',
      chosen: !!before?.chosen,
      around: { model: null, box: null },
      box: { min: [0, 0, 0], max: [0, 0, 0] },
      slice: null,
      notes: [],
      parts: () => viewer.extraBoxes.splice(viewer.extraBoxes.indexOf(own), 1),
    };
    const current = shown;
    layer.uniforms.uScale.value = preferences.size;
    // Place and box must be known before the points go to the layer, because the matrix goes with
    // them. The cloud may have been closed or replaced meanwhile, hence the check that follows.
    await settle();
    if (shown !== current) return;
    layer.set(cloud, matrixOf(current), await colors(current));
    // Joins the clean-up of the refining to that of the extra box, so `clear` has one thing to
    // call.
    current.parts = dispose(current.parts, refine(layer));
    startCrop();
    viewer.relist();
    hooks.cloudShown(true);
    if (panel) bar.toggle(panel);
    sync();
    // a view that nobody turned takes the cloud in
    if (!models.length || viewer.standing) viewer.view(viewer.standing ?? 'iso');
    const [count, all] = [cloud.n, cloud.read].map((n) => n.toLocaleString(formatLocale()));
    const said = t(cloud.n < cloud.read ? 'pc.opened.part' : 'pc.opened', { name: file.name, n: cloud.n, count, all });
    const missing = cloud.notes.map(({ key, fill }) => t(key, fill));
    app.status([said, ...missing, ...(unit && !before ? [t('pc.unit.guessed')] : []), ...current.notes].join(' '), !!missing.length, true);
    hooks.cloudChanged();
  }

  // ---- its place

  const firstModel = (): ModelEntry | null => models.find((entry) => entry.visible !== false) ?? null;

  /// From the first model's axes in metres into viewer space.
  function modelFrame(): Matrix {
    const entry = firstModel();
    return entry ? mul(placeOf(entry), YUP) : YUP;
  }

  const placeOf = ({ mi, ifc }: ModelEntry): Matrix => {
    const own = [...ifc.api.GetCoordinationMatrix(ifc.mid)];
    // A model that was moved in the viewer has that movement applied after its own coordination
    // matrix.
    const moved = viewer.modelMatrix(mi);
    return moved ? mul(moved, own) : own;
  };

  // The placement comes from the first visible model, but the box spans the visible layers of all.
  // Layer boxes are cloned before being transformed, since `applyMatrix4` changes the box it is
  // called on.
  async function surroundings({ info }: Shown): Promise<Surroundings> {
    const entry = firstModel();
    if (!entry) return { model: null, box: null };
    const box = new Box3();
    for (const layer of viewer.layers.values()) if (layer.group.visible && !layer.box.isEmpty()) box.union(layer.box.clone().applyMatrix4(layer.group.matrix));
    const model: ModelPlace = { matrix: placeOf(entry) };
    // The georeference matters only to a cloud that names a coordinate system itself, so its
    // module is loaded just then.
    if (info.crs || info.code) {
      const { readGeoref } = await import('../site/georef/ifc-geo');
      const place = readGeoref(entry.ifc.api, entry.ifc.mid);
      // A code that is no number, or 0, falls back to the one read from the model.
      if (place?.kind === 'map') model.map = { ...place, code: Number(place.crs.record?.Code) || place.crs.code };
    }
    return { model, box: box.isEmpty() ? null : { min: box.min.toArray(), max: box.max.toArray() } };
  }

  /// Looks for the place again, unless the person has chosen one.
  async function settle(): Promise<void> {
    const current = shown;
    if (!current) return;
    const around = await surroundings(current);
    if (shown !== current) return;
    current.around = around;
    const auto = autoPlace(current.cloud, current.turn, around, current.info);
    // A chosen mode gives way when it yields no matrix any more, for instance 'map' after the
    // georeferenced model was hidden.
    if (!current.chosen || !placeMatrix(current.mode, current.cloud, current.turn, around)) current.mode = auto.mode;
    // The notes explain the automatic place, so they are dropped when the person's mode is a
    // different one.
    current.notes = current.mode === auto.mode ? auto.notes.map(({ key, fill }) => t(key, fill)) : [];
    current.box = boundsThrough(matrixOf(current), offsetBox(current.cloud));
  }

  // 'own' is the fallback that needs no model, which is why a matrix can be counted on here.
  const matrixOf = ({ mode, cloud, turn, around }: Shown): Matrix => placeMatrix(mode, cloud, turn, around) ?? placeMatrix('own', cloud, turn, around)!;

  // Called after anything that can shift the cloud. If the matrix comes out the same, only the bar
  // is refreshed, for the notes or the possible modes may still have changed. Otherwise the crop,
  // the slice and the viewer's lists follow the new matrix in that order.
  async function placeAgain(): Promise<void> {
    await settle();
    if (!shown?.layer.cloud) return;
    const matrix = matrixOf(shown);
    if (matrix.join() === shown.layer.matrix.join()) return sync();
    shown.layer.setMatrix(matrix);
    shown.crop.refresh();
    // The range belongs to the moved box, so the slice is set up again from its usual place,
    // without turning the view or writing a status.
    if (shown.slice) setSlice(shown.slice.axis, true);
    viewer.relist();
    sync();
    hooks.cloudChanged();
  }

  async function place(mode: PlaceMode): Promise<void> {
    if (!shown) return;
    Object.assign(shown, { mode, chosen: true });
    await placeAgain();
    viewer.render();
  }

  async function setUnit(unit: string): Promise<void> {
    if (!shown) return;
    // Height and plan get the same unit here, also where the file was read with two different
    // ones.
    Object.assign(shown.cloud, { unit, zUnit: unit });
    await placeAgain();
    if (!models.length) viewer.view('iso');
  }

  async function setTurn(turn: Turn): Promise<void> {
    if (!shown) return;
    shown.turn = normalizeTurn(turn);
    saveTurn(shown.file.name, shown.turn);
    await placeAgain();
    // The cloud may have been closed while its place was looked for.
    if (!shown) return;
    // Colouring by height depends on the turn, so the colours are worked out again.
    void paint();
    if (!models.length) viewer.view('iso');
    app.status([t('pc.turn.done'), ...shown.notes].join(' '), false, true);
  }

  // ---- its looks

  let moved = 0; // when the camera last did
  const rests = () => !viewer.moving && performance.now() - moved > RESTS;

  /// Draws on while the view rests, until all points are shown.
  function refine(layer: CloudLayer): Dispose {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const move = () => {
      moved = performance.now();
      clearTimeout(timer);
      // The extra 10 ms matter: `rests` asks for more than RESTS, so a frame at exactly 200 ms
      // could still count as moving and the loop would not start again.
      timer = setTimeout(() => viewer.render(), RESTS + 10);
    };
    const drawn = () => layer.picture?.time(() => layer.picture && !layer.picture.complete && rests() && viewer.render());
    viewer.controls.addEventListener('change', move);
    viewer.controls.addEventListener('end', move);
    viewer.afterFrame.add(drawn);
    return () => {
      clearTimeout(timer);
      viewer.controls.removeEventListener('change', move);
      viewer.controls.removeEventListener('end', move);
      viewer.afterFrame.delete(drawn);
    };
  }

  function colors({ cloud, turn }: Shown): Promise<Uint8Array> {
    // the height is the one that the turn makes of the file's coordinates
    const base = baseOf(cloud, turn);
    const mode = preferences.mode === 'class' && !classified(cloud) ? 'height' : preferences.mode;
    // Entries 2, 6 and 10 form the third row of the column-major matrix: how much the file's x, y
    // and z each add to the height. The work is done in slices with pauses between them, so the
    // page stays usable and the state can change before it ends.
    return runInSlices(colorSteps(cloud, mode, { up: [base[2], base[6], base[10]] }), nextTurn);
  }

  async function paint(): Promise<void> {
    const current = shown;
    // With two quick changes of mode, the first run holds 1 and the second 2. Whichever ends
    // first, only the run with 2 finds its number still current and sets its colours.
    const mine = ++painting;
    if (!current) return;
    const made = await colors(current);
    if (mine === painting && shown === current) current.layer.setColors(made);
  }

  // Also takes an empty change, which just refreshes the slice and the bar. Preferences are kept
  // even when no cloud is open.
  function prefer(change: Partial<CloudPreferences>): void {
    const { mode, budget } = preferences;
    preferences = { ...preferences, ...change };
    keepPreferences(preferences);
    if (!shown) return;
    shown.layer.uniforms.uScale.value = preferences.size;
    if (preferences.mode !== mode) void paint();
    const { file, cloud } = shown;
    // all points may be there already
    if (preferences.budget !== budget && (preferences.budget < cloud.n || cloud.n < cloud.read)) void app.guard(() => open(file));
    showSlice();
    sync();
  }

  // `stays` is for a slice that is set up again after the cloud was moved: the camera and the
  // status line are then left alone.
  function setSlice(axis: SliceAxis | null, stays = false): void {
    if (!shown) return;
    if (!axis) {
      shown.slice = null;
      app.status('');
    } else {
      const { min, max } = shown.box;
      const [low, high] = [min[AXIS[axis]], max[AXIS[axis]]];
      // Seen from the top the cut lies 1.2 m over the lowest point, but not above the cloud: from
      // 0 to 3 it is at 1.2, from 0 to 0.8 at 0.8. The other axes are cut in the middle.
      const usual = axis === 'top' ? Math.min(low + CUT, high) : (low + high) / 2;
      shown.slice = { axis, range: [low, high], at: usual };
      if (!stays) {
        if (axis === 'top') viewer.view('top');
        app.status(t('pc.slice.on.u', { thick: lenMark(preferences.thick * 1000, getDisplayUnits()) }), false, true);
      }
    }
    showSlice();
    sync();
  }

  function showSlice(): void {
    if (!shown) return;
    const { slice, layer } = shown;
    const { uSliceN, uSliceAt, uSliceHalf } = layer.uniforms;
    if (slice) uSliceN.value.set(...NORMALS[slice.axis]);
    uSliceAt.value = slice?.at ?? 0;
    // Half the thickness to either side of `at`: 0.1 m gives 0.05. With no slice a negative half
    // is handed over, which no real thickness can give.
    uSliceHalf.value = slice ? preferences.thick / 2 : -1;
    viewer.render();
  }

  function sync(): void {
    if (!shown) return;
    const { info, cloud, mode, turn, around, slice, notes, bar } = shown;
    // 'own' is possible for any cloud. The rest need a visible model and a matrix that can be
    // worked out from it.
    const possible = MODES.filter((each) => (each === 'own' ? true : !!around.model && !!placeMatrix(each, cloud, turn, around)));
    bar.show({ info, cloud, preferences, place: { mode, possible }, turn, slice, notes, places: !!(info.crs || info.code) && cloud.unit !== 'deg' && !!ST.measureTools });
  }

  // ---- its crop box


  function startCrop(): void {
    if (!shown) return;
    const { file: { name }, crop } = shown;
    const entry = app.cur();
    const kept = entry ? readCloudCrop(writerOf(entry), name) : undefined;
    // Undefined means that the project says nothing about this cloud, and then the locally kept
    // box is used. Null is an answer of its own, no box, and must not bring the local one back.
    const local = kept === undefined ? loadCrop(name) : kept;
    crop.set(local);
    // a box from before the model was there goes into the project
    if (entry && kept === undefined && local) void keepCrop(name, local, 'pc.crop.moved');
  }

  const keepCrop = (name: string, crop: Crop | null, label: string) => {
    const keep = () => app.edit((editor) => editor.modelChange(setCloudCrop(name, crop), { label: t(label) }));
    // what opens the cloud is still under way
    return ST.busy ? new Promise<void>((resolve) => setTimeout(() => resolve(keep()))) : keep();
  };

  // Without an active model the box is kept locally, with one in the project. An unchanged box
  // makes no edit there, which would otherwise add an empty undo step.
  async function cropChanged(crop: Crop | null): Promise<void> {
    if (!shown) return;
    const { name } = shown.file;
    const entry = app.cur();
    if (!entry) saveCrop(name, crop);
    else if (!sameCrop(readCloudCrop(writerOf(entry), name) ?? null, crop)) await keepCrop(name, crop, 'pc.crop.undo');
    dispatchEvent(new Event('halvyn-cloud-crop'));
  }

  // ---- its points

  function snap(x: number, y: number): Point3 | null {
    if (!shown?.layer.cloud) return null;
    const { layer } = shown;
    const { canvas, camera, renderer } = viewer;
    const area = canvas.getBoundingClientRect();
    const { x: width, y: height } = renderer.getDrawingBufferSize(new Vector2());
    // The layer picks in pixels of the drawing buffer, the pointer comes in page pixels. On a
    // canvas 800 wide with a buffer of 1600, a pointer 100 from the left edge becomes 200.
    const found = layer.pick(((x - area.left) / area.width) * width, ((y - area.top) / area.height) * height, width, height).map(({ index, away }) => {
      const point = layer.pointAt(index);
      return { point, away, far: camera.position.distanceTo(new Vector3(...point)) };
    });
    if (!found.length) return null;
    // what shines through the gaps of a surface is not on it
    const front = Math.min(...found.map(({ far }) => far));
    // Of the candidates, those within 3 % plus 5 cm of the nearest to the camera count as the
    // front surface: at 10 m that reaches to 10.35. Among these the one closest to the pointer on
    // the screen wins, not the one closest to the camera.
    const near = found.filter(({ far }) => far <= front * 1.03 + 0.05).sort((a, b) => a.away - b.away)[0];
    const hit = viewer.hitAt(x, y);
    // A point hidden behind a model is not offered. With the point at 10 m, a face at 9.8 hides
    // it, while one at 9.95 does not.
    return hit && camera.position.distanceTo(new Vector3(...hit.point)) < near.far - BEHIND ? null : near.point;
  }

  async function locate(point: Point3): Promise<Located | null> {
    const at = shown?.layer.toFile(point);
    return at && shown ? locateInFile(shown.info, at) : null;
  }

  // `shown` is emptied before anything is disposed, so callbacks that run meanwhile find no cloud.
  // Nothing is redrawn or told here, because `show` uses this too and puts the next cloud in right
  // away.
  function clear(): void {
    if (!shown) return;
    const { parts, crop, layer, bar } = shown;
    shown = null;
    painting++;
    parts();
    crop.dispose();
    layer.dispose();
    bar.dispose();
  }

  function remove(said = false): void {
    loading?.abort();
    if (!shown) return;
    const { name } = shown.file;
    clear();
    viewer.relist();
    viewer.render();
    if (said) app.status(t('pc.closed', { name }), false, true);
    hooks.cloudShown(false);
    hooks.cloudChanged();
  }

  app.on('models', () => void placeAgain());
  app.on('active', () => shown && startCrop());
  app.on('edit', ({ entry, how }) => {
    // Placing runs for any kind of edit, whereas the crop below is taken over only when `how` is
    // not 'done'. A cloud without a coordinate system is left where it is.
    if (shown?.info.crs || shown?.info.code) void placeAgain(); // the model may have got another place on the map
    if (!shown || how === 'done') return;
    const kept = readCloudCrop(writerOf(entry), shown.file.name) ?? null;
    // `set` does not tell of the change, so taking the box over cannot start another edit.
    if (!sameCrop(kept, shown.crop.get())) shown.crop.set(kept);
  });
  return { open, has: () => !!shown, snap, locate, remove };
}
