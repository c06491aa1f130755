/// Pictures under the plan: drawn on the sheet, picked by their edge, moved with the ordinary tools, and brought to
/// their true size by a line whose length is known.

import { boxOf, distance, ringOf, type Point } from '../../base/plane';
import { dispose, type Dispose } from '../../base/dispose';
import { openDialog } from '../../shell/dialogs/dialog';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../core/state';
import { wordsOf } from '../core/words-of';
import { createPen } from '../plan/tools/pen-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { SPEC_MOVERS, type MovedKind } from '../edit/transform/kinds';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { Overlay } from '../plan/canvas/plan-view';
import { lenMark, parseLen } from '../core/units';
import { createAligner } from './align-ui';
import { chooseFile, type Chosen } from './choose-file-ui';
import { DRAWING_MIME, unpackDrawing } from './drawings';
import { addPicture, changeLayers, changePicture, makePicture, matrix, movePictureIn, PICTURE_PSET, pictureCorners, pictureData, readPictures, removePictures, scaleByPoints, type Picture, type StoredPicture } from './pictures';
import { picturesIn3d } from './in-3d-ui';
import { fromBase64, prepare, toBase64 } from './prepare';
import { placeOnMap } from './on-map';
import { toPicture } from './placed';
import { uprightPictures } from './upright-ui';
import { linesInPlan, paintDrawing, showDrawing, type ShownDrawing } from './shown-drawing';

/**
 * Connects the pictures of a model with the plan, the elevations and sections, the 3D view, the
 * properties and the problems list. The stored pictures are read from the model and kept until its
 * version changes; their decoded form is kept apart by GlobalId and made when a view first asks
 * for it. Edits go out as commits, and the views then read the new state. When another model comes
 * to the front, the bitmaps are closed and what was kept is dropped. The scaling tool gathers two
 * points, asks for their true distance and commits the new size.
 */
const TOOL = 'picscale';
const [scaleIcon, alignIcon, traceIcon] = iconNames('ruler-measure', 'align-box-left-middle', 'wall');
const FAINT = 0.7;

const MOST_LAYERS = 60; // that have a row of their own

/// A decoded picture; `dark` is the same with light and dark exchanged, for a dark sheet.
interface Shown {
  light: ImageBitmap;
  /**
   * May be the very same object as the light one, since a picture that isn't mostly white is not
   * exchanged.
   */
  dark: CanvasImageSource;
}

export interface Underlays {
  insert(): Promise<void>;
  paste(): Promise<void>; // a picture of the system's clipboard
  dispose: Dispose;
}

