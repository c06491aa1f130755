/// The window in which DWG and DXF files are looked at: a tab for the model and one for each sheet, layers at the
/// left, facts at the right. It lies over the application while it is open, one drawing at a time.

import { dispose, type Dispose } from '../../base/dispose';
import type { Entity } from '../../formats/dwg/entities';
import type { DrawingModel } from '../../formats/dwg/model';
import { busy } from '../../shell/busy/busy';
import { mountMessages } from '../../shell/dialogs/message';
import { displayColor } from '../../shell/drawing/colours';
import { compileDrawing } from '../../shell/drawing/compile';
import type { CompiledDrawing, Space } from '../../shell/drawing/compiled';
import { DrawingView } from '../../shell/drawing/drawing-view';
import { cornerAt, entityAt, findTexts, type PickedEntity, type Place, placeAt } from '../../shell/drawing/pick';
import { followDrawing } from '../../shell/drawing/pointer';
import type { HostFile } from '../../shell/files/host-file';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { onSpaceChange } from '../../shell/look/space';
import { t } from '../../shell/texts/i18n';
import { rove } from '../../shell/workspace/roving';
import { standardFor } from '../core/office/store';
import type { HalvynContext } from '../core/state';
import { type Drawing3D, dynamicBlockPanel, mountDrawing3D } from './drawing-3d-ui';
import { csvName, equipmentCsv, equipmentList } from './equipment';
import { renderEquipment } from './equipment-ui';
import { drawingFacts, entityFacts } from './facts-ui';
import { draftingApplication, editDrawing } from './handoffs';
import { createLayers } from './layers-ui';
import { fillLinked, findFile, findLinked, indexFolder, linkedDrawings, type FolderIndex } from './linked';
import { linksPanel } from './links-ui';
import { asLayers, missingLayers } from './office-layers';
import type { DrawingKind } from '../../shell/drawing/read/read-drawing';
import { parseDrawing } from './read-drawing';
import { chooseVersion, type SavedCopy } from './save-dwg-ui';
import { amount, unitMark } from './units';
import { formatName } from './versions';
import './drawings.css';

/**
 * Adds the fields of this window to the shared state. They are optional, as the state exists
 * before a drawing has been opened.
 */
declare module '../core/state' {
  interface State {
    dwgView?: DrawingView | null;
    lastDwg?: { file: HostFile } | null;
    dwgOpen?: { xrefs: boolean } | null;
    folder?: { index: FolderIndex } | null; // the open folder, when the host gave one
  }
}

/**
 * At first model and own are the same object. Once linked files are filled in, model and drawing
 * are replaced while own stays, so that a saved copy does not take in what belongs to other files.
 */
export interface OpenDrawing {
  file: HostFile;
  model: DrawingModel; // with the linked drawings that are at hand
  own: DrawingModel; // without them, as the file has it
  drawing: CompiledDrawing;
  format: string; // "AC1027" or "DXF"
}

const REACH = 8; // px round the pointer

/**
 * The one window there is. A second drawing reuses it, and closing sets it back to null.
 */
let shown: DrawingWindow | null = null;

/// Opens a drawing in the place of the one before. `emptied` is told when it closes and no model is open either.
export async function openDrawing(app: HalvynContext, file: HostFile, kind: DrawingKind, emptied: () => void): Promise<void> {
  // Reading and compiling come before the window is touched, so a file that cannot be read leaves
  // the earlier drawing on show.
  const opened = await busy({ title: t('dwg.reading', { file: file.name }) }, async (): Promise<OpenDrawing> => {
    const { model, tag } = await parseDrawing(file, kind);
    return { file, model, own: model, drawing: compileDrawing(model), format: tag || kind.toUpperCase() };
  });
  // The callback matters for the first drawing of a window alone; later ones find the window there
  // and keep the callback it was made with.
  shown ??= createWindow(app, () => {
    shown = null;
    if (!app.models.length) emptied();
  });
  shown.show(opened);
  const n = Object.values(opened.model.report.counts).reduce((sum, count) => sum + count, 0);
  app.status(t('dwg.opened', { file: file.name, n }), false, true);
}

