/// The Solar panel: modules on the roofs' faces, what they yield in a year with all shadows, their strings, and the diagram.

import { csvText } from '../../../base/csv';
import { dispose, type Dispose } from '../../../base/dispose';
import { typedNumber } from '../../../base/typed-number';
import {
  buildOneline, DEFAULT_CODE, designSystem, fitFace, hasRoom, liesOn, onelineProblems, onelineRecord, type OnelineDiagram, type PvProblem, type RoofFace, type SystemDesign, type WireCode,
} from '../../../engines/solar';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { fmtAreaMm2, getDisplayUnits } from '../../core/units';
import { watchSight } from '../../core/watch-sight';
import { writerOf } from '../../core/writer-of';
import { together } from '../../write/together';
import { propsKit, rowsElement } from '../../plan/draw/props-kit';
import { placeArray, readArrays, removeArrays, type PvArray } from './arrays';
import { modulesCsv, parseModulesCsv } from './module-list';
import { onelineSvg } from './oneline-svg';
import { chosenModule, keepSettings, solarSettings, solarSite } from './settings';
import { facesIn, shadesIn } from './sunlight';
import { findYield, type SolarYear } from './year';
import '../calc/calc.css';
import './solar.css';

const [csvIcon, loadIcon, removeIcon] = iconNames('download', 'folder-open', 'trash');
const TABS = ['arrays', 'yield', 'strings', 'oneline'] as const;
type Tab = (typeof TABS)[number];
/**
 * Lets the field makers below read and write a settings group by key.
 */
type Group = Record<string, unknown>; // of the settings

const iconButton = (name: string, label: string, run: (event: Event) => void) => h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name));

/**
 * One `refresh` rebuilds the form and the results of the chosen tab from the model and the
 * settings. Fields write into the settings and call it through `changed`; edits to the model call
 * it as well.
 */