export function underlays(app: HalvynContext, kit: () => DrawKit): Underlays {
  const { t, ST } = app;
  // No entry means that nothing has asked for the picture yet. Null also stands while it is being
  // decoded, which keeps each repaint from starting another load.
  const decoded = new Map<string, Shown | ShownDrawing | null>(); // by GlobalId; null for one that can't be shown
  let known: { of: unknown; version: number; all: StoredPicture[] } = { of: null, version: 0, all: [] };
  let scaling: { guid: string; points: Point[] } | null = null;

  // Painting, picking and the problems list all come through here, so the model is read again only
  // when the file or its version differs from the last time.
  const all = (): StoredPicture[] => {
    const entry = app.cur();
    const file = entry?.ifc.api.file(entry.ifc.mid);
    if (!file) return [];
    const { version } = file;
    if (known.of !== file || known.version !== version) known = { of: file, version, all: readPictures(kit().writer()) };
    return known.all;
  };
  // Pictures of the level in front that lie in the plan itself; one with a view belongs to an
  // elevation or section and is painted there.
  const here = () => all().filter(({ storey, hidden, view }) => storey === kit().S.level && !hidden && !view);

  // Repaints the one sheet that the picture lies on, and the 3D view in either case.
  const show = ({ view }: Picture) => {
    if (view) ST.drawing?.canvas?.render();
    else kit().pv.render();
    void sync3d();
  };
  const load = async (picture: StoredPicture) => {
    // Set before the first wait, so a second call finds the entry. If decoding fails it simply
    // stays null, which the problems list reports as unreadable.
    decoded.set(picture.guid, null);
    const text = pictureData(kit().writer(), picture.id);
    if (!text) return;
    if (picture.mime === DRAWING_MIME) {
      const drawing = unpackDrawing(fromBase64(text));
      if (drawing) decoded.set(picture.guid, showDrawing(drawing));
      // what catches the pointer is gathered with the scene
      setTimeout(() => {
        // Nothing is awaited on the way here, so this load may still be running inside a paint.
        // The timeout lets that paint end before the scene is built and painted anew.
        if (!picture.view) kit().buildScene();
        show(picture);
      });
      return problems.invalidate();
    }
    try {
      const light = await createImageBitmap(new Blob([fromBase64(text)], { type: picture.mime }));
      // Changing models empties the map during the wait. A missing entry thus means that nobody
      // would ever close this bitmap, so it is closed at once.
      if (!decoded.has(picture.guid)) return light.close(); // its model has gone meanwhile
      decoded.set(picture.guid, { light, dark: darkened(light) });
      show(picture);
    } catch {
      // the problems list names it
    }
    problems.invalidate();
  };
  // A drawing can be ready as soon as load returns, while a bitmap is still null here; show runs
  // the sync again once it is decoded.
  const sync3d = picturesIn3d(app, kit, all, (picture) => {
    if (!decoded.has(picture.guid)) void load(picture);
    return decoded.get(picture.guid);
  });
  const problems = app.problems.source({
    id: 'halvyn.pictures',
    kind: 'check',
    label: t('pic.title'),
    run: () =>
      all().flatMap((picture) => {
        // Being unreadable goes before being unscaled, so a picture has one problem at most. As
        // null also stands during decoding, load invalidates the list when it is through.
        const code = decoded.has(picture.guid) && !decoded.get(picture.guid) ? 'unreadable' : picture.scaled ? '' : 'unscaled';
        const { name, guid } = picture;
        if (!code) return [];
        return [{ id: `halvyn.pictures:${guid}`, code: `pic.${code}`, severity: code === 'unscaled' ? ('info' as const) : ('warning' as const), text: t(`pic.prob.${code}`, { name }), msg: { key: `pic.prob.${code}`, vars: { name } }, about: [{ kind: 'element', id: guid, label: name }] }];
      }),
  });

  // The list is a function, asked at each paint, so one overlay follows changes of level and
  // model. Decoding starts from here too: a picture is skipped until it is ready, and load then
  // repaints.
  const painted = (list: () => readonly StoredPicture[]): Overlay => (ctx, view, { sheet }) => {
    const dark = isDark(sheet);
    for (const picture of list()) {
      if (!decoded.has(picture.guid)) void load(picture);
      const shown = decoded.get(picture.guid);
      if (!shown) continue;
      const [a, b, c, d, e, f] = matrix(picture);
      // The origin of the picture and the ends of its first pixel along x and y, all on the
      // screen. Their differences make the transform: o (100, 50), x (102, 50) and y (100, 52)
      // give a scale of 2, and pixel 10 along x lands at 120.
      const [o, x, y] = ([[e, f], [e + a, f + b], [e + c, f + d]] as Point[]).map((p) => view.toScreen(p));
      ctx.save();
      ctx.transform(x[0] - o[0], x[1] - o[1], y[0] - o[0], y[1] - o[1], o[0], o[1]);
      ctx.globalAlpha = picture.opacity;
      if ('drawing' in shown) {
        // The corners of the canvas are taken back into pixels of the drawing. On a turned drawing
        // they form a tilted shape, so the box around them is used: it may take in some lines out
        // of sight, but misses none in sight.
        const corners = ([[0, 0], [view.w, 0], [0, view.h2], [view.w, view.h2]] as Point[]).map((corner) => toPicture(matrix(picture), view.fromCanvas(...corner)));
        const [us, vs] = [corners.map(([u]) => u), corners.map(([, v]) => v)];
        // The scale is the length on the screen of one drawing pixel. Line widths and dashes are
        // divided by it, because the transform multiplies them again.
        paintDrawing(ctx, shown, { scale: Math.hypot(x[0] - o[0], x[1] - o[1]), sight: [Math.min(...us), Math.min(...vs), Math.max(...us), Math.max(...vs)], off: picture.layersOff, dark });
        ctx.restore();
        continue;
      }
      ctx.imageSmoothingQuality = 'high'; // thin lines stay whole when they are small
      // Drawn to the stored width and height, because the matrix counts in those pixels.
      ctx.drawImage(dark ? shown.dark : shown.light, 0, 0, picture.w, picture.h);
      ctx.restore();
    }
  };
  kit().pv.underlays.push(painted(here));

  // Scaling

  const askLength = async (a: Point, b: Point): Promise<number | null> => {
    const { units } = kit();
    // Starts with the length that the line has now, so the user sees what the present scale makes
    // of it.
    const length = h('input', { class: 'input', value: lenMark(distance(a, b), units), 'aria-label': t('pic.length') });
    const answer = await openDialog({
      title: t('pic.scale'),
      size: 'small',
      content: h('label', { class: 'field' }, h('span', null, t('pic.length')), length),
      buttons: [{ id: 'scale', label: t('pic.scale') }],
      // Zero, a negative length or NaN all fail the test, and the message says so.
      accept() {
        const good = parseLen(length.value, units) > 0;
        if (!good) app.status(t('pic.err.distance'), true);
        return good;
      },
    }).closed;
    // Any other way of closing the dialog gives null, which the caller takes as no change.
    return answer === 'scale' ? parseLen(length.value, units) : null;
  };
  // True only when the commit went through. A cancelled dialog, a commit without a result and an
  // error that was put into the status line all give false.
  const scale = async (picture: StoredPicture, a: Point, b: Point): Promise<boolean> => {
    const mm = await askLength(a, b);
    try {
      return mm !== null && !!change(picture, scaleByPoints(picture, a, b, mm), 'pic.verb.scaled');
    } catch (error) {
      app.status(wordsOf(error), true);
      return false;
    }
  };
  const startScaling = (guid: string) => {
    // Pictures on an elevation or section are measured on that sheet, so the plan's tool is not
    // started for them.
    if (all().some((each) => each.guid === guid && each.view)) return upright?.startScaling(guid);
    kit().setTool(TOOL); // the tool before ends first, which clears what is held here
    scaling = { guid, points: [] };
    kit().faceChanged();
  };
  const pen = createPen(kit, (p) => {
    const { S } = kit();
    S.chain = [...S.chain, p];
    kit().faceChanged();
    // The first click only sets the start of the line; the second one goes on to the question.
    if (S.chain.length < 2 || !scaling) return;
    const [a, b] = S.chain;
    const picture = all().find(({ guid }) => guid === scaling!.guid);
    // Emptied before the dialog opens, so the next click starts a new line and doesn't add a third
    // point to this one.
    S.chain = [];
    // After success the tool is left, which also clears what is being scaled. After a failure it
    // stays, and the user can draw another line.
    if (picture) void scale(picture, a, b).then((done) => (done ? kit().setTool('select') : kit().faceChanged()));
  });
  const change = ({ guid, name, id }: StoredPicture, patch: Partial<Picture>, verb: string) => kit().commit(changePicture(guid, patch), { label: name, verb: t(verb), select: [kit().kb + id] });

  const { drawing } = ST;
  const upright = drawing && uprightPictures(app, drawing, { all, painted, change, scale, keyBase: () => kit().kb });

  const aligner = createAligner(kit, {
    find: (guid) => all().find((each) => each.guid === guid),
    // Wrapped in a function because linesOf is a constant declared further down; naming it
    // directly here would throw.
    lines: (picture) => linesOf(picture),
    change: (picture, patch) => change(picture, patch, 'pic.verb.aligned'),
  });
  ST.modelUi!.extend(aligner.extension);

  /// The lines of a drawing in plan, as long as it lies where it is.
  const inPlan = new Map<string, { key: string; of: unknown; lines: number[] }>();
  // The pointer asks for these lines often, and moving every segment into plan is costly for a
  // large drawing, so the last result is kept for each picture. A bitmap, or a drawing not yet
  // decoded, gives an empty list that is not kept.
  const linesOf = (picture: StoredPicture): readonly number[] => {
    const shown = decoded.get(picture.guid);
    if (!shown || !('drawing' in shown)) return [];
    const m = matrix(picture);
    // The matrix and the layers switched off settle the result, so moving, scaling or switching
    // makes a new key. The decoded drawing is compared as well, in case it was loaded anew.
    const key = [...m, ...picture.layersOff].join('|');
    const known = inPlan.get(picture.guid);
    if (known?.key === key && known.of === shown) return known.lines;
    const lines = linesInPlan(shown.drawing, m, picture.layersOff);
    inPlan.set(picture.guid, { key, of: shown, lines });
    return lines;
  };

  const extension: DrawExtension = {
    tools: [TOOL],
    // The picture that the aligner holds is left out, so its own lines can't catch the pointer.
    catchesDrawn: () => here().filter(({ guid }) => guid !== aligner.guid).map(linesOf),
    face: () => ({ label: t('pic.scale'), icon: scaleIcon, hint: t(kit().S.chain.length ? 'pic.hint.scale2' : 'pic.hint.scale1') }),
    toolChanged(tool) {
      pen.rest();
      // This also runs when the scaling tool is changed for another in mid-course, so no picture
      // stays marked for scaling.
      if (tool !== TOOL) scaling = null;
    },
    move(p, event) {
      if (kit().S.tool === TOOL) pen.move(p, event);
    },
    click: pen.click,
    // Takes back the first point and keeps the tool. False says that there was nothing to take
    // back.
    escape() {
      const { S } = kit();
      if (kit().S.tool !== TOOL || !S.chain.length) return false;
      S.chain = [];
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== TOOL) return;
      const { chain } = kit().S;
      overlay.points.push(...chain);
      if (chain[0] && pen.aim) overlay.lines.push([...chain[0], ...pen.aim]);
    },
    scene(scene) {
      for (const picture of here()) {
        // The key is the base and the picture's id, and the ring of corners is what can be picked.
        // The pick below and the selections build the same key, so they must change together.
        scene.annos.push({ key: kit().kb + picture.id, pick: ringOf(pictureCorners(picture)) });
      }
    },
    pick(key) {
      const found = all().find(({ id }) => kit().kb + id === key);
      return found ? { kind: 'picture', guid: found.guid, label: found.name } : null;
    },
    remove: (items) => removePictures(items.map(({ guid }) => guid)),
  };
  ST.modelUi!.extend(extension);

  const mover: MovedKind = {
    kind: 'picture',
    className: 'IFCANNOTATION',
    pset: PICTURE_PSET,
    move(w, ids, { on }) {
      // Each picture is moved by the movement of its own storey. One on an elevation or section is
      // passed over, since a movement in plan means nothing there.
      for (const { id, guid, storey, view } of readPictures(w)) if (ids.has(id) && !view) movePictureIn(w, guid, on(storey ?? 0));
    },
  };
  // The list is shared by the whole module and outlives this object, hence the splice on disposal.
  SPEC_MOVERS.push(mover);

  const outline: Overlay = (ctx, view, { action }) => {
    const selected = here().filter(({ id }) => view.selection.has(kit().kb + id));
    ctx.strokeStyle = action;
    ctx.lineWidth = 1.5;
    for (const picture of selected) {
      ctx.beginPath();
      // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
      for (const p of pictureCorners(picture)) ctx.lineTo(...view.toScreen(p));
      ctx.closePath();
      ctx.stroke();
    }
  };
  kit().pv.overlays.unshift(outline);

  /// Lays a picture in the middle of what is looked at: under the plan, or behind the elevation or section in front.
  const lay = async (name: string, { picture, bytes, left, without, onMap }: Chosen) => {
    // Awaited first, because the level and the view are taken from the kit only afterwards.
    await kit().prepareWorkspace();
    const { level, pv, commit, S, kb } = kit();
    if (!level) return app.status(t('model.err.nolevel'), true);
    const { frame, canvas } = ST.drawing ?? {};
    // Found only when a drawing is in front and its storey is among the levels; otherwise the
    // picture goes under the plan.
    const base = frame && S.levels.find(({ id }) => id === frame.storey);
    const [x, y] = base && canvas ? canvas.toPlan(...middleOf(canvas.element.getBoundingClientRect())) : pv.toPlan(...middleOf(ST.modelUi!.planRect()));
    const { api, mid } = app.cur()!.ifc;
    // The map reader is loaded only for a picture that brings a place on the map and goes under
    // the plan.
    const georef = onMap && !base ? (await import('../site/georef/ifc-geo')).readGeoref(api, mid) : null;
    const found = georef?.kind === 'map' ? placeOnMap(georef, kit().writer().storeyWorld(level.id), onMap!) : null;
    // The picture's own scale is corrected by that of the map: 2 mm per pixel and a factor of 1.5
    // give 3. A picture without a scale counts as 1.
    const mapped = found && { x: found.x, y: found.y, angle: found.angle, mmPerPx: (picture.mmPerPx ?? 1) * found.scale };
    // The order of the spreads decides. On an elevation or section the middle of the view wins
    // over a place that the picture brings; in plan the picture's own place wins over the middle,
    // and the one from the map over both.
    const place = base ? { ...picture, x, y, view: frame.key } : { x, y, ...picture, ...mapped };
    // Only the last ending is cut off: "plan.v2.pdf" is named "plan.v2".
    const added = commit(addPicture({ name: name.replace(/\.\w+$/, ''), opacity: FAINT, ...place }, toBase64(bytes), (base ?? level).guid), { label: name, verb: t('model.verb.placed') });
    if (!added) return;
    if (mapped) pv.fit(boxOf(pictureCorners(makePicture(place))));
    if (base) app.select([kb + added.id!]);
    else S.reselect = () => [kb + added.id!];
    // Without a known size the picture is of little use for measuring, so the scaling tool starts
    // right away.
    if (!picture.scaled) startScaling(added.guid);
    app.status([t(mapped ? 'pic.placed.map' : picture.scaled ? 'pic.placed.scaled' : 'pic.placed'), left && t('pic.cut', { n: left }), without && t('pic.without', { list: without })].filter(Boolean).join(' '), !!left);
  };

  return {
    async insert() {
      const entry = app.cur();
      const found = await chooseFile(app);
      if (!found || app.cur() !== entry) return; // a large file takes seconds, and another model may be in front by now
      const { file, chosen } = found;
      // A choice that holds plans goes on to a dialog of its own, which is loaded only then;
      // anything else is laid directly.
      if (!('plans' in chosen)) return lay(file.name, chosen);
      await kit().prepareWorkspace();
      await (await import('./plans-ui')).plansOfPdf(app, kit(), file.name, chosen.plans);
    },
    async paste() {
      const entry = app.cur();
      // A browser that refuses to read the clipboard rejects, and is treated like an empty
      // clipboard.
      const items = await navigator.clipboard.read().catch(() => []);
      const found = items.flatMap((item) => item.types.filter((type) => /^image\/(png|jpeg)$/.test(type)).map((type) => item.getType(type)))[0];
      if (!found) return app.status(t('pic.paste.none'), true);
      const made = await prepare(await found);
      if (app.cur() !== entry) return;
      const name = t('pic.paste.name');
      if ('error' in made) return app.status(t(made.error, { name }), true);
      const { bytes, mime, w, h: high } = made;
      // Nothing is said of a scale here, so lay goes on to ask for one.
      await lay(name, { bytes, picture: { mime, w, h: high } });
    },
    dispose: dispose(
      app.properties.section({ id: 'pictures', order: 10, content: (picked) => section(picked) }),
      app.on('active', () => {
        // Bitmaps hold memory until they are closed. This must come before the map is cleared, as
        // it is the only place that still knows them.
        for (const shown of decoded.values()) if (shown && 'light' in shown) shown.light.close();
        decoded.clear();
        inPlan.clear();
        known = { of: null, version: 0, all: [] };
        problems.invalidate();
        void sync3d();
      }),
      app.on('edit', () => {
        // The kept pictures and lines need no clearing here: they are checked against the file's
        // version and their key when next asked for.
        problems.invalidate();
        void sync3d();
      }),
      () => problems.dispose(),
      () => void SPEC_MOVERS.splice(SPEC_MOVERS.indexOf(mover), 1),
    ),
  };

  function section({ entry, ids }: Picked): SectionContent | null {
    const own = entry === app.cur() ? all().filter(({ id }) => ids.includes(id)) : [];
    // The section shows only if everything selected is a picture of the model in front; a mixed
    // selection gets none.
    if (!own.length || own.length !== ids.length) return null;
    const rows = rowsOf<StoredPicture, Partial<Picture>>(kit(), own, own[0].name, ({ guid }, patch) => changePicture(guid, patch));
    const [picture] = own;
    const { guid, locked, w } = picture;
    const button = (label: string, sign: string, run: () => void) => h('button', { type: 'button', class: 'button small', disabled: locked, onclick: run }, icon(sign, 'small'), t(label));
    const trace = () => {
      const shown = decoded.get(guid);
      if (shown) void import('./trace-ui').then(({ traceUnderlay }) => traceUnderlay(app, kit(), picture, shown)).catch((error: unknown) => {
        // Cancelling the reading comes back as an AbortError. The user asked for it, so nothing is
        // reported.
        if ((error as Error).name !== 'AbortError') app.status(wordsOf(error), true);
      });
    };
    // Aligning and tracing work on lines in plan, so a picture on an elevation or section offers
    // only scaling.
    const planTools = picture.view ? [] : [button('pic.align.tool', alignIcon, () => aligner.start(picture)), button('pic.trace.tool', traceIcon, trace)];
    const tools = [button('pic.scale.tool', scaleIcon, () => startScaling(guid)), ...planTools];
    return {
      id: PICTURE_PSET,
      title: t('pic.title'),
      ...(own.length === 1 ? { element: h('div', { class: 'picture-tools' }, tools) } : {}),
      rows: [
        ...(own.length === 1 ? [rows.length('pic.width', (one) => one.mmPerPx * one.w, (mm) => ({ mmPerPx: mm / w, scaled: true }))] : []),
        rows.number('grid.angle', ({ angle }) => angle, (angle) => ({ angle }), [-360, 360], '°'),
        rows.number('pic.opacity', ({ opacity }) => opacity * 100, (value) => ({ opacity: value / 100 }), [5, 100], '%'),
        rows.flag('pic.in3d', (one) => one.in3d, (on) => ({ in3d: on })),
        rows.flag('pic.locked', (one) => one.locked, (on) => ({ locked: on })),
        ...(own.length === 1 ? layerRows(picture) : []),
      ],
    };
  }

  /// The layers of a drawing, each with a switch.
  function layerRows(picture: StoredPicture): PropertyRow[] {
    const shown = decoded.get(picture.guid);
    if (!shown || !('drawing' in shown)) return [];
    const layers = new Map<string, string[]>();
    // Several groups of lines may carry the same layer name, and share one switch that holds all
    // their keys.
    for (const { layer, key } of shown.drawing.layers) layers.set(layer, [...(layers.get(layer) ?? []), key]);
    // With a single layer a switch would say no more than hiding the picture does.
    if (layers.size < 2) return [];
    const { layersOff: off } = picture;
    return [...layers].slice(0, MOST_LAYERS).map(([name, keys]) => {
      const choices = [true, false].map((on) => ({ value: String(on), label: t(on ? 'pic.layer.on' : 'pic.layer.off') }));
      // A layer counts as off only when all its keys are off: with keys k1 and k2 and only k1 off,
      // it shows as on.
      const value = String(!keys.every((key) => off.includes(key)));
      return {
        label: name || t('pic.layer.none'),
        value: choices.find((each) => each.value === value)!.label,
        choices: choices.map(({ label }) => ({ value: label, label })),
        // Switching on takes all keys of the layer from the list. Switching off adds them, and the
        // set keeps k1 from standing there twice if it was off before.
        edit: (text: string) => void kit().commit(changeLayers(picture.guid, text === choices[0].label ? off.filter((key) => !keys.includes(key)) : [...new Set([...off, ...keys])]), { label: picture.name, verb: t('model.verb.changed'), select: [kit().kb + picture.id] }),
      };
    });
  }
}