interface DrawingWindow {
  show(opened: OpenDrawing): void;
}

const ICONS = iconNames('file-vector', 'cube', 'file', 'list-details', 'pencil', 'maximize', 'printer', 'ruler-measure', 'search', 'x', 'file-export');
type IconName = (typeof ICONS)[number];

/**
 * Builds the elements once and keeps the state of the window in closures; show then fills it for
 * each drawing. The 3D view, the equipment list and measuring exclude one another, which enter3d,
 * showEquipment and selectSpace see to by ending the others.
 */
function createWindow(app: HalvynContext, closed: () => void): DrawingWindow {
  const { ST, stage } = app;
  let opened: OpenDrawing | null = null;
  // The pick of the flat view. A pick in 3D does not change it, so it comes back when the 3D view
  // is left.
  let picked: PickedEntity | null = null;
  // The last search, with the index of the hit shown; -1 means that none has been shown yet.
  let found: { at: number; places: ReturnType<typeof findTexts>; text: string } = { at: -1, places: [], text: '' };
  // Null while not measuring. With no from it waits for the first point, with done false the end
  // follows the pointer, and with done true the line stays until the next click starts another.
  let measure: { from: Place | null; to: [x: number, y: number] | null; done: boolean } | null = null;
  let solid: Drawing3D | null = null; // the 3D view while it shows
  // The corner that a click would catch, marked while measuring.
  let corner: { place: Place; at: [x: number, y: number] } | null = null;
  let copies: SavedCopy | null = null; // the last copy that was saved

  const tool = (name: IconName, label: string, run: () => void) => h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name));
  const name = h('b', { class: 'name' });
  const badge = h('span', { class: 'badge' });
  const search = h('input', { class: 'input', type: 'search', placeholder: t('dwg.find'), 'aria-label': t('dwg.find') });
  const listing = tool('list-details', t('dwg.equipment'), () => showEquipment(!equipment));
  const drafting = draftingApplication();
  const measuring = tool('ruler-measure', t('dwg.measure'), () => startMeasuring(!measure));
  const printing = tool('printer', t('dwg.print'), () => {
    view.print = !view.print;
    printing.setAttribute('aria-pressed', String(view.print));
    recolour();
  });
  const saving = tool('file-export', t('dwg.save'), () => {
    // The file's own model is saved, without the linked drawings. Afterwards nothing is picked, so
    // that the facts show the notes on the copy.
    if (opened) chooseVersion(app, saving, { name: opened.file.name, format: opened.format, model: opened.own, picture: canvas }, (copy) => {
      copies = copy;
      pick(null);
    });
  });
  const bar = h(
    'header',
    { class: 'bar' },
    h('span', { class: 'mark' }, icon('file-vector')),
    name,
    badge,
    h('span', { class: 'grow' }),
    h('label', { class: 'text-find' }, icon('search', 'small'), search),
    listing,
    measuring,
    tool('maximize', t('dwg.fit'), () => (solid ? solid.view.extents() : view.fit())),
    printing,
    saving,
    drafting && tool('pencil', t('dwg.edit', { app: drafting.name }), () => void editDrawing(app, !!ST.dwgOpen?.xrefs)),
    tool('x', t('dwg.close'), () => close()),
  );
  const tabs = h('div', { class: 'tabs boxed', role: 'tablist', 'aria-label': t('dwg.spaces') });
  const roving = rove(tabs, '[role="tab"]', true);
  const canvas = h('canvas', { class: 'drawing-canvas', tabIndex: 0, role: 'img' });
  const facts = h('div', { class: 'facts' });
  const side = h('aside', { class: 'panel right' }, h('div', { class: 'heading' }, h('h2', null, t('dwg.properties'))), facts);
  const messages = h('div', { class: 'messages' });
  const readout = h('span', { class: 'readout' });
  const blank = h('p', { class: 'blank-sheet', hidden: true }, t('dwg.blank'));
  const stagePane = h('div', { class: 'sheet-pane' }, canvas, blank);
  const element = h('div', { class: 'drawing-window', role: 'region', tabIndex: -1 }, bar, tabs, h('div', { class: 'body' }), h('footer', { class: 'status' }, messages, readout));
  app.root.append(element);
  const view = (ST.dwgView = new DrawingView(canvas));
  // Worked out anew at each call, because the standard and the layers of the file can both change
  // while the window is open.
  const missing = () => (opened ? missingLayers(standardFor(app.cur()).standard, opened.own) : []);
  const layers = createLayers(view, () => solid?.view.hide(view.hidden), {
    missing: () => missing().length,
    add() {
      if (!opened) return;
      const made = asLayers(missing());
      const { own, model, drawing } = opened;
      // The two models can share one list of layers. The Set makes such a list count once, as the
      // new layers would otherwise be added to it twice.
      for (const list of new Set([own.tables.layers, model.tables.layers])) list.push(...made);
      // The compiled drawing has its own list, with colours ready to show, so it is extended
      // separately and sorted by name again.
      drawing.layers.push(...made.map(({ name: layer, color }) => ({ name: layer, color: displayColor(color), off: false })));
      drawing.layers.sort((a, b) => a.name.localeCompare(b.name));
      layers.refresh();
      app.status(t('dwg.layers.added', { n: made.length }), false, true);
    },
  });
  element.querySelector('.body')!.append(layers.element, stagePane, side);

  // The theme has to be read first, since the layer list and the drawing are then redrawn with its
  // colours.
  const recolour = () => {
    view.theme();
    layers.refresh();
    view.render();
  };

  // ---- spaces

  const sheetName = (space: Space) => (space.kind === 'model' ? t('dwg.model') : space.name);
  // When 3D is switched off, the tab of the space that the flat view still holds is marked again.
  const press3D = (on: boolean) => {
    for (const tab of tabs.children) tab.setAttribute('aria-selected', String((tab as HTMLElement).dataset.space === (on ? '3d' : view.space?.key)));
    roving.update();
  };
  const enter3d = () => {
    // A click on the tab while 3D already shows must not mount a second view.
    if (solid || !opened) return;
    showEquipment(false);
    startMeasuring(false);
    canvas.hidden = readout.hidden = blank.hidden = true;
    solid = mountDrawing3D(app, stagePane, pickSolid);
    solid.open(opened.model, unitMark(opened.model));
    // The new 3D view knows nothing of the layers already switched off or of the pick, so both are
    // handed over after opening.
    solid.view.hide(view.hidden);
    pickSolid(picked?.entity ?? null);
    press3D(true);
  };
  // Called freely by whatever needs the flat view; it does nothing when 3D is not showing.
  const leave3d = () => {
    if (!solid) return;
    solid.dispose();
    solid = null;
    canvas.hidden = readout.hidden = false;
    press3D(false);
    pick(picked);
    // The pane may have changed its size while the canvas was hidden, so it is measured again once
    // it is visible.
    view.resize();
  };
  // Shows a space by its key. With refit false the zoom stays, which callers need that have just
  // moved the view to a point or that only want to measure.
  const selectSpace = (key: string, refit = true) => {
    leave3d();
    showEquipment(false);
    // Looked up in the current drawing, as openLinked can replace it; an unknown key leaves the
    // flat view as it is.
    const space = opened?.drawing.spaces.find((each) => each.key === key);
    if (!space) return;
    if (space !== view.space || refit) view.select(space, refit);
    // The note for an empty space appears when there is no paper and the bounds were never filled,
    // which leaves minX infinite.
    blank.hidden = !!space.paper || Number.isFinite(space.bounds.minX);
    for (const tab of tabs.children) tab.setAttribute('aria-selected', String((tab as HTMLElement).dataset.space === key));
    canvas.setAttribute('aria-label', `${opened!.file.name}, ${sheetName(space)}`);
    // A measurement belongs to the space in which it began, so it ends here.
    startMeasuring(false);
    roving.update();
  };
  const drawTabs = () => {
    const { spaces } = opened!.drawing;
    // The handlers hold a key and not a space to select, so the tabs go on working after
    // openLinked has compiled the drawing again. No tab is marked until selectSpace runs.
    tabs.replaceChildren(
      ...spaces.map((space) =>
        h('button', { type: 'button', role: 'tab', 'data-space': space.key, 'aria-selected': false, onclick: () => selectSpace(space.key) }, icon(space.kind === 'model' ? 'file-vector' : 'file', 'small'), h('span', null, sheetName(space))),
      ),
      h('button', { type: 'button', role: 'tab', 'data-space': '3d', 'aria-selected': false, onclick: enter3d }, icon('cube', 'small'), h('span', null, t('dwg.3d'))),
    );
  };

  // ---- picking

  const tell = (entity: Entity | null) => {
    // Without an entity the facts are those of the whole drawing. Parts that are null are filtered
    // out, because replaceChildren would write them as the text "null".
    if (opened) facts.replaceChildren(...(entity ? entityFacts(entity, opened.model) : [...drawingFacts(opened.format, opened.model, opened.drawing), savedNotes(copies), dynamicBlockPanel(opened.model), links()].filter((part) => part !== null)));
  };
  const pick = (next: PickedEntity | null) => {
    picked = next;
    tell(next?.entity ?? null);
    view.render();
  };
  // Keeps the 3D mark and the facts in step, and leaves the flat pick untouched.
  const pickSolid = (entity: Entity | null) => {
    solid?.pick(entity);
    tell(entity);
  };
  // Runs at the end of a drawing of the view, in px of the canvas. The measured line comes last
  // because its label changes the fill, the line width and the font.
  view.overlays.push((ctx) => {
    ctx.strokeStyle = ctx.fillStyle = view.colors.action;
    ctx.lineWidth = 2;
    ctx.lineCap = ctx.lineJoin = 'round';
    if (picked) outline(ctx, view, picked);
    if (corner) dot(ctx, corner.place, corner.at, 4);
    if (measure?.from && measure.to) measureLine(ctx, measure.from, measure.to);
  });

  // Takes a point from the coordinates of a place to the sheet with m, and from there to the
  // canvas. With m [0.01, 0, 0, 0.01, 100, 50], the point (2000, 1000) of a viewport lies at (120,
  // 60) on the sheet.
  const px = ({ m }: Place, [x, y]: readonly [number, number]) => view.toCanvas(m[0] * x + m[2] * y + m[4], m[1] * x + m[3] * y + m[5]);
  const dot = (ctx: CanvasRenderingContext2D, place: Place, at: readonly [number, number], size: number) => {
    const [x, y] = px(place, at);
    ctx.strokeRect(x - size, y - size, size * 2, size * 2);
  };
  const measureLine = (ctx: CanvasRenderingContext2D, from: Place, to: readonly [number, number]) => {
    // Both ends go through the matrix of the first place, which is why measureAt starts anew when
    // a point lies in another space.
    const [x0, y0] = px(from, [from.x, from.y]);
    const [x1, y1] = px(from, to);
    ctx.beginPath();
    ctx.moveTo(x0, y0);
    ctx.lineTo(x1, y1);
    ctx.stroke();
    // The length is taken in the coordinates of the place and not in px or on paper, so a
    // measurement in a viewport gives the size in the model.
    const text = `${amount(Math.hypot(to[0] - from.x, to[1] - from.y))} ${markOf(from.space)}`;
    ctx.font = `600 12px ${getComputedStyle(element).fontFamily}`;
    // The font must be set before this, as the width of the label depends on it.
    const width = ctx.measureText(text).width;
    const [x, y] = [(x0 + x1) / 2, (y0 + y1) / 2];
    ctx.fillStyle = view.colors.paper;
    ctx.beginPath();
    ctx.roundRect(x - width / 2 - 8, y - 12, width + 16, 24, 5);
    ctx.fill();
    ctx.lineWidth = 1;
    ctx.stroke();
    ctx.fillStyle = view.colors.ink;
    ctx.textAlign = 'center';
    ctx.textBaseline = 'middle';
    ctx.fillText(text, x, y);
  };
  const markOf = (space: Space) => (space.kind === 'model' ? unitMark(opened!.model) : (space.paperUnit ?? ''));

  // ---- equipment

  let equipment: HTMLElement | null = null;
  const showEquipment = (on: boolean) => {
    listing.setAttribute('aria-pressed', String(on));
    // Asking for the state that is already there changes nothing. This also ends the round trip
    // through selectSpace, which closes the list itself.
    if (on === !!equipment || !opened) return;
    equipment?.remove();
    equipment = null;
    if (!on) return;
    leave3d();
    const { file, model, drawing } = opened;
    // A key that no space has falls back to the first space, so there is a name in any case.
    const nameOf = (key: string) => sheetName(drawing.spaces.find((space) => space.key === key) ?? drawing.spaces[0]);
    const rows = equipmentList(model, drawing);
    equipment = h('div', { class: 'equipment', role: 'region', 'aria-label': t('dwg.equipment') });
    renderEquipment(equipment, rows, {
      sheetName: nameOf,
      sheetWord: t('equip.sheet'),
      intro: t('equip.intro', { n: rows.length }),
      onShow(row) {
        // A place that appears on a sheet is preferred, as it can be shown in its context;
        // otherwise the first place is used.
        const place = row.places.find(({ sheets }) => sheets.length) ?? row.places[0];
        showEquipment(false); // the zoom counts from the size of the canvas
        const key = view.focusModelPoint(place.x, place.y, place.sheets[0]);
        // The view already stands at the point, and a refit would throw that zoom away.
        selectSpace(key, false);
        app.status(t(row.category ? 'equip.ringed.cat' : 'equip.ringed', { no: row.no, category: row.category, sheet: nameOf(key) }));
      },
      onCsv: (shownRows, label, choice) =>
        void app.guard(async () => {
          const name = csvName(file.name, label, choice);
          // The byte order mark at the start lets spreadsheet programs recognise the text as
          // UTF-8.
          const saved = await app.host.download(`\ufeff${equipmentCsv(shownRows, nameOf)}`, name, 'text/csv;charset=utf-8');
          if (saved) app.status(t('equip.downloaded', { file: saved, n: shownRows.length, count: amount(shownRows.length) }), false, true);
        }),
    });
    stagePane.append(equipment);
  };

  // ---- linked files

  const added = new Map<string, HostFile>(); // by the person, by name in small letters
  // Lists what the drawing refers to and where it was found; an empty place means not found. A
  // picture counts as found once it has been loaded into the view.
  const links = () => {
    if (!opened) return null;
    const drawings = linkedDrawings(opened.model).map(({ name: linked, xrefPath }) => ({ name: linked, where: findLinked(linked, xrefPath, added, ST.folder)?.where ?? '' }));
    const pictures = opened.drawing.pictures.map(({ ref, name: picture }) => ({ name: picture, where: view.pictures.has(ref) ? (findFile(picture, ref, added, ST.folder)?.where ?? '') : '' }));
    // Browsers without a folder picker get no button for one.
    const folders = app.host.kind === 'desktop' || 'showDirectoryPicker' in window;
    return linksPanel(drawings, pictures, () => void app.guard(addFiles), folders ? () => void app.guard(chooseFolder) : null);
  };
  const addFiles = async () => {
    const types = [{ description: t('dwg.links'), extensions: ['.dwg', '.png', '.jpg', '.jpeg', '.gif', '.bmp', '.webp'] }];
    // Names are kept in small letters so that case makes no difference; a later file of the same
    // name replaces the earlier one.
    for (const file of await app.host.openFile(types, true)) added.set(file.name.toLowerCase(), file);
    await openLinked();
  };
  const chooseFolder = async () => {
    const folder = await app.host.pickFolder(false, 'drawings', t('dwg.links.folder'));
    if (!folder) return;
    // Kept in the shared state and not in the window, so the next drawing looks for its links in
    // the same folder.
    ST.folder = { index: await indexFolder(folder) };
    await openLinked();
  };
  /// Shows the linked files that are at hand in their places.
  const openLinked = async () => {
    // Remembered because the person can open another drawing while files are being read; the check
    // after the loops compares with it.
    const base = opened;
    if (!base) return;
    for (const { ref, name: picture } of base.drawing.pictures) {
      const found = view.pictures.has(ref) ? null : findFile(picture, ref, added, ST.folder);
      if (found) view.pictures.set(ref, await createImageBitmap(await found.file.file()));
    }
    // Each linked drawing found gives a new model built on the last one. Those that already have
    // entities are skipped, so repeated calls add the files still absent.
    let { model } = base;
    for (const { name: linked, xrefPath, entities } of linkedDrawings(model)) {
      const found = entities.length ? null : findLinked(linked, xrefPath, added, ST.folder);
      if (found) model = fillLinked(model, linked, (await parseDrawing(found.file, 'dwg')).model);
    }
    if (opened !== base) return;
    // The same object means that no drawing was filled in. The pick is still cleared, since that
    // redraws the view with new pictures and refreshes the list of links.
    if (model === base.model) return pick(null);
    const drawing = compileDrawing(model);
    // Read before view.open takes the new drawing, so that the person comes back to the same tab.
    const key = view.space?.key ?? 'model';
    opened = { ...base, model, drawing };
    view.open(drawing);
    layers.refresh();
    selectSpace(key);
    // An old pick points into the batches of the drawing that was just replaced.
    pick(null);
  };

  // ---- measuring

  const startMeasuring = (on: boolean) => {
    // This has to come before measure is set: selectSpace leaves 3D and the equipment list, but
    // also ends measuring by calling back with false.
    if (on) selectSpace(view.space?.key ?? 'model', false);
    measure = on ? { from: null, to: null, done: false } : null;
    corner = null;
    measuring.setAttribute('aria-pressed', String(on));
    canvas.classList.toggle('measuring', on);
    if (on) app.status(t('dwg.measure.hint').replace(/[[\]]/g, ''));
    view.render();
  };
  // The corner within 12 px of the pointer, or null. The reach is wider than for picking, which
  // makes corners easier to catch.
  const caught = (x: number, y: number): typeof corner => {
    const place = placeAt(view, x, y);
    if (!place) return null;
    const at = cornerAt(place, REACH * 1.5, view.hidden);
    return at && { place, at };
  };
  const measureAt = (x: number, y: number, event: PointerEvent) => {
    const place = placeAt(view, x, y);
    if (!place || !measure) return;
    const at = caught(x, y)?.at ?? [place.x, place.y];
    // A first click, a click after a finished line and a click in another space each set a new
    // start. The spread keeps the matrix of the place for drawing the line later.
    if (!measure.from || measure.done || place.space !== measure.from.space) {
      measure = { from: { ...place, x: at[0], y: at[1] }, to: null, done: false };
      return view.render();
    }
    const { from } = measure;
    // With Shift the line is kept straight along one axis, even when a corner was caught.
    const to: [number, number] = event.shiftKey ? square(from, at) : [at[0], at[1]];
    measure = { from, to, done: true };
    const [dx, dy] = [to[0] - from.x, to[1] - from.y];
    app.status(t('dwg.measured', { length: amount(Math.hypot(dx, dy)), units: markOf(from.space), dx: amount(dx), dy: amount(dy) }));
    view.render();
  };

  const pointer = followDrawing(view, {
    click(x, y, event) {
      if (measure) return measureAt(x, y, event);
      const place = placeAt(view, x, y);
      // Inside a viewport the entity of the model comes first. If there is none and the place is
      // not the sheet itself, the same px is tried on the sheet, so that lines drawn over a
      // viewport can be picked.
      pick(place && (entityAt(place, REACH, view.hidden) ?? (place.space === view.space ? null : entityAt({ ...place, ...sheetPlace(x, y) }, REACH, view.hidden))));
    },
    move(x, y) {
      const place = placeAt(view, x, y);
      readout.textContent = place ? `x ${amount(place.x)}   y ${amount(place.y)}   ${markOf(place.space)}` : '';
      if (!measure) return;
      corner = caught(x, y);
      // The loose end follows the pointer while the line is open and the pointer is in the space
      // where it began; elsewhere it stays at its last place.
      if (measure.from && !measure.done && place?.space === measure.from.space) measure.to = corner?.at ?? [place.x, place.y];
      view.render();
    },
    leave: () => (readout.textContent = ''),
  });
  /// The same px on the sheet itself, where a viewport has nothing.
  const sheetPlace = (x: number, y: number): Place => {
    const [sx, sy] = view.toDrawing(x, y);
    // The coordinates are already those of the sheet, so the matrix changes nothing.
    return { space: view.space!, x: sx, y: sy, unit: view.zoom, m: [1, 0, 0, 1, 0, 0] };
  };

  // ---- finding texts

  const find = () => {
    const text = search.value.trim();
    if (!text) return;
    // The search runs again only when the text has changed; otherwise Enter moves on to the next
    // hit.
    if (found.text !== text) found = { at: -1, places: findTexts(view, text), text };
    if (!found.places.length) return app.status(t('dwg.find.none', { text }), true);
    // Starting from -1, three hits are shown as 0, 1, 2 and then 0 again.
    found.at = (found.at + 1) % found.places.length;
    const key = view.focus(found.places[found.at]);
    selectSpace(key, false);
    app.status(t('dwg.find.at', { at: found.at + 1, n: found.places.length }));
  };
  search.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') find();
  });

  // ---- the window

  const layout = stage.layout;
  app.take(null);
  stage.show('3d'); // the plan editor below takes keys while it shows
  // Elements that are already inert are left out, so that closing does not wake something that was
  // switched off for another reason.
  const covered = [...app.root.children].filter((each): each is HTMLElement => each instanceof HTMLElement && each !== element && !each.inert);
  for (const each of covered) each.inert = true;
  const before = ST.mode;
  ST.mode = 'dwg';
  const models = app.models.length;
  // Keys stop here, so that the shortcuts of the covered application do not act. Ctrl or Cmd with
  // O is let through.
  const press = (event: KeyboardEvent) => {
    const command = event.ctrlKey || event.metaKey;
    if (command && event.key.toLowerCase() === 'o') return; // opens another file
    event.stopPropagation();
    if (event.key === 'Escape') {
      // Escape undoes one thing at a time, the most passing first: measuring, then the pick in 3D
      // or in the flat view, then the mark of a found text.
      if (measure) startMeasuring(false);
      else if (solid) pickSolid(null);
      else if (picked) pick(null);
      else if (view.mark) {
        view.mark = null;
        view.render();
      }
    } else if (event.target === canvas && !command && !event.altKey) {
      // The sheet moves against the arrow, so the right arrow pushes it 60 px to the left and
      // shows what lies further right.
      const step = { ArrowLeft: [60, 0], ArrowRight: [-60, 0], ArrowUp: [0, 60], ArrowDown: [0, -60] }[event.key];
      if (step) view.panBy(step[0], step[1]);
      else if (event.key === '+' || event.key === '-') view.zoomAt(event.key === '+' ? 1.25 : 0.8, view.width / 2, view.height / 2);
      else if (event.key.toLowerCase() === 'f') view.fit();
    } else if (command && event.key.toLowerCase() === 'f') {
      // Keeps the browser's own search from opening in place of the field here.
      event.preventDefault();
      search.focus();
    }
  };
  element.addEventListener('keydown', press);
  // Until the person has moved the view, a new size fits the drawing again; after that their
  // position is kept.
  const sized = new ResizeObserver(() => (view.moved ? view.resize() : view.fit()));
  sized.observe(canvas);
  const parts: Dispose[] = [
    mountMessages(messages),
    pointer,
    () => sized.disconnect(),
    () => roving.dispose(),
    onSpaceChange(recolour),
    app.on('models', (now) => now.length > models && close()),
  ];
  // Undoes what opening did. The 3D view goes first because leave3d still uses the flat view, and
  // closed comes last, when the state no longer refers to this window.
  const close = () => {
    leave3d();
    dispose(...parts)();
    element.remove();
    for (const each of covered) each.inert = false;
    stage.show(layout);
    // A current model takes over the mode. A mode of dwg from before is not restored, as no
    // drawing is open any more.
    ST.mode = app.cur() ? 'ifc' : before === 'dwg' ? null : before;
    ST.dwgView = ST.lastDwg = ST.dwgOpen = null;
    ST.workspace?.refresh();
    closed();
  };

  return {
    show(next) {
      // Must come before opened changes, because leaving 3D shows the facts of the old pick out of
      // the old model.
      leave3d();
      opened = next;
      ST.lastDwg = { file: next.file };
      ST.dwgOpen = { xrefs: linkedDrawings(next.model).length > 0 };
      // Added files, pictures, notes and hits belong to the drawing before and must not carry
      // over.
      added.clear();
      copies = null;
      view.pictures.clear();
      name.textContent = next.file.name;
      badge.textContent = formatName(next.format);
      element.setAttribute('aria-label', next.file.name);
      found = { at: -1, places: [], text: '' };
      view.open(next.drawing);
      layers.refresh();
      drawTabs();
      // Marks the tab that drawTabs has just made and fits the model, so it has to follow both
      // drawTabs and view.open.
      selectSpace('model');
      pick(null);
      canvas.focus({ preventScroll: true });
      // A folder chosen for an earlier drawing is searched at once, without asking.
      if (ST.folder) void app.guard(openLinked);
    },
  };
}

