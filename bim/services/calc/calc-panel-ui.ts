/// The Calculations panel: drains, water pipes, ducts, cable carriers and ventilation, each checked as the model stands. A row
/// picks what it is about; what is proposed is taken over with a button, as one step.

import { csvText, parseCsv, type Cell } from '../../../base/csv';
import { dispose, type Dispose } from '../../../base/dispose';
import { typedNumber } from '../../../base/typed-number';
import { CURVES, parseCurveText, scheduleRows, type AirRule, type Cable, type DemandCurve, type DuctResult, type GasKind, type GasResult, type PipeResult } from '../../../engines/flow';
import { DEFAULT_LLF, lightingReportCsv } from '../../../engines/light';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { fmtLen, getDisplayUnits, lenMark, parseLen } from '../../core/units';
import { watchSight } from '../../core/watch-sight';
import { writerOf } from '../../core/writer-of';
import { propsKit, rowsElement } from '../../plan/draw/props-kit';
import type { ModelWriter } from '../../write/writer';
import { runColours } from '../runs/runs-here-ui';
import { readRuns } from '../runs/store';
import { DUCT_SYSTEMS, PIPE_SYSTEMS, systemLabel } from '../runs/systems';
import { nameOfRun } from '../runs/store';
import { markOf, shown, typedIn, withMark, type Quantity } from './calc-units';
import { cableList, checkCarriers, readCables, saveCableList } from './carriers-in-model';
import { checkConnections, FLEX_MOST, type Finding } from './connections';
import { applyProposals, calcDucts, calcGas, calcPipes, labelOf, type Checked, type CheckOf } from './checks';
import { drainPlan, planReslope, reslopeDrains, sizeDrains } from './drains';
import { zoneColor, zoneColours } from './gas-zones';
import { calcLighting, type LitRoom } from './lighting-in-model';
import { cableReport, ductReport, gasReport, pipeReport } from './reports';
import { roomsFor, type AskLinks } from './rooms-for';
import { saveVentSettings, ventilation, readVentSettings, usual } from './ventilation-in-model';
import './calc.css';

const [csvIcon] = iconNames('download');
const TABS = ['drains', 'pipes', 'gas', 'ducts', 'carriers', 'air', 'light', 'joints'] as const;
type Tab = (typeof TABS)[number];

/**
 * One line of a list. Its ids are those within the model; draw adds the key base when they are
 * picked. An empty list makes a click do nothing.
 */
interface Row {
  text: string;
  note: string;
  bad?: string; // why, in words
  tip?: string;
  ids: readonly number[];
  button?: { label: string; run: () => void };
  box?: HTMLElement; // to type in
  colour?: string;
}

/**
 * What an answer hands to draw, which leaves out groups without rows, so an answer may return
 * empty ones. The helper checked adds a list of sources that this type doesn't name; fields tests
 * for it at run time.
 */
interface Result {
  summary?: string;
  rows: { title: string; rows: Row[] }[];
  notes?: string[];
  actions?: { label: string; primary?: boolean; run: () => void }[];
  toggles?: { label: string; on: boolean; run: () => void }[];
  csv?: { name: string; rows: () => Cell[][] };
  none?: string; // why there is nothing
}

/**
 * Builds the panel around a few variables that its closures share. Control goes one way: a box or
 * an event changes asked, the tab or the model, then refresh has the tab's answer worked out into
 * last, rebuilds the form and draws the results. A new setting has only to be stored before
 * refresh is called.
 */