const middleOf = ({ x, y, width, height }: DOMRect): [number, number] => [x + width / 2, y + height / 2];

/// Whether a colour of the sheet is a dark one.
function isDark(colour: string): boolean {
  const [r, g, b] = colour.startsWith('#') ? [1, 3, 5].map((at) => parseInt(colour.slice(at, at + 2), 16)) : (colour.match(/\d+/g) ?? []).map(Number);
  // The sum of the three channels against three times 128: #202020 gives 96 and is dark, #808080
  // gives exactly 384 and is not.
  return r + g + b < 384;
}

/// A scan on white paper would glare on a dark sheet; a photograph stays as it is.
function darkened(light: ImageBitmap): CanvasImageSource {
  // Drawing it down to 16 by 16 averages roughly over the whole picture, so only 256 pixels have
  // to be read.
  const small = new OffscreenCanvas(16, 16).getContext('2d', { willReadFrequently: true })!;
  small.drawImage(light, 0, 0, 16, 16);
  const { data } = small.getImageData(0, 0, 16, 16);
  // Every fourth byte is the alpha and is left out, which leaves 768 values to divide by.
  const mean = data.reduce((sum, value, at) => (at % 4 === 3 ? sum : sum + value), 0) / (16 * 16 * 3);
  // A white page with a tenth of it black has a mean of about 230 and is exchanged; a photograph
  // with a mean of 120 is returned as it is.
  if (mean < 190) return light;
  const canvas = new OffscreenCanvas(light.width, light.height);
  const ctx = canvas.getContext('2d')!;
  ctx.drawImage(light, 0, 0);
  // The difference from white turns each channel c into 255 - c, so a paper of 250 becomes 5 and
  // black lines become white.
  ctx.globalCompositeOperation = 'difference';
  ctx.fillStyle = '#fff';
  ctx.fillRect(0, 0, light.width, light.height);
  return canvas;
}