/// What the last saved copy could not hold.
function savedNotes(copy: SavedCopy | null): HTMLElement | null {
  if (!copy?.notes.length) return null;
  return h('details', { class: 'section', open: true }, h('summary', null, t('dwg.save.notes')), h('p', { class: 'note' }, copy.name), copy.notes.map((note) => h('p', { class: 'note' }, note)));
}

/// The end of a measured line, straight along the nearer axis.
function square(from: Place, [x, y]: readonly [number, number]): [number, number] {
  // From (0, 0), a point at (10, 3) becomes (10, 0) and one at (3, 10) becomes (0, 10). Equal
  // distances give a vertical line.
  return Math.abs(x - from.x) > Math.abs(y - from.y) ? [x, from.y] : [from.x, y];
}

/// Everything that belongs to the picked entity, drawn over the drawing.
function outline(ctx: CanvasRenderingContext2D, view: DrawingView, { index, place, batches }: PickedEntity): void {
  // The pick outlives a change of tab. On a space without viewports, a pick from another space has
  // no place and is not drawn.
  if (place.space !== view.space && !view.space?.viewports.length) return;
  const { m } = place;
  const trace = (points: readonly number[]) => {
    // Points are a flat list of x and y; the first starts a new part of the path, so separate
    // lines are not joined.
    for (let i = 0; i < points.length; i += 2) {
      const [x, y] = view.toCanvas(m[0] * points[i] + m[2] * points[i + 1] + m[4], m[1] * points[i] + m[3] * points[i + 1] + m[5]);
      if (i) ctx.lineTo(x, y);
      else ctx.moveTo(x, y);
    }
  };
  ctx.beginPath();
  for (const { lines, lineOf, fills, fillOf, texts, textOf } of batches) {
    // The lists run side by side: lineOf[i] names the owner of lines[i], and likewise for fills
    // and texts. An entity can have parts in several batches.
    lines.forEach((line, i) => lineOf[i] === index && trace(line));
    fills.forEach(({ rings }, i) => fillOf[i] === index && rings.forEach(trace));
    texts.forEach(({ x, y, h: height, rot, s }, i) => {
      if (textOf[i] !== index) return;
      // The width is estimated at 0.6 of the height for a character, without measuring the font:
      // 10 characters at a height of 2.5 give 15. The text is then underlined along its rotation.
      const run = s.length * 0.6 * height;
      trace([x, y - height * 0.3, x + Math.cos(rot) * run, y + Math.sin(rot) * run - height * 0.3]);
    });
  }
  ctx.stroke();
}