export function createCalcPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  const kit = () => app.ST.modelUi!.kit;
  // Set while the panel is in sight. Without it refresh returns at once, so a hidden panel doesn't
  // recalculate at each edit.
  let seen = false;
  let tab: Tab = 'drains';
  let last: Result | null = null;
  let askOutlet: readonly string[] = [];
  // A message that stands above the results. It outlives a refresh, since it is set before the
  // drawing that shows it; a new action has to clear or replace it.
  let said = '';
  // What was typed, by tab. It lives in the panel, not in the model, and stays when the tab or the
  // model changes. Numbers are kept in fixed units whatever the display units are; the boxes
  // convert on the way in and out.
  const asked = {
    pipes: { system: 'cw', source: '', vmax: 2.4, availKpa: 300, minKpa: 100, curve: 'tank', typed: '' },
    gas: { gas: 'natural' as GasKind, source: '', supplyKpa: 2, minKpa: 1.7 }, // EN 437: natural gas
    ducts: { system: 'supply', source: '', rate: 0.8, vmax: 5, equipDp: 0 },
    drains: { useMin: false },
    light: { rooms: 'auto', height: 800, spacing: 500, llf: DEFAULT_LLF.value as number, avgLux: 0, minLux: 0, uniformity: 0, lpd: 0 },
  };
  let zonesOn = false;
  /// Gas pipes in the colours of their pressures, in space and in the plan.
  const paint = (colours: ReadonlyMap<number, string> | null) => {
    const before = runColours.now;
    // Equal colours, or none where there were none, stop here. The gas answer calls this at each
    // refresh while its colours are on, and without the test each call would colour the viewer and
    // refresh the plan anew.
    if (colours ? before?.size === colours.size && [...colours].every(([id, colour]) => before.get(id) === colour) : !before) return;
    const base = app.cur()?.model.keyBase ?? 0;
    runColours.now = colours;
    app.ST.colorOff?.(true);
    app.ST.viewer.setColors(colours && new Map([...colours].map(([id, colour]) => [base + id, colour])));
    void app.ST.modelUi?.kit.refresh();
  };
  const source = app.problems.source({ id: 'halvyn.mep', kind: 'check', label: t('mepc.title') });

  const form = h('div');
  const results = h('div', { class: 'calc-results' });
  // Message, question and colours belong to the tab that is left, so they go before refresh builds
  // the next one. The colours have to be taken off here, as only the gas answer puts them on.
  const tabs = h('select', { class: 'select', 'aria-label': t('mepc.title'), onchange: () => ((tab = tabs.value as Tab), (said = ''), (askOutlet = []), (zonesOn = false), paint(null), refresh()) }, TABS.map((each) => h('option', { value: each }, t(`mepc.tab.${each}`))));
  const element = h('div', { class: 'calc' }, h('div', { class: 'calc-tab' }, tabs), form, results);

  // A refusal ends up in said and is drawn at once. Callers go by the result: where it is falsy
  // they leave said alone, so the reason isn't written over by a word of success.
  const commit = (operation: Parameters<ReturnType<typeof kit>['commit']>[0], label: string) => kit().commit(operation, { label, verb: t('model.verb.changed'), onError: (_, text) => ((said = text), refresh()) });
  const partsOf = (w: ModelWriter, guids: readonly string[]) => readRuns(w).filter(({ guid }) => guids.includes(guid)).flatMap(({ parts }) => parts);

  // ---- what is asked

  const fields = () => {
    const props = propsKit(kit(), [], '');
    const quantity = (label: string, into: Record<string, unknown>, key: string, unit: Quantity) => {
      const box = props.text(String(shown(unit, into[key] as number)), `calc-${key}`, (text) => {
        const si = typedIn(unit, text);
        // Negated so that NaN is refused along with negatives. The old value stays in force and
        // this path doesn't refresh, so the box isn't rebuilt and the entry can be corrected.
        if (!(si >= 0)) return app.status(t('mepc.err.number'), true);
        into[key] = si;
        return refresh();
      });
      props.field(t(label), h('span', { class: 'calc-quantity' }, box, h('i', null, markOf(unit))));
    };
    const choice = (label: string, choices: readonly (readonly [string, string])[], value: string, set: (value: string) => void) => props.field(t(label), props.select(choices, value, 'calc', (next) => (set(next), refresh())));
    // Only a network check that went through carries sources. For other tabs, and after a refused
    // check, the list is empty and no choice is shown.
    const sources = last && 'sources' in last ? ((last as { sources?: readonly (readonly [string, string])[] }).sources ?? []) : [];
    const { pipes, gas, ducts, drains } = asked;
    if (tab === 'drains') {
      // Changing this doesn't refresh, because the list of drains doesn't depend on it. It is read
      // when the slopes are next worked out.
      const box = h('input', { type: 'checkbox', checked: drains.useMin, onchange: () => void (drains.useMin = box.checked) });
      props.field(t('mepc.usemin'), box);
    }
    if (tab === 'pipes') {
      // Drains, vents and gas are left out; drains and gas have tabs of their own. The chosen
      // source is dropped with the system, since its key names an end in the network of the system
      // before.
      choice('mep.system', Object.keys(PIPE_SYSTEMS).filter((key) => !PIPE_SYSTEMS[key].drain && key !== 'vent' && key !== 'gas').map((key) => [key, systemLabel('pipe', key)]), pipes.system, (system) => Object.assign(pipes, { system, source: '' }));
      if (sources.length > 1) choice('mepc.source', sources, pipes.source || sources[0][0], (from) => (pipes.source = from));
      quantity('mepc.report.vmax', pipes, 'vmax', 'speed');
      quantity('mepc.report.avail', pipes, 'availKpa', 'pressure');
      quantity('mepc.report.minp', pipes, 'minKpa', 'pressure');
      choice('mepc.report.curve', [...Object.keys(CURVES).map((key) => [key, t(`mepc.curve.${key}`)] as const), ['typed', t('mepc.curve.typed')]], pipes.curve, (curve) => (pipes.curve = curve));
    }
    if (tab === 'gas') {
      choice('mepc.gas', (['natural', 'propane'] as const).map((each) => [each, t(`mepc.gas.${each}`)]), gas.gas, (kind) => (gas.gas = kind as GasKind));
      if (sources.length > 1) choice('mepc.source', sources, gas.source || sources[0][0], (from) => (gas.source = from));
      quantity('mepc.report.avail', gas, 'supplyKpa', 'gaspressure');
      quantity('mepc.report.minp', gas, 'minKpa', 'gaspressure');
    }
    if (tab === 'ducts') {
      choice('mep.system', Object.keys(DUCT_SYSTEMS).map((key) => [key, systemLabel('duct', key)]), ducts.system, (system) => Object.assign(ducts, { system, source: '' }));
      if (sources.length > 1) choice('mepc.source', sources, ducts.source || sources[0][0], (from) => (ducts.source = from));
      quantity('mepc.report.rate', ducts, 'rate', 'friction');
      quantity('mepc.report.vmax', ducts, 'vmax', 'airspeed');
      quantity('mepc.report.equip', ducts, 'equipDp', 'airpressure');
    }
    if (tab === 'light') {
      const own = asked.light;
      const links = (kit().ask('linksHere') as { id: string; name: string }[] | undefined) ?? [];
      if (links.length) choice('mepc.light.rooms', [['auto', t('mepc.light.rooms.auto')], ['model', t('mepc.light.rooms.model')], ...links.map(({ id, name }) => [id, name] as const)], own.rooms, (rooms) => (own.rooms = rooms));
      const units = getDisplayUnits();
      const length = (label: string, key: 'height' | 'spacing') => props.field(t(label), props.text(fmtLen(own[key], units), `calc-${key}`, (text) => {
        const value = parseLen(text, units);
        // Zero is refused here, unlike in quantity. Refresh follows either way, so after a wrong
        // entry the box is built anew with the last good length: -5 typed over 800 brings the 800
        // back.
        if (value === null || !(value > 0)) app.status(t('mepc.err.number'), true);
        else own[key] = value;
        refresh();
      }));
      const number = (label: string, key: Exclude<keyof typeof own, 'height' | 'spacing' | 'rooms'>, most = Infinity) => props.field(t(label), props.text(own[key] ? String(own[key]) : '', `calc-${key}`, (text) => {
        // An empty box counts as 0, and 0 is shown as an empty box, but for llf it turns into the
        // default. Two values have an upper limit: 1.2 is refused for llf and uniformity.
        const value = text.trim() ? typedNumber(text) : 0;
        if (!(value >= 0 && value <= most)) app.status(t('mepc.err.number'), true);
        else own[key] = value || (key === 'llf' ? DEFAULT_LLF.value : 0);
        refresh();
      }));
      length('mepc.light.height', 'height');
      length('mepc.light.spacing', 'spacing');
      number('mepc.light.llf', 'llf', 1);
      number('mepc.light.avg', 'avgLux');
      number('mepc.light.min', 'minLux');
      number('mepc.light.uniformity', 'uniformity', 1);
      number('mepc.light.lpd', 'lpd');
    }
    const rows = rowsElement(props.rows);
    if (tab === 'pipes' && pipes.curve === 'typed') rows.append(table('mepc.curve.hint', pipes.typed, (text) => (pipes.typed = text)));
    // The cables are stored in the model and saved by a commit, unlike the typed curve, which is
    // kept in asked alone. There is a current model here, as refresh doesn't build the form
    // without one.
    if (tab === 'carriers') rows.append(table('mepc.cables.hint', cableList(writerOf(app.cur()!)), (text) => void commit(saveCableList(text), t('mepc.cables'))));
    if (tab === 'air') rows.append(airRules());
    return rows;
  };
  const table = (hint: string, value: string, set: (text: string) => void) => {
    const box = h('textarea', { class: 'input', rows: 5, spellcheck: false, placeholder: t(hint), 'aria-label': t(hint), onchange: () => (set(box.value), refresh()) });
    box.value = value;
    return h('div', { class: 'calc-table' }, box);
  };
  /// A rule for each use of rooms: changes an hour, or litres a second for each person.
  const airRules = () => {
    const settings = readVentSettings(writerOf(app.cur()!));
    // Saves the whole table of rules in place of the old one, so a caller has to pass the other
    // uses along. The spread carries over the rest of the settings, such as typed numbers of
    // people.
    const keep = (rules: Record<string, AirRule>) => void commit(saveVentSettings({ ...settings, rules }), t('vent.rules'));
    const number = (label: string, value: number | undefined, set: (value: number) => void) => {
      const box = h('input', { class: 'input', value: String(value ?? 0), inputMode: 'decimal', 'aria-label': label, 'data-tip': label, onchange: () => (typedNumber(box.value) >= 0 ? set(typedNumber(box.value)) : refresh()) });
      return box;
    };
    return h('details', { class: 'section' }, h('summary', null, t('vent.rules')), h('div', { class: 'calc-rules' },
      Object.entries(settings.rules).map(([use, rule]) => {
        const set = (changes: Partial<AirRule>) => keep({ ...settings.rules, [use]: { ...rule, ...changes } });
        // Changing the mode fills in what the rule lacks for either mode and removes nothing. A
        // rule of 2 changes an hour switched to people keeps its 2 and gains 10 litres a second
        // for each person, 0 for each square metre and 10 square metres to a person. Switched
        // back, it shows 2 again.
        return h('div', { class: 'line' },
          h('span', { class: 'grow' }, use === usual ? t('vent.usual') : use),
          h('select', { class: 'select', 'aria-label': t('vent.mode'), onchange: (event) => set({ ...(rule.ach === undefined && { ach: 0.5 }), ...(rule.perPersonLps === undefined && { perPersonLps: 10, perM2Lps: 0, areaPerPersonM2: 10 }), mode: (event.target as HTMLSelectElement).value as AirRule['mode'] }) }, (['ach', 'people'] as const).map((mode) => h('option', { value: mode, selected: mode === rule.mode }, t(`vent.mode.${mode}`)))),
          rule.mode === 'ach' ? number(t('vent.ach'), rule.ach, (ach) => set({ ach })) : [number(t('vent.perperson'), rule.perPersonLps, (perPersonLps) => set({ perPersonLps })), number(t('vent.areaper'), rule.areaPerPersonM2, (areaPerPersonM2) => set({ areaPerPersonM2 }))]);
      }),
      h('input', { class: 'input', placeholder: t('vent.adduse'), 'aria-label': t('vent.adduse'), onchange: (event) => {
        // Names are trimmed and put in lower case, so Office and office are one use. A new one
        // starts at 2 changes an hour; a name that is there already goes back to that rule.
        const use = (event.target as HTMLInputElement).value.trim().toLowerCase();
        if (use) keep({ ...settings.rules, [use]: { mode: 'ach', ach: 2 } });
      } })));
  };

  // ---- the answers

  const checked = <R extends { cycles: string[]; unreached: string[] }>(w: ModelWriter, check: Checked<R>, show: (check: CheckOf<R>) => Result): Result => {
    // Pipes, gas and ducts come through here, and show adds what is particular to them. A refused
    // check ends at this line with its reason, so show can count on a result and a network.
    if (!check.ok) return { none: t(check.key), rows: [] };
    const { res, assumed, proposals, sources } = check;
    const names = new Map(readRuns(w).map((run) => [run.guid, nameOfRun(run)]));
    // An id may name a piece of a run, with the run's guid before a colon. Just the guid is kept,
    // once, and no more than 50 are listed. The ids a:1, a:2 and b:1 give the runs a and b, while
    // the count in the problem's text stays 3.
    const about = (ids: readonly string[]) => [...new Set(ids.map((id) => id.split(':')[0]))].slice(0, 50).map((id) => ({ kind: 'element', id, label: names.get(id) }));
    const problem = (code: string, ids: readonly string[]) => (ids.length ? [{ code, severity: 'warning' as const, text: t(`mepc.${code}`, { n: ids.length }), about: about(ids) }] : []);
    const problems = [...problem('net.loop', res.cycles), ...problem('net.unreached', res.unreached)];
    source.set(problems);
    const shownResult = show(check);
    // The notes of show are read while this object is built, before assign puts the longer list in
    // their place, so they come last and aren't lost. Actions are replaced outright: one that show
    // returned wouldn't survive. An open end without a connection goes by its number and size.
    return Object.assign(shownResult, {
      sources: sources.map((end, i) => [end.key, end.connection ? labelOf(end) : t('mepc.openend', { n: i + 1, size: end.run.sec.label })] as const),
      notes: [...problems.map(({ text }) => text), ...(assumed.length ? [t(tab === 'ducts' ? 'mepc.assumed.air' : tab === 'gas' ? 'mepc.assumed.gas' : 'mepc.assumed', { n: assumed.length })] : []), ...(shownResult.notes ?? [])],
      actions: proposals.length ? [{ label: t('mepc.apply', { n: proposals.length }), primary: true, run: () => void commit(applyProposals(proposals), t('mepc.sizes')) }] : [],
    });
  };

  const curveNow = (): DemandCurve => {
    if (asked.pipes.curve !== 'typed') return CURVES[asked.pipes.curve];
    const found = parseCurveText(asked.pipes.typed, 'gpm', t('mepc.curve.typed'));
    if (found.error === undefined) return found.curve;
    // An empty box isn't called an error; the tank curve stands in without a word. The message
    // appears in the same refresh, because the answer is worked out before draw.
    if (asked.pipes.typed.trim()) said = t(found.error, { line: (found as { line?: number }).line });
    return CURVES.tank;
  };

  // Worked out anew at a refresh. An answer may also set the problems, said or the colours on its
  // way, and the buttons that it returns hold the writer and lists of that moment.
  const answers: Record<Tab, (w: ModelWriter) => Result> = {
    drains(w) {
      const plan = [...drainPlan(w).values()];
      if (!plan.length) return { none: t('mepc.nodrains'), rows: [] };
      const runs = new Map(readRuns(w).map((run) => [run.guid, run]));
      const [small, big] = [plan.filter(({ grow }) => grow), plan.filter(({ toobig }) => toobig)];
      const slope = (outlet: string | null = null) => {
        // Looks before it writes: when an outlet has to be chosen, the plan is refused or nothing
        // would move, there is no commit, just a message. With several outlets the first call,
        // without one, fills askOutlet; the button on a line then calls again with that line's
        // guid.
        const found = planReslope(w, { outlet, useMin: asked.drains.useMin });
        askOutlet = found.ask ? found.outlets : [];
        if (found.ask) said = t('mep.reslope.ask', { n: found.outlets.length });
        else if (!found.ok) said = t('mep.reslope.refused', { n: found.problems.length, list: found.problems.map(({ guid, need, have }) => t('mep.reslope.run', { run: nameOfRun(runs.get(guid)!), need: lenMark(need, getDisplayUnits()), have: lenMark(have, getDisplayUnits()) })).join('; ') });
        else if (!found.moved) said = t('mep.reslope.none');
        else if (commit(reslopeDrains({ outlet, useMin: asked.drains.useMin }), t('mep.reslope.label'))) said = t('mep.reslope.done', { n: found.count, m: found.moved });
        refresh();
      };
      const size = () => {
        said = '';
        // With nothing to grow there is no commit, just one of two texts, depending on whether a
        // drain is marked toobig. After a successful commit those marked are still mentioned;
        // without them said stays empty.
        if (!small.length) said = t(big.length ? 'mep.sizedrains.big' : 'mep.sizedrains.none', { n: big.length });
        else if (commit(sizeDrains(), t('mep.sizedrains.label', { n: small.length })) && big.length) said = t('mep.sizedrains.big', { n: big.length });
        refresh();
      };
      return {
        rows: [{
          title: t('mepc.runs'),
          rows: plan.map(({ guid, units, grow, need, toobig }) => ({
            text: nameOfRun(runs.get(guid)!), note: t('mepc.units', { n: Math.round(units * 10) / 10 }), ids: runs.get(guid)!.parts,
            bad: toobig ? t('mepc.toobig') : grow ? t('mepc.needs', { size: need }) : undefined,
            ...(askOutlet.includes(guid) && { button: { label: t('mep.reslope.here'), run: () => slope(guid) } }),
          })),
        }],
        actions: [{ label: t('mep.sizeall'), primary: small.length > 0, run: size }, { label: t('mep.reslope.label'), run: () => slope() }],
      };
    },
    pipes(w) {
      const { system, source: from, vmax, availKpa, minKpa } = asked.pipes;
      const opts = { vmax, availKpa, minKpa };
      const curve = curveNow();
      return checked<PipeResult>(w, calcPipes(w, { system, source: from, curve, opts }), (check) => {
        const { segs, loads, worst, beyond } = check.res;
        // Results carry the key of an end, and this leads back to the element that it belongs to.
        // The lookups below have no fallback, so a load has to be an end with a connection.
        const ends = new Map(check.network.ends.map((end) => [end.key, end]));
        // Ends are listed whether reached or not, pieces only when they are fast. A piece can't be
        // picked alone: its id is cut down to the run's guid, and the parts of that run are
        // selected.
        return {
          summary: worst ? t('mepc.worst', { name: worst.label, left: withMark('pressure', worst.leftKpa) }) : '',
          rows: [
            { title: t('mepc.ends'), rows: loads.map(({ key, label, reached, leftKpa, short }) => ({ text: label, note: reached ? withMark('pressure', leftKpa) : '–', bad: !reached ? t('mepc.apart') : short ? t('mepc.short') : undefined, ids: [ends.get(key)!.connection!.owner] })) },
            { title: t('mepc.pieces'), rows: segs.filter(({ fast }) => fast).map(({ id, V }) => ({ text: nameOfRun(check.network.pieces.find((piece) => piece.id === id)!.run.run), note: withMark('speed', V), bad: t('mepc.fast'), ids: partsOf(w, [id.split(':')[0]]) })) },
          ],
          notes: beyond ? [t('mepc.beyond')] : [],
          csv: { name: 'pipes', rows: () => pipeReport(check, systemLabel('pipe', system), opts, curve) },
        };
      });
    },
    gas(w) {
      const { source: from, ...opts } = asked.gas;
      return checked<GasResult>(w, calcGas(w, { source: from, opts }), (check) => {
        const { loads, zones } = check.res;
        const ends = new Map(check.network.ends.map((end) => [end.key, end]));
        // The colours follow from the result, so while they are on each refresh hands them to
        // paint again, which ignores an equal set.
        if (zonesOn) paint(zoneColours(w, check.res, check.network));
        // Zones are counted from 0, and the first is the meter: the third, at index 2, is called
        // regulator 2. Their colours in the list go by the same index.
        return {
          toggles: [{ label: t('mepc.gas.colours'), on: zonesOn, run() {
            zonesOn = !zonesOn;
            if (!zonesOn) paint(null);
            refresh();
          } }],
          rows: [
            { title: t('mepc.ends'), rows: loads.map(({ key, label, kw, reached, leftKpa, short }) => ({ text: `${label}, ${withMark('heat', kw)}`, note: reached ? withMark('gaspressure', leftKpa) : '–', bad: !reached ? t('mepc.apart') : short ? t('mepc.short') : undefined, ids: [ends.get(key)!.connection!.owner] })) },
            { title: t('mepc.gas.zones'), rows: zones.map(({ kpa, kw }, i) => ({ text: t(i ? 'mepc.gas.regulator' : 'mepc.gas.meter', { n: i }), note: [withMark('gaspressure', kpa), ...(kw > 0 ? [withMark('heat', kw)] : [])].join(', '), ids: [], colour: zonesOn ? zoneColor(i) : undefined })) },
          ],
          csv: { name: 'gas', rows: () => gasReport(check, opts) },
        };
      });
    },
    ducts(w) {
      const { system, source: from, rate, vmax, equipDp } = asked.ducts;
      const opts = { rate, vmax, equipDp };
      return checked<DuctResult>(w, calcDucts(w, { system, source: from, opts }), (check) => {
        const { segs, terminals, fanPa } = check.res;
        const ends = new Map(check.network.ends.map((end) => [end.key, end]));
        // A piece that is both fast and tight is shown as fast, with its speed; friction is shown
        // for one that is merely tight. An unreached terminal has a dash in place of its damper
        // pressure.
        return {
          summary: t('mepc.fan', { pressure: withMark('airpressure', fanPa) }),
          rows: [
            { title: t('mepc.terminals'), rows: terminals.map(({ key, label, reached, damperPa }) => ({ text: label, note: reached ? t('mepc.damper', { pressure: withMark('airpressure', damperPa) }) : '–', bad: reached ? undefined : t('mepc.apart'), ids: [ends.get(key)!.connection!.owner] })) },
            { title: t('mepc.pieces'), rows: segs.filter(({ fast, tight }) => fast || tight).map(({ id, V, rate: own, fast }) => ({ text: nameOfRun(check.network.pieces.find((piece) => piece.id === id)!.run.run), note: fast ? withMark('airspeed', V) : withMark('friction', own), bad: t(fast ? 'mepc.fast' : 'mepc.tight'), ids: partsOf(w, [id.split(':')[0]]) })) },
          ],
          csv: { name: 'ducts', rows: () => ductReport(check, systemLabel('duct', system), opts) },
        };
      });
    },
    carriers(w) {
      // The list may be readable in part: the cables that were read are checked, and lines with
      // errors are named in a note. With none read, those lines become the reason for an empty
      // result.
      const { cables, errors } = readCables(cableList(w));
      if (!cables.length) return { none: errors.length ? t('mepc.cables.err', { lines: errors.join(', ') }) : t('mepc.nocables'), rows: [] };
      const { rows, routes } = checkCarriers(w, cables);
      const schedule = scheduleRows(cables, routes);
      const missing = (cable: Cable) => schedule.find(({ tag }) => tag === cable.tag)!;
      // A cable is marked as bad when the schedule has a note on it. The text then speaks of a gap
      // where its route failed for that reason, and of the ends in other cases.
      return {
        rows: [
          { title: t('mepc.carriers'), rows: rows.map(({ run, label, pct, ok, bigger, cables: own }) => ({ text: `${label} · ${own.join(', ')}`, note: `${Math.round(pct)} %`, bad: ok ? undefined : bigger ? t('mepc.needs', { size: `${bigger}"` }) : t('mepc.full'), ids: partsOf(w, [run]) })) },
          { title: t('mepc.cables'), rows: cables.map((cable) => ({ text: `${cable.tag}: ${cable.from} – ${cable.to}`, note: missing(cable).lengthM ? `${missing(cable).lengthM} m` : '–', bad: missing(cable).note ? t(routes.get(cable.tag)?.found === false && (routes.get(cable.tag) as { why: string }).why === 'gap' ? 'mepc.cable.gap' : 'mepc.cable.ends') : undefined, ids: [] })) },
        ],
        notes: errors.length ? [t('mepc.cables.err', { lines: errors.join(', ') })] : [],
        csv: { name: 'cables', rows: () => cableReport(schedule) },
      };
    },
    light(w) {
      const { rooms: of, height, spacing, llf, ...targets } = asked.light;
      // one that was chosen may have been taken away meanwhile
      const there = of === 'model' || ((kit().ask('linksHere') as { id: string }[] | undefined) ?? []).some(({ id }) => id === of);
      // A link that is gone falls back to auto for this answer alone. The choice in asked stays,
      // so it counts again if the link comes back. Auto itself isn't found either, with the same
      // outcome.
      const rooms = roomsFor(w, there ? of : 'auto', (which) => kit().ask('linkedRooms', which) as ReturnType<AskLinks>);
      const found = calcLighting(w, { height, spacing, llf, targets, rooms });
      if (!found.ok) return { none: t(found.key), rows: [] };
      const { areas, assumed, from } = found;
      const lux = (value: number) => Math.round(value);
      // Gives a problem for each target that the room misses. The text begins with the room's
      // name, a colon and a space, and row relies on that. Average and minimum have no decimals,
      // the others two: 0.4 reads 0.40.
      const failed = ({ name, key, checks }: LitRoom) => checks.filter(({ ok }) => !ok).map((check) => ({
        code: `light.${check.key}`, severity: 'warning' as const, about: [{ kind: 'room', id: key, label: name }],
        text: `${name}: ${t(`mepc.light.fail.${check.key}`, { found: check.found.toFixed(check.key === 'avg' || check.key === 'min' ? 0 : 2), req: check.req })}`,
      }));
      source.set(areas.flatMap(failed));
      // Cuts the name off the texts of failed, as the line shows it already: for Hall, 4 letters
      // and 2 more are dropped. A change to that beginning has to be made in both places.
      const row = (room: LitRoom): Row => ({
        text: `${room.name} · ${room.level}`, ids: room.lamps.map(({ id }) => id), bad: failed(room).map(({ text }) => text.slice(room.name.length + 2)).join(' ') || undefined,
        note: room.res.tooMany ? '–' : t('mepc.light.lux', { avg: lux(room.res.stats.avg), min: lux(room.res.stats.min) }), tip: t('mepc.light.tip', { n: room.lamps.length, lpd: room.res.lpd.toFixed(1) }),
      });
      return {
        rows: [
          { title: t('mepc.light.lit'), rows: areas.filter(({ lamps }) => lamps.length).map(row) },
          { title: t('mepc.light.dark'), rows: areas.filter(({ lamps }) => !lamps.length).map((room) => ({ text: `${room.name} · ${room.level}`, note: '–', ids: [] })) },
        ],
        notes: [...(from.from === 'links' ? [t('mepc.light.linked', { names: from.links.join(', ') })] : []), t('mepc.light.direct'), ...(assumed ? [t('mepc.light.assumed', { n: assumed })] : []), ...(areas.some(({ res }) => res.tooMany) ? [t('mepc.light.grid')] : [])],
        csv: { name: 'lighting', rows: () => parseCsv(lightingReportCsv(areas.map(({ name, lamps, res, checks }) => ({ name, luminaires: lamps.length, res, checks })))) },
      };
    },
    joints(w) {
      const found = checkConnections(w);
      const wrong = found.filter(({ code }) => code !== 'open' && code !== 'free');
      const words = ({ code, vars }: Finding) => t(`mepc.joint.${code}`, { ...vars, ...(code === 'flex' && { long: lenMark(vars.mm as number, getDisplayUnits()), most: lenMark(FLEX_MOST, getDisplayUnits()) }) });
      source.set(wrong.map((one) => ({ code: `joint.${one.code}`, severity: 'warning' as const, text: `${one.name}: ${words(one)}`, about: [{ kind: 'element', id: one.guid, label: one.name }] })));
      const rows = (code: Finding['code']) => found.filter((one) => one.code === code).map((one) => ({ text: one.name, note: code === 'free' ? String(one.vars.n) : words(one), ...(code === 'free' && { tip: String(one.vars.ports) }), ids: one.ids }));
      // Finding nothing can mean that the runs are joined as they should be or that there are
      // none, and the text tells these apart.
      return {
        ...(!found.length && { none: t(readRuns(w).length ? 'mepc.joint.fine' : 'mepc.none') }),
        rows: [
          { title: t('mepc.joint.wrong'), rows: wrong.map((one) => ({ text: one.name, note: '', bad: words(one), ids: one.ids })) },
          { title: t('mepc.joint.opens'), rows: rows('open') },
          { title: t('mepc.joint.frees'), rows: rows('free') },
        ],
        csv: { name: 'connections', rows: () => [[t('mepc.joint.what'), t('mepc.joint.finding')], ...found.map((one): Cell[] => [one.name, one.code === 'free' ? `${t('mepc.joint.frees')}: ${one.vars.ports}` : words(one)])] },
      };
    },
    air(w) {
      const settings = readVentSettings(w);
      const rows = ventilation(w, settings);
      /// Where air goes by people, their number can be typed; without one it follows from the area.
      const people = ({ room, people: count }: (typeof rows)[number]) => {
        if (settings.rules[room.use]?.mode !== 'people') return undefined;
        const box = h('input', { class: 'input calc-people', value: String(count), inputMode: 'numeric', 'aria-label': t('vent.people', { name: room.name }), 'data-tip': t('vent.people', { name: room.name }), onchange() {
          const typed = Math.round(typedNumber(box.value));
          if (!(typed >= 0)) return refresh();
          return void commit(saveVentSettings({ ...settings, people: { ...settings.people, [room.key]: typed } }), t('vent.people', { name: room.name }));
        } });
        return box;
      };
      if (!rows.length) return { none: t('vent.norooms'), rows: [] };
      // A shortage of up to 0.5 litres a second isn't reported: 0.4 passes, 0.6 doesn't. The rows
      // below use the same limit, and the two have to agree for the list and the problems to
      // match.
      const problems = rows.filter(({ shortLps }) => shortLps > 0.5).map(({ room, needLps, shortLps }) => ({
        code: 'vent.short', severity: 'warning' as const, text: t('vent.problem', { name: room.name, n: withMark('airflow', shortLps), need: withMark('airflow', needLps) }), about: [{ kind: 'room', id: room.key, label: room.name }],
      }));
      // rooms without any air terminal are most of an early design: they are shown here, not called wrong
      source.set(rows.some(({ supply, exhaust }) => supply + exhaust > 0) ? problems : []);
      // The whole row is kept beside its fields because people needs it. The note sets the larger
      // of supply and exhaust against the need: 20 in and 30 out with 25 needed reads 30 / 25.
      return {
        rows: [{ title: t('vent.rooms'), rows: rows.map((row) => ({ row, ...row })).map(({ row, room, needLps, supply, exhaust, shortLps }) => ({ box: people(row), text: `${room.name} · ${room.levelName}`, note: `${shown('airflow', Math.max(supply, exhaust))} / ${withMark('airflow', needLps)}`, bad: shortLps > 0.5 ? t('vent.short', { n: withMark('airflow', shortLps) }) : undefined, ids: [] })) }],
        csv: { name: 'ventilation', rows: () => [[t('vent.room.name'), t('vent.level'), `${t('vent.need')} (${markOf('airflow')})`, t('vent.supply'), t('vent.exhaust')], ...rows.map(({ room, needLps, supply, exhaust }): Cell[] => [room.name, room.levelName, shown('airflow', needLps), shown('airflow', supply), shown('airflow', exhaust)])] },
      };
    },
  };

  // ---- shown

  function draw(): void {
    const result = last;
    if (!result) return results.replaceChildren();
    const pick = (ids: readonly number[]) => ids.length && app.select(ids.map((id) => app.cur()!.model.keyBase + id));
    // The line can be picked by keyboard as well as by mouse. Clicks and keys in a box inside it
    // arrive here too; rows with a box have no ids, so those pick nothing.
    const line = ({ text, note, bad, tip, ids, button, box, colour }: Row) =>
      h('li', { class: 'item', tabIndex: 0, 'data-tip': bad ?? tip ?? null, onclick: () => void pick(ids), onkeydown: (event: KeyboardEvent) => void (event.key === 'Enter' && pick(ids)) },
        colour && h('i', { class: 'calc-colour', style: `background: ${colour}` }),
        h('span', { class: 'grow' }, text, bad && h('small', null, bad)),
        box,
        button && h('button', { type: 'button', class: 'button small', onclick: button.run }, button.label),
        h('em', { class: bad ? 'bad' : '' }, note));
    return results.replaceChildren(
      ...(said ? [h('p', { class: 'calc-said', role: 'status' }, said)] : []),
      ...(result.none ? [h('p', { class: 'calc-none' }, result.none)] : []),
      ...(result.summary ? [h('p', { class: 'calc-summary' }, result.summary)] : []),
      ...(result.actions?.length ? [h('div', { class: 'calc-actions' }, result.actions.map(({ label, primary, run }) => h('button', { type: 'button', class: primary ? 'button small primary' : 'button small', onclick: run }, label)))] : []),
      ...(result.toggles ?? []).map(({ label, on, run }) => h('label', { class: 'field check calc-toggle' }, h('input', { type: 'checkbox', checked: on, onchange: run }), h('span', null, label))),
      ...(result.notes ?? []).map((note) => h('p', { class: 'calc-none' }, note)),
      ...result.rows.filter(({ rows }) => rows.length).map(({ title, rows }) => h('details', { class: 'section', open: true }, h('summary', null, `${title} (${rows.length})`), h('ul', null, rows.map(line)))),
    );
  }
  function refresh(): void {
    if (!seen) return;
    const entry = app.cur();
    if (!entry) {
      last = null;
      form.replaceChildren();
      return void draw();
    }
    // The order matters: the form takes its sources from the new result, and the answer may set
    // said, which draw shows.
    last = answers[tab](writerOf(entry));
    form.replaceChildren(fields());
    draw();
  }
  const download = async () => {
    const csv = last?.csv;
    if (!csv) return app.status(last?.none ?? t('mepc.nocsv'), true);
    const name = `${app.cur()?.name.replace(/\.ifc$/i, '') ?? 'model'}-${csv.name}.csv`;
    // The rows are made only now, not at each refresh. The byte order mark in front lets
    // spreadsheets recognise UTF-8, which letters with accents need. Success is reported only when
    // the host's answer is truthy.
    if (await app.host.download(`\ufeff${csvText(csv.rows())}`, name, 'text/csv;charset=utf-8')) app.status(t('qto.downloaded', { name }), false, true);
    return undefined;
  };
  return {
    element,
    actions: [h('button', { type: 'button', class: 'icon-button', 'aria-label': t('mepc.csv'), 'data-tip': t('mepc.csv'), onclick: () => void app.guard(download) }, icon(csvIcon))],
    dispose: dispose(
      watchSight(element, () => {
        // Set first, or refresh would return at once. Coming into sight calculates anew, which
        // makes up for edits passed over while hidden.
        seen = true;
        refresh();
      }, () => (seen = false)),
      app.on('active', () => {
        // Message, question, findings and colours are about the model that was active before. They
        // are cleared before refresh, because the new answer may set findings of its own, and
        // clearing later would wipe them.
        zonesOn = false;
        paint(null);
        said = '';
        askOutlet = [];
        source.set([]);
        refresh();
      }),
      app.on('edit', refresh),
      () => source.dispose(),
      () => paint(null),
    ),
  };
}