export function createSolarPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  const kit = () => app.ST.modelUi!.kit;
  // The same object that the rows tool uses. It has to be changed in place, as a copy would never
  // reach keepSettings.
  const settings = solarSettings();
  // While the panel is out of sight, refresh stops early and builds nothing.
  let seen = false;
  let tab: Tab = 'arrays';
  // Belongs to the yield calculation started last, so that a refresh or the panel's end can stop
  // it.
  let work: AbortController | undefined;
  // The yield now on show, or null. The CSV button goes by it: a yield is saved if there is one,
  // else the list of modules.
  let year: SolarYear | null = null;
  const source = app.problems.source({ id: 'halvyn.pv', kind: 'check', label: t('pv.title') });

  const form = h('div');
  const results = h('div', { class: 'calc-results' });
  const tabs = h('select', { class: 'select', 'aria-label': t('pv.title'), onchange: () => ((tab = tabs.value as Tab), refresh()) }, TABS.map((each) => h('option', { value: each }, t(`pv.tab.${each}`))));
  const element = h('div', { class: 'calc' }, h('div', { class: 'calc-tab' }, tabs), form, results);

  const number = (value: number, digits = 0) => value.toLocaleString(undefined, { maximumFractionDigits: digits });
  // A row of a list that selects its elements in the model when clicked. `bad` is a warning under
  // the text, and `button` stands at the end.
  const line = (text: string, note = '', more: { ids?: readonly number[]; bad?: string; button?: HTMLElement } = {}) => {
    // The app selects by keys that hold across models, so the model's key base is added to the
    // number in the file. Without ids nothing is selected.
    const pick = () => more.ids?.length && app.select(more.ids.map((id) => app.cur()!.model.keyBase + id));
    // Enter counts only when the row itself has the focus. Otherwise Enter on a button inside it
    // would select the elements too.
    return h('li', { class: 'item', tabIndex: 0, onclick: () => void pick(), onkeydown: (event: KeyboardEvent) => void (event.key === 'Enter' && event.target === event.currentTarget && pick()) },
      h('span', { class: 'grow' }, text, more.bad && h('small', null, more.bad)), note && h('em', null, note), more.button);
  };
  // Gives false for an empty list, so no heading stands alone. Whoever shows the results filters
  // the false entries out.
  const list = (title: string, lines: readonly HTMLElement[]) => lines.length > 0 && h('details', { class: 'section', open: true }, h('summary', null, `${title} (${lines.length})`), h('ul', null, [...lines]));
  const note = (text: string) => h('p', { class: 'calc-none' }, text);

  // ---- what is asked

  const changed = () => {
    // Stored before the redraw, so a change stays even if drawing fails.
    keepSettings();
    refresh();
  };
  // The adders put their rows into `props` while `fill` runs, so the rows can be read only after
  // it.
  const fields = (fill: (add: ReturnType<typeof adders>) => void) => {
    const props = propsKit(kit(), [], '');
    fill(adders(props));
    return rowsElement(props.rows);
  };
  const adders = (props: ReturnType<typeof propsKit>) => ({
    // `from` and `to` apply to the value as it is kept, not as typed: for a share in percent, 1.2
    // allows up to 120.
    number(label: string, group: Group, key: string, { mark = '', from = 0, to = Infinity, percent = false, whole = false } = {}) {
      const value = group[key] as number | null;
      // Rounding to four decimals hides floating-point noise: 0.07 times 100 gives
      // 7.000000000000001 and is shown as 7.
      const box = props.text(value === null ? '' : String(Math.round((percent ? value * 100 : value) * 1e4) / 1e4), `pv-${key}`, (text) => {
        const typed = whole ? Math.round(typedNumber(text)) : typedNumber(text) / (percent ? 100 : 1);
        // Written as a negation so that NaN, which fails both comparisons, is refused too. The
        // refresh puts the old value back into the box.
        if (!(typed >= from && typed <= to)) return void (app.status(t('pv.err.number'), true), refresh());
        group[key] = typed;
        if (group === settings.inverter) settings.inverter.starter = false; // from now on it limits the yield
        return changed();
      });
      props.field(t(label), h('span', { class: 'calc-quantity' }, box, (percent || mark) && h('i', null, percent ? '%' : mark)));
    },
    // A negative length becomes 0 instead of being refused.
    length: (label: string, group: Group, key: string) => props.field(t(label), props.lenInput(group[key] as number, `pv-${key}`, (mm) => ((group[key] = Math.max(0, mm)), changed()))),
    text: (label: string, group: Group, key: string) => props.field(t(label), props.text(group[key] as string, `pv-${key}`, (text) => ((group[key] = text), changed()))),
    // A select gives text. Where the setting holds a number, as with the phases, the choice is
    // turned back into one: "3" becomes 3.
    choice: (label: string, group: Group, key: string, choices: readonly (readonly [string, string])[]) =>
      props.field(t(label), props.select(choices, String(group[key]), `pv-${key}`, (value) => ((group[key] = typeof group[key] === 'number' ? Number(value) : value), changed()))),
  });
  // The text goes in as the box's value after it is made, and is kept as typed. It is taken apart
  // where it is used, so half-finished tables survive.
  const area = (label: string, group: Group, key: string, rows: number) => {
    const box = h('textarea', { class: 'input', rows, spellcheck: false, placeholder: t(label), 'aria-label': t(label), 'data-tip': t(label), onchange: () => ((group[key] = box.value), changed()) });
    box.value = group[key] as string;
    return h('div', { class: 'calc-table' }, box);
  };
  const section = (title: string, ...content: (HTMLElement | false)[]) => h('details', { class: 'section' }, h('summary', null, t(title)), ...content);
  // Asks for the latitude only where the model doesn't state its own place.
  const place = (entry: ModelEntry) =>
    !solarSite(entry)?.stated && fields((add) => add.number('pv.lat', settings.place, 'lat', { mark: '°', from: -90, to: 90 }));

  // A fault in the columns ends the loading. Faulty rows are reported, but the good ones are still
  // taken.
  const loadModules = async () => {
    const [file] = await app.host.openFile([{ description: t('pv.module'), extensions: ['.csv', '.txt'] }], false);
    if (!file) return;
    const { modules, errors } = parseModulesCsv(new TextDecoder().decode(await file.bytes()));
    if (errors[0]?.keys[0] === 'columns') return app.status(t('pv.err.columns'), true);
    // Names at most five rows, by id or, where there is none, by a count that starts at 1.
    if (errors.length) app.status(t('pv.err.rows', { n: errors.length, list: errors.slice(0, 5).map(({ id, index, keys }) => `${id || index + 1} (${keys.join(', ')})`).join('; ') }), true);
    if (!modules.length) return undefined;
    // A loaded module replaces the one with the same id: A and B with a file of B and C give A,
    // the new B and C.
    settings.modules = [...settings.modules.filter(({ id }) => !modules.some((module) => module.id === id)), ...modules];
    // The first loaded module becomes the chosen one, so new arrays use it at once.
    settings.roof.module = modules[0].id;
    return changed();
  };

  // ---- modules on roofs

  const way = (azimuth: number) => t('pv.compass').split('|')[Math.round(azimuth / 45) % 8];
  // The area is given in square metres but formatted from square millimetres, hence the million. A
  // face without an azimuth is told as flat, with no direction.
  const faceText = ({ areaM2, tilt, azimuth }: RoofFace) => t(azimuth === null ? 'pv.flat' : 'pv.face', { area: fmtAreaMm2(areaM2 * 1e6, getDisplayUnits()), tilt: Math.round(tilt), way: azimuth === null ? '' : way(azimuth) });
  const placedText = ({ modules, module, kwp }: Pick<PvArray, 'modules' | 'module' | 'kwp'>) => t('pv.placed', { count: modules.length, wp: module.wp, kwp: number(kwp, 2) });

  /// `old` is laid again, as it was.
  const lay = (entry: ModelEntry, face: RoofFace, old?: PvArray) => {
    // Needs a site. The buttons that lead here are made only after showArrays has found one.
    const site = solarSite(entry)!;
    const module = old?.module ?? chosenModule();
    // An array laid again keeps its own orientation, setback and gap, whatever the form says now.
    const { orient, setback, gap } = old ?? settings.roof;
    // Modules of other arrays block their places. Those of the array being laid again are left
    // out, or it would stand in its own way.
    const layout = fitFace(face, module, { orient, setback, gap, taken: readArrays(writerOf(entry), site).filter(({ guid }) => guid !== old?.guid).flatMap(({ corners }) => corners) });
    if (!layout.modules.length) return app.status(t('pv.err.nofit'), true);
    // Takes the storey on show, or else the last one in the list.
    const storey = (kit().level ?? kit().S.levels.at(-1))?.guid;
    if (!storey) return app.status(t('model.err.nolevel'), true);
    const array = { ...layout, name: old?.name ?? '', mount: 'roof' as const, module, orient, tilt: face.tilt, azimuth: face.azimuth, setback, gap, faceId: face.id, lat: site.lat };
    const place = placeArray({ array, storey });
    // Taking away the old array and placing the new one go into one commit, so the model isn't
    // left between them with neither.
    const done = kit().commit(old ? together([removeArrays([old.guid]), place]) : place, { label: t('pv.undo.add'), verb: t('model.verb.placed') });
    if (done) app.status(placedText({ ...layout, module, kwp: (layout.modules.length * module.wp) / 1000 }), false, true);
    return undefined;
  };

  /// The face that looks the same way and lies nearest.
  const faceFor = (faces: readonly RoofFace[], { n, modules }: PvArray): RoofFace | undefined => {
    const mean = (values: readonly number[]) => values.reduce((sum, each) => sum + each, 0) / values.length;
    const far = (face: RoofFace) => {
      // The triangles are in the face's own two axes. The mean of their corners stands for the
      // middle of the face.
      const [s, t] = [0, 1].map((axis) => mean(face.tris.flat().map((p) => p[axis])));
      // That middle is turned into model x and y through the face's origin and axes, then compared
      // with the mean centre of the modules. Height is left out.
      const [x, y] = [0, 1].map((axis) => mean(modules.map(({ c }) => c[axis])) - face.o[axis] - face.u[axis] * s - face.v[axis] * t);
      // A differing direction counts as extra distance. Equal normals add nothing, normals 60
      // degrees apart have a product of 0.5 and add 25,000, and opposite ones add 100,000.
      return Math.hypot(x, y) + 50_000 * (1 - (n[0] * face.n[0] + n[1] * face.n[1] + n[2] * face.n[2]));
    };
    // Sorts a copy, since the caller goes on using its list. Without faces the result is
    // undefined, and no button to lay again is shown.
    return [...faces].sort((a, b) => far(a) - far(b))[0];
  };

  const showArrays = (entry: ModelEntry) => {
    const w = writerOf(entry);
    const site = solarSite(entry);
    const { roof, modules } = settings;
    // The form is built before the site is checked, because it holds the latitude field with which
    // a person can supply one.
    form.replaceChildren(
      ...[place(entry)].filter((each) => each !== false),
      fields((add) => {
        add.choice('pv.module', roof, 'module', modules.map(({ id, name }) => [id, name]));
        add.choice('pv.orient', roof, 'orient', (['portrait', 'landscape'] as const).map((each) => [each, t(`pv.orient.${each}`)]));
        add.length('pv.setback', roof, 'setback');
        add.length('pv.gap', roof, 'gap');
      }),
    );
    if (!site) return [note(t('pv.err.nosite'))];
    const faces = facesIn(app, entry, w, site);
    // Only faces with room for the chosen module are offered. The full list is still needed below
    // to tell whether placed modules lie on a roof.
    const roomy = faces.filter((face) => hasRoom(face, chosenModule(), roof));
    // Stops the click here, or it would also select the row that the button stands in.
    const button = (label: string, run: () => void) => h('button', { type: 'button', class: 'button small', onclick: (event: Event) => (event.stopPropagation(), run()) }, label);
    return [
      h('div', { class: 'calc-actions' }, h('button', { type: 'button', class: 'button small', 'data-tip': t('pv.rows.tip'), onclick: () => void app.commands.execute('solar.rows') }, t('pv.rows'))),
      !roomy.length && note(t(faces.length ? 'pv.err.small' : 'pv.err.noface')),
      list(t('pv.faces'), roomy.map((face) => line(faceText(face), '', { ids: [w.byGuid(face.owner) ?? 0].filter(Boolean), button: button(t('pv.place'), () => void lay(entry, face)) }))),
      list(t('pv.arrays'), readArrays(w, site).map((array) => {
        // One module off every face is enough to call a roof array loose, for instance after the
        // roof was moved. Arrays on the ground are never tested.
        const loose = array.mount === 'roof' && !array.modules.every(({ c }) => liesOn(faces, c));
        const face = loose ? faceFor(faces, array) : undefined;
        const remove = iconButton(removeIcon, t('pv.remove'), (event) => {
          event.stopPropagation();
          kit().commit(removeArrays([array.guid]), { label: t('pv.undo.remove'), verb: t('model.verb.deleted') });
        });
        // A loose array shows the warning in place of its figures, and can be laid again if a face
        // was found for it.
        return line(array.name, loose ? '' : placedText(array), { ids: [array.line], bad: loose ? t('pv.loose') : undefined, button: h('span', { class: 'line' }, face && button(t('pv.again'), () => void lay(entry, face, array)), remove) });
      })),
    ];
  };

  // ---- the yield

  const showYield = (entry: ModelEntry) => {
    const { sky, losses, inverter } = settings;
    form.replaceChildren(
      ...[place(entry)].filter((each) => each !== false),
      fields((add) => {
        add.choice('pv.sky', sky, 'mode', (['clear', 'monthly'] as const).map((each) => [each, t(`pv.sky.${each}`)]));
        // The factor belongs to the clear sky alone. In the monthly mode the twelve sums are asked
        // for instead.
        if (sky.mode === 'clear') add.number('pv.factor', sky, 'factor', { percent: true, to: 1.2 });
        add.number('pv.air', sky, 'air', { mark: '°C', from: -60, to: 60 });
      }),
      ...(sky.mode === 'monthly' ? [area('pv.ghi', sky, 'ghi', 2)] : []),
      section('pv.losses', fields((add) => Object.keys(losses).forEach((key) => add.number(`pv.loss.${key}`, losses, key, { percent: true, to: 1 })))),
    );
    const site = solarSite(entry);
    if (!site) return [note(t('pv.err.nosite'))];
    const arrays = readArrays(writerOf(entry), site);
    if (!arrays.length) return [note(t('pv.err.noarray'))];
    // Values may be parted by semicolons, spaces or line breaks. Empty text still gives one entry,
    // which the check for twelve then turns away.
    const ghi = sky.ghi.trim().split(/[;\s]+/).map(typedNumber);
    // NaN fails the comparison with 0, so a word among the twelve values also leads to the
    // message.
    if (sky.mode === 'monthly' && !(ghi.length === 12 && ghi.every((each) => each >= 0))) return [note(t('pv.ghi.missing'))];
    // The lowest height of a module corner, which shadesIn takes along with the elements of the
    // arrays themselves.
    const low = Math.min(...arrays.flatMap(({ corners }) => corners.flatMap((each) => each.map(([, , z]) => z))));
    // Kept in a variable of its own because `work` may hold a newer controller by the time the
    // answer comes.
    const own = (work = new AbortController());
    // Runs on after this method has returned, so the note about running stands until it ends. The
    // inverters' power is passed on only once a person has changed an inverter value; until then
    // it sets no limit.
    findYield(
      {
        site: { lat: site.lat, north: site.north }, sky: sky.mode === 'clear' ? { mode: 'clear', factor: sky.factor } : { mode: 'monthly', ghi }, air: sky.air, losses: { ...losses },
        arrays: arrays.map(({ id, name, module, modules, n, tables, corners }) => ({ id, name, module, count: modules.length, n, tables, modules: modules.map(({ table }, i) => ({ corners: corners[i], table })) })),
        tris: shadesIn(app, entry, new Set(arrays.map((array) => array.line)), low), ...(!inverter.starter && { pacKw: inverter.count * inverter.pacKw }),
      },
      own.signal,
    ).then(
      (found) => {
        // From here on the CSV button saves this yield instead of the modules.
        year = found;
        results.replaceChildren(...yieldResults(found).filter((each) => each !== false));
      },
      (error: unknown) => {
        // After an abort, refresh has already shown something else, so the error must not
        // overwrite it.
        if (!own.signal.aborted) results.replaceChildren(note(String(error)));
      },
    );
    return [note(t('pv.running'))];
  };
  const yieldResults = ({ total, arrays, toobright }: SolarYear) => {
    const months = t('pv.months').split('|');
    // The longest bar belongs to the best month. The floor of 1 avoids a division by zero when no
    // month yields anything.
    const most = Math.max(...total.monthly, 1);
    return [
      h('p', { class: 'calc-summary', role: 'status' }, t('pv.total', { kwh: number(total.acKwh) })),
      note(t('pv.figures', { specific: number(total.specific), pr: number(total.pr * 100) })),
      ...(total.shadeLossPct >= 0.5 ? [note(t('pv.shadow', { n: number(total.shadeLossPct) }))] : []),
      ...(total.clippedPct >= 0.5 ? [note(t('pv.clipped', { n: number(total.clippedPct) }))] : []),
      h('div', { class: 'solar-months' }, total.monthly.flatMap((kwh, i) => [h('i', null, months[i]), h('b', { style: `width:${(100 * kwh) / most}%` }), h('em', null, number(kwh))])),
      ...(arrays.length > 1 ? [list(t('pv.arrays'), arrays.map(({ name, acKwh, shadeLossPct }) => line(name, `${number(acKwh)} kWh`, { bad: shadeLossPct >= 10 ? t('pv.shadow', { n: number(shadeLossPct) }) : undefined })))] : []),
      ...(toobright.length ? [note(t('pv.toobright', { months: toobright.map((month) => months[month - 1]).join(', ') }))] : []),
      ...(settings.sky.mode === 'clear' ? [note(t('pv.clearnote'))] : []),
    ];
  };

  // ---- strings and the diagram

  const problemText = ({ code, vars }: PvProblem) => t(code === 'window' ? 'pv.window.none' : `pv.${code}`, vars);
  // Sends the problems to the app's list and returns the same ones as paragraphs, so both places
  // say the same. An empty list clears what was reported before.
  const tell = (problems: readonly PvProblem[], arrays: readonly PvArray[]) => {
    source.set(problems.map((problem) => {
      // A problem whose part is no array's id, such as one of the whole system, is reported
      // without an element.
      const array = arrays.find(({ id }) => id === problem.part);
      return { code: `pv.${problem.code}`, severity: problem.severity === 'note' ? ('info' as const) : problem.severity, text: problemText(problem), about: array ? [{ kind: 'element', id: array.guid, label: array.name }] : [] };
    }));
    return problems.map((problem) => h('p', { class: 'calc-said' }, problemText(problem)));
  };
  // Shared by the strings and the diagram, so both show one design. Null means that there are no
  // arrays; a missing site doesn't matter here.
  const designed = (entry: ModelEntry): { design: SystemDesign; arrays: PvArray[] } | null => {
    const arrays = readArrays(writerOf(entry), solarSite(entry));
    const { inverter, limits } = settings;
    return arrays.length ? { arrays, design: designSystem({ arrays: arrays.map(({ id, name, module, modules }) => ({ id, name, module, count: modules.length })), inverter, inverters: inverter.count, limits }) } : null;
  };

  const showStrings = (entry: ModelEntry) => {
    const { inverter, limits } = settings;
    form.replaceChildren(
      fields((add) => {
        add.number('pv.inv.pacKw', inverter, 'pacKw', { mark: 'kW', from: 0.1 });
        add.number('pv.inv.count', inverter, 'count', { from: 1, to: 500, whole: true });
        add.number('pv.inv.inputs', inverter, 'inputs', { from: 1, whole: true });
        add.number('pv.inv.vdcMax', inverter, 'vdcMax', { mark: 'V', from: 1 });
        add.number('pv.inv.mpptMin', inverter, 'mpptMin', { mark: 'V' });
        add.number('pv.inv.mpptMax', inverter, 'mpptMax', { mark: 'V' });
      }),
      section('pv.limits', fields((add) => {
        add.number('pv.limit.tMin', limits, 'tMin', { mark: '°C', from: -70, to: 40 });
        add.number('pv.limit.tHot', limits, 'tHot', { mark: '°C', from: 20, to: 110 });
        add.number('pv.limit.vSys', limits, 'vSys', { mark: 'V', from: 1 });
        add.number('pv.limit.dcacMin', limits, 'dcacMin');
        add.number('pv.limit.dcacMax', limits, 'dcacMax', { from: 0.1 });
      })),
    );
    const found = designed(entry);
    if (!found) return [note(t('pv.err.noarray'))];
    const { design, arrays } = found;
    // The design's arrays are matched with those of the model by position, so designSystem has to
    // keep the order it was given.
    return [
      ...tell(design.problems, arrays),
      list(t('pv.arrays'), design.arrays.map(({ name, strings: { n, count, window } }, i) => line(`${name}: ${t('pv.window', { min: window.nMin, max: window.nMax, volts: number(n * window.vocCold) })}`, n ? t('pv.strings', { n: count, m: n }) : t('pv.nostrings'), { ids: [arrays[i].line] }))),
      list(t('pv.inverter'), design.inverters.map(({ kwp, strings }, i) => line(`${t('pv.inverter')} ${i + 1}`, t('pv.load.note', { kwp: number(kwp, 2), n: strings })))),
      inverter.starter && note(t('pv.starter')),
    ];
  };

  // Turns the two text tables into numbers. What they don't cover stays as in the default code.
  const codeNow = (): WireCode => {
    const wire = settings.line.wire.split('\n').flatMap((row) => {
      const [size, amps] = row.split(/[;\t]/);
      // A row without a positive current is dropped, which also takes care of blank rows and
      // headings. "4; 32" gives size "4" with 32 A.
      return typedNumber(amps ?? '') > 0 ? [{ size: size.trim(), amps: typedNumber(amps) }] : [];
    });
    // Both tables are put in rising order, however they were typed: "25 16 20" becomes 16, 20, 25.
    return { ...DEFAULT_CODE, wire: wire.sort((a, b) => a.amps - b.amps), ocpd: settings.line.ocpd.split(/[;\s]+/).map(typedNumber).filter((amps) => amps > 0).sort((a, b) => a - b) };
  };
  const showOneline = (entry: ModelEntry) => {
    const own = settings.line;
    form.replaceChildren(
      fields((add) => {
        add.text('pv.line.name', own, 'name');
        add.text('pv.line.panel', own, 'panel');
        add.number('pv.line.voltage', own, 'voltage', { mark: 'V', from: 1 });
        add.choice('pv.line.phases', own, 'phases', [['1', '1'], ['3', '3']]);
      }),
      section('pv.line.tables', area('pv.line.wire', own, 'wire', 6), area('pv.line.ocpd', own, 'ocpd', 2)),
    );
    const found = designed(entry);
    if (!found) return [note(t('pv.err.noarray'))];
    const diagram = buildOneline({ name: own.name, design: found.design, inverter: settings.inverter, ac: { voltage: own.voltage, phases: own.phases }, panel: own.panel, code: codeNow(), words: { inverter: t('pv.inverter'), grid: t('pv.line.grid') } });
    const drawing = h('div', { class: 'solar-line' });
    // Parsed as XML so that the elements land in the SVG namespace and the browser draws them.
    drawing.append(new DOMParser().parseFromString(onelineSvg(diagram), 'image/svg+xml').documentElement);
    return [
      drawing,
      h('div', { class: 'calc-actions' }, h('button', { type: 'button', class: 'button small primary', onclick: () => void app.guard(() => save(diagram)) }, t('pv.line.save'))),
      ...tell([...found.design.problems, ...onelineProblems(diagram)], found.arrays),
      note(t('pv.note.code')),
    ];
  };
  // "House.IFC" with "yield.csv" gives "House-yield.csv". With no model open, the name begins with
  // "model".
  const fileName = (what: string) => `${app.cur()?.name.replace(/\.ifc$/i, '') ?? 'model'}-${what}`;
  const download = async (text: string, name: string, type: string) => {
    // The message appears only if the host says that the download took place.
    if (await app.host.download(text, name, type)) app.status(t('qto.downloaded', { name }), false, true);
  };
  const save = (diagram: OnelineDiagram) => download(JSON.stringify(onelineRecord(diagram), null, 2), fileName('one-line.json'), 'application/json');

  // ---- shown

  const show: Record<Tab, (entry: ModelEntry) => (HTMLElement | false)[]> = { arrays: showArrays, yield: showYield, strings: showStrings, oneline: showOneline };
  function refresh(): void {
    // Stops a calculation whose arrays or settings may have changed. This and the reset of `year`
    // come before the check for sight, so an edit made while the panel is hidden also drops the
    // old yield.
    work?.abort();
    year = null;
    if (!seen) return;
    const entry = app.cur();
    if (!entry) return void (form.replaceChildren(), results.replaceChildren());
    // The tab's method fills the form itself and returns the results. A yield arrives later, so it
    // replaces the note set here.
    results.replaceChildren(...show[tab](entry).filter((each) => each !== false));
  }
  const saveTable = () => {
    // The mark at the start tells spreadsheet programs that the text is UTF-8.
    if (!year) return download(`\ufeff${modulesCsv(settings.modules)}`, fileName('modules.csv'), 'text/csv;charset=utf-8');
    const { arrays, total } = year;
    // One row for each month: its name, every array's yield in whole kWh, and the total. The
    // columns keep the order of the heading below.
    const rows = t('pv.months').split('|').map((month, i) => [month, ...arrays.map(({ monthly }) => Math.round(monthly[i])), Math.round(total.monthly[i])]);
    return download(`\ufeff${csvText([['kWh', ...arrays.map(({ name }) => name), t('pv.tab.yield')], ...rows])}`, fileName('yield.csv'), 'text/csv;charset=utf-8');
  };
  return {
    element,
    actions: [iconButton(loadIcon, t('pv.load'), () => void app.guard(loadModules)), iconButton(csvIcon, t('pv.csv'), () => void app.guard(saveTable))],
    dispose: dispose(
      watchSight(element, () => {
        // Has to be set before the refresh, which otherwise returns at once. The refresh catches
        // up on edits made while the panel was hidden.
        seen = true;
        refresh();
      }, () => (seen = false)),
      app.on('active', () => {
        // The reported problems belong to the model that was active before, so they go before the
        // new one is shown.
        source.set([]);
        refresh();
      }),
      app.on('edit', refresh),
      () => work?.abort(),
      () => source.dispose(),
    ),
  };
}
