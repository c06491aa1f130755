/// The Setting out panel: points of the model for a surveyor, as a file for the instrument; and the shots that come back,
/// held against what was to be built. The points show in the plan with their names, and in the 3D view.

import { dispose, type Dispose } from '../../../base/dispose';
import { csvText } from '../../../base/csv';
import type { Point } from '../../../base/plane';
import { typedNumber } from '../../../base/typed-number';
import { h } from '../../../shell/look/h';
import { fmtLen, unitMark } from '../../core/units';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { apply, invert, type Vec3 } from '../../ifc/geometry/math';
import type { DrawExtension } from '../../plan/draw/kit';
import { fileToViewer, readGeoref, type GeorefRecord } from '../georef/ifc-geo';
import { fieldPoints, inUnits, KINDS, UNIT_MM, type PointCoords, type PointKind, type PointUnit, type SetOut } from './field-points';
import { comparePoints, compareTable, formatPoints, MATCHES, numberPoints, parsePoints, POINT_FORMATS, type Compared, type FieldPoint, type ReadPoints } from './point-files';
import { pointLayer, type PointLook } from './points-3d';
import './setting-out.css';

const BIGGEST = 20 * 1024 * 1024; // bytes of a file of shots
const TOLERANCE = 10; // mm
const LISTED = 300; // rows

type Made = SetOut & { n: string };

/**
 * A snapshot taken by `make`. The unit and the coordinates are kept with the points, so changing a
 * select later does not alter how points already made are drawn, compared or written. `points`
 * serves the views and `given` the files and the comparison; the name `n` ties the two together.
 */
interface State {
  entry: ModelEntry;
  revision: number;
  points: Made[]; // in the file's axes, mm
  given: (FieldPoint & Made)[]; // as they are written
  unit: PointUnit;
  coords: PointCoords;
  unitMm: number;
  georef: GeorefRecord | null;
}

export interface SettingOut {
  element: HTMLElement;
  picture: DrawExtension;
  dispose: Dispose;
}

export function createSettingOut(app: HalvynContext): SettingOut {
  const { t, ST } = app;
  // The kit must exist before this panel is created; the assertion gives no message of its own if
  // it doesn't.
  const { kit } = ST.modelUi!;
  const layer = pointLayer(ST.viewer);
  let state: State | null = null;
  // The shots outlive a comparison: `make` drops `compared` but keeps these, so a new tolerance or
  // way of matching can compare them again without opening the file.
  let built: (ReadPoints & { file: string }) | null = null;
  let compared: Compared[] | null = null;

  const choice = (key: string, values: readonly (readonly [string, string])[]) => h('select', { class: 'select', 'aria-label': t(key) }, values.map(([value, words]) => h('option', { value }, words)));
  const field = (key: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(key)), control);
  const kinds = KINDS.map((kind) => ({ kind, box: h('input', { type: 'checkbox', checked: kind === 'column' || kind === 'wall' }) }));
  const coords = choice('fieldpts.coords', (['model', 'survey'] as const).map((each) => [each, t(`fieldpts.coords.${each}`)]));
  const unit = choice('fieldpts.unit', (Object.keys(UNIT_MM) as PointUnit[]).map((each) => [each, t(`fieldpts.unit.${each}`)]));
  const first = h('input', { class: 'input', inputMode: 'numeric', value: '1' });
  const prefix = h('input', { class: 'input', value: '' });
  const format = choice('fieldpts.format', POINT_FORMATS.map((each) => [each, each]));
  const ending = choice('fieldpts.ending', [['csv', t('fieldpts.ending.csv')], ['txt', t('fieldpts.ending.txt')]]);
  const tolerance = h('input', { class: 'input', inputMode: 'decimal', value: String(TOLERANCE) });
  const match = choice('fieldpts.match', MATCHES.map((each) => [each, t(`fieldpts.match.${each}`)]));
  const list = h('div', { class: 'list' });
  const save = h('button', { type: 'button', class: 'button', disabled: true }, t('fieldpts.save'));
  const read = h('button', { type: 'button', class: 'button', disabled: true }, t('fieldpts.read'));
  const report = h('button', { type: 'button', class: 'button', disabled: true }, t('fieldpts.report'));
  const clear = h('button', { type: 'button', class: 'button', disabled: true }, t('fieldpts.clear'));
  const stale = h('p', { class: 'muted', hidden: true }, t('fieldpts.stale'));

  // Only the last ending goes: `house.v2.ifc` becomes `house.v2`.
  const stem = () => (state?.entry.name ?? 'model').replace(/\.\w+$/, '');

  const draw = () => {
    if (!state || state.entry !== app.cur()) layer.show([]);
    else {
      const { entry, points, unitMm, coords: system, unit: own } = state;
      const toView = fileToViewer({ api: entry.ifc.api, mid: entry.ifc.mid, placed: ST.viewer.modelMatrix(entry.mi) });
      // The points are in mm but the matrix takes the file's own unit, so they are divided first:
      // 6000 mm in a file in metres (`unitMm` 1000) goes in as 6.
      const at = (p: Vec3): Vec3 => apply(toView, ...(p.map((mm) => mm / unitMm) as Vec3));
      const rows = new Map(compared?.map((row) => [row.n, row]));
      layer.show(points.map(({ n, x, y, z }) => {
        const row = rows.get(n);
        // The offsets of a comparison are in the unit of `given`, and this brings them back to mm.
        // In feet an offset of 0.5 becomes 152.4 mm.
        const k = UNIT_MM[own];
        // on the map the offsets run along its grid, not along the model
        const to = row?.asBuilt && system === 'model' ? at([x + row.dx * k, y + row.dy * k, z + (Number.isFinite(row.dz) ? row.dz * k : 0)]) : undefined;
        return { at: at([x, y, z]), look: lookOf(row), to };
      }));
    }
    // The plan draws its crosses through `picture.scene` below, which reads the same state, so it
    // has to be built again whenever the 3D layer changes.
    if (kit.S.on) kit.buildScene();
  };

  // Brings the buttons, the note and the list in line with the state, and leaves both views alone.
  // An edit of the model calls only this: the points stay where they were made, and the note says
  // that the model has moved on.
  const fill = () => {
    save.disabled = read.disabled = clear.disabled = !state?.points.length;
    report.disabled = !compared;
    stale.hidden = !state || state.entry.editor.revision === state.revision;
    const number = (value: number, dec = state?.unit === 'mm' ? 0 : 3) => (Number.isFinite(value) ? value.toFixed(dec) : '');
    // The second item is `false` when nothing was cut off, so callers filter the result before
    // they put it in the page. With 450 rows the table holds 300 and the note speaks of 150.
    const table = (head: string[], rows: HTMLElement[], all: number) => [
      h('table', { class: 'table' }, h('thead', null, h('tr', null, head.map((each) => h('th', null, each)))), h('tbody', null, rows)),
      all > LISTED && h('p', { class: 'muted' }, t('fieldpts.more', { n: all - LISTED })),
    ];
    // Gives a handler for one row. The point is looked up on the click, and its id becomes a key
    // of the viewer by adding the model's `keyBase`. A shot that matched no point has an empty
    // `n`, finds nothing and selects nothing.
    const pick = (n: string) => () => {
      const point = state?.points.find((each) => each.n === n);
      if (point && state) app.select([state.entry.model.keyBase + point.id], { frame: true });
    };
    if (compared) {
      // `compared` is set only while there is a state, and whatever clears the state clears it
      // too. Keep that pairing, or this assertion fails.
      const k = UNIT_MM[state!.unit];
      const mm = (value: number) => (Number.isFinite(value) ? fmtLen(value * k, kit.units) : '');
      // What is not in order goes to the top, so the cut at `LISTED` takes away good points first.
      // With 320 rows of which 30 are bad, all 30 show and 20 good ones drop out.
      const bad = compared.filter(({ status }) => status !== 'ok');
      list.replaceChildren(
        h('p', null, t('fieldpts.compared', { ok: compared.length - bad.length, n: compared.length })),
        ...(table(['P', t('fieldpts.col.status'), `${t('fieldpts.col.dh')} ${kit.units === 'ftin' ? '' : unitMark(kit.units)}`, 'dZ'], [...bad, ...compared.filter(({ status }) => status === 'ok')].slice(0, LISTED).map(({ n, built: shot, status, dh, dz }) =>
          h('tr', { class: status, onclick: pick(n) }, h('td', null, n || shot), h('td', null, t(`fieldpts.status.${status}`)), h('td', { class: 'number' }, mm(dh)), h('td', { class: 'number' }, mm(dz)))), compared.length).filter(Boolean) as HTMLElement[]),
      );
    } else if (state?.points.length) {
      list.replaceChildren(...(table(['P', 'E', 'N', 'Z', 'D'], state.given.slice(0, LISTED).map(({ n, x, y, z, d }) => h('tr', { onclick: pick(n) }, h('td', null, n), [x, y, z].map((value) => h('td', { class: 'number' }, number(value))), h('td', null, d))), state.given.length).filter(Boolean) as HTMLElement[]));
    } else list.replaceChildren(h('p', { class: 'muted' }, t('fieldpts.empty')));
  };

  const show = () => {
    fill();
    draw();
  };

  const georefOf = (entry: ModelEntry): GeorefRecord | null => {
    try {
      return readGeoref(entry.ifc.api, entry.ifc.mid);
    } catch {
      return null; // it counts as being on no map
    }
  };
  /// Surveyors want the map's coordinates where there are any, unless a person chose others.
  let asked = false;
  // Setting the value from code fires no change event, so `follow` and `make` can move this select
  // without it counting as a person's choice.
  coords.onchange = () => (asked = true);
  const follow = () => {
    const entry = app.cur();
    if (!asked && entry) coords.value = georefOf(entry)?.kind === 'map' ? 'survey' : 'model';
  };

  const make = () => {
    const entry = app.cur();
    if (!entry) return;
    const w = writerOf(entry);
    // The kit's keys cover several models. Those of other models are left out, and the rest lose
    // their `keyBase` to become ids within this one.
    const selection = kit.selectedKeys().filter((key) => app.entryOf(key) === entry).map((key) => key - entry.model.keyBase);
    // The kind `element` stands for the selection, so it is dropped when nothing of this model is
    // selected, even if its box is ticked.
    const wanted = kinds.filter(({ kind, box }) => box.checked && (kind !== 'element' || selection.length)).map(({ kind }) => kind);
    const { points, counts } = fieldPoints(w, { kinds: wanted, selection, words: (kind: PointKind) => t(`fieldpts.kind.${kind}`) });
    const georef = georefOf(entry);
    follow();
    // Survey coordinates need a georeference of the kind `map`. Without one the select goes back
    // to `model` before the options are read from it, and the status says so.
    const onMap = coords.value !== 'survey' || georef?.kind === 'map';
    if (!onMap) coords.value = 'model';
    // An empty or unreadable first number counts as 1, and so does 0.
    const numbered = numberPoints(points, { start: Number.parseInt(first.value, 10) || 1, prefix: prefix.value.trim() });
    const options = { coords: coords.value as PointCoords, georef, unitMm: w.unitMm, unit: unit.value as PointUnit };
    // `points` stay in mm along the file's axes whatever was chosen; only `given` is converted.
    // The revision is that of the model they were taken from.
    state = { entry, revision: entry.editor.revision, points: numbered, given: inUnits(numbered, options), ...options };
    // The old rows belong to the old points, whose names may now stand for other places.
    compared = null;
    const said = points.length ? t('fieldpts.made', { n: points.length, ...counts }) : t('fieldpts.none');
    const feet = options.unit === 'ft' && options.coords === 'survey' ? t('fieldpts.feet') : '';
    app.status([onMap ? '' : t('fieldpts.nomap'), said, feet].filter(Boolean).join(' '), !points.length);
    show();
  };

  const compare = () => {
    if (!state || !built?.points.length) return;
    const typed = typedNumber(tolerance.value);
    // The tolerance is typed in mm and compared in the unit of the points: 10 mm is about 0.0328
    // in feet. Text that is no number, zero and negative values fall back to `TOLERANCE`.
    const tol = (typed > 0 ? typed : TOLERANCE) / UNIT_MM[state.unit];
    compared = comparePoints(state.given, built.points, { tol, match: match.value as (typeof MATCHES)[number] });
    show();
  };

  const readBuilt = async () => {
    const [file] = await app.host.openFile([{ description: t('fieldpts.file'), extensions: ['.csv', '.txt', '.pnezd', '.asc'] }]);
    if (!file) return;
    const bytes = await file.bytes();
    if (bytes.length > BIGGEST) return app.status(t('fieldpts.read.big'), true);
    // The chosen format goes along as a preference, because bare numbers do not tell whether north
    // or east comes first. Each choice other than PENZD asks for PNEZD.
    built = { ...parsePoints(new TextDecoder().decode(bytes), { prefer: format.value === 'PENZD' ? 'PENZD' : 'PNEZD' }), file: file.name };
    // Rows from an earlier file must not stay beside the new shots. If this file holds none, the
    // list returns to the points themselves.
    compared = null;
    if (!built.points.length) {
      app.status(t('fieldpts.read.empty', { file: file.name }), true);
      return show();
    }
    app.status(t('fieldpts.read.done', { n: built.points.length, file: file.name, format: built.format, bad: built.badCount }));
    return compare();
  };

  const download = async () => {
    if (!state?.points.length) return;
    const name = `${stem()}-points.${ending.value}`;
    // The format and the separator are read at this moment, but the numbers are those fixed when
    // the points were made. Millimetres get one decimal here and none in the list on the screen.
    const text = formatPoints(state.given, { format: format.value, delimiter: ending.value === 'txt' ? '\t' : ',', dec: state.unit === 'mm' ? 1 : 3 });
    const saved = await app.host.download(text, name, ending.value === 'txt' ? 'text/plain' : 'text/csv');
    if (saved) app.status(t('fieldpts.written', { n: state.points.length, file: name, format: format.value, unit: t(`fieldpts.unit.${state.unit}`), coords: t(`fieldpts.coords.${state.coords}`) }), false, true);
  };

  const saveReport = async () => {
    if (!compared) return;
    // The heads must keep the order in which `compareTable` writes its cells. Note that the places
    // go north before east, while the offsets go `dE` before `dN`.
    const columns = ['P', t('fieldpts.col.built'), t('fieldpts.col.status'), 'D', 'N', 'E', 'Z', t('fieldpts.col.bn'), t('fieldpts.col.be'), t('fieldpts.col.bz'), 'dE', 'dN', 'dZ', t('fieldpts.col.dh')];
    const rows = compareTable(compared, { head: columns, status: Object.fromEntries(['ok', 'off', 'missing', 'extra'].map((each) => [each, t(`fieldpts.status.${each}`)])) });
    // The mark at the start lets spreadsheets recognise the text as UTF-8, so that accented words
    // come out right.
    const saved = await app.host.download(`\ufeff${csvText(rows)}`, `${stem()}-as-built.csv`, 'text/csv');
    if (saved) app.status(t('fieldpts.report.done'), false, true);
  };

  clear.onclick = () => {
    state = compared = built = null;
    show();
  };
  save.onclick = () => void app.guard(download);
  read.onclick = () => void app.guard(readBuilt);
  report.onclick = () => void app.guard(saveReport);
  tolerance.onchange = match.onchange = compare;

  const element = h(
    'div', { class: 'setting-out' },
    h('fieldset', { class: 'bare kinds' }, h('legend', null, t('fieldpts.kinds')), kinds.map(({ kind, box }) => h('label', null, box, t(`fieldpts.kind.${kind}`)))),
    h('div', { class: 'fields' }, field('fieldpts.coords', coords), field('fieldpts.unit', unit), field('fieldpts.first', first), field('fieldpts.prefix', prefix)),
    h('div', { class: 'line' }, h('button', { type: 'button', class: 'button primary', onclick: make }, t('fieldpts.make')), clear),
    stale,
    list,
    h('div', { class: 'fields' }, field('fieldpts.format', format), field('fieldpts.ending', ending)),
    save,
    h('div', { class: 'fields' }, field('fieldpts.tol', tolerance), field('fieldpts.match', match)),
    h('div', { class: 'line' }, read, report),
  );
  follow();
  fill();

  // Runs when another model becomes the active one. Points and comparison are dropped because
  // their ids and axes belong to the model before; the shots that were read stay.
  const gone = () => {
    follow();
    if (state && state.entry !== app.cur()) state = compared = null;
    show();
  };
  return {
    element,
    picture: {
      tools: [],
      scene(scene) {
        const { S, level } = kit;
        if (!state || state.entry !== app.cur() || S.kind !== 'plan' || !level) return;
        // `storeyWorld` leads from the storey to the model, so its inverse brings the points into
        // the plan. A matrix without an inverse draws nothing.
        const toPlan = invert(writerOf(state.entry).storeyWorld(level.id));
        if (!toPlan) return;
        const rows = new Map(compared?.map((row) => [row.n, row]));
        for (const { n, x, y, z } of state.points) {
          const [px, py, height] = apply(toPlan, x, y, z);
          // On a level 3000 mm high this keeps heights from -1500 to 2999, so a point right on the
          // floor above is left out. A level without a height takes `SHOWN` in its place.
          if (height < -SHOWN || height > (level.height || SHOWN) - 1) continue;
          const cross = [[px - ARM, py, px + ARM, py], [px, py - ARM, px, py + ARM]];
          // The text moves right with its length: for `W101` it is placed 120 + 4 × 60 = 360 mm
          // from the point.
          const at: Point = [px + ARM + n.length * 60, py + ARM];
          scene.symbols.push({ key: `point-${n}`, ground: true, lines: cross, texts: [{ at, text: n, size: 180 }], pen: { w: 1.1, dash: 'solid', color: PENS[lookOf(rows.get(n))] } });
        }
      },
    },
    dispose: dispose(
      layer.dispose,
      app.on('active', gone),
      app.on('edit', fill),
    ),
  };
}

/**
 * These constants and `lookOf` stand below the function that uses them. That works because it runs
 * after the whole module has loaded; calling it while the module loads would throw.
 */
const ARM = 120; // mm of the cross at a point
const SHOWN = 1500; // mm below a level: what stands on foundations belongs to it
const PENS: Record<PointLook, string> = { design: 'layer-blue', ok: 'layer-green', off: 'layer-red', missing: 'ink-3' };

/**
 * No row means that nothing was compared for the point. Whatever status is neither `ok` nor
 * `missing` is drawn as `off`.
 */
const lookOf = (row: Compared | undefined): PointLook => (!row ? 'design' : row.status === 'ok' ? 'ok' : row.status === 'missing' ? 'missing' : 'off');
