/// The Circuits panel: what each board feeds, and what is wrong with it. A row picks the devices of its circuit and shows
/// its breaker and cable, which can be changed there.

import { sizeList } from '../../engines/conductors';
import { dispose, type Dispose } from '../../base/dispose';
import { typedNumber } from '../../base/typed-number';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits } from '../core/units';
import { watchSight } from '../core/watch-sight';
import { writerOf } from '../core/writer-of';
import { propsKit, rowsElement, type PropsKit } from '../plan/draw/props-kit';
import type { Operation } from '../write/operation';
import { checkCircuits, phaseText, type CheckedCircuit, type CircuitCheck } from './circuit-check';
import { addCircuit, assignDevices, changeCircuit, circuitsFromLabels, phaseLoads, PHASES, removeCircuits, setMakeup, type CircuitChange } from './circuits';
import { isBoard } from './device-kinds';
import { readDevices, type Device } from './devices';
import { openCalculation } from './exchange-ui';
import { makeupShort, readMakeups, setElecSettings, type ElecSettings } from './elec-settings';
import './circuits.css';

/**
 * Turns the status of a checked circuit into the class of its badge. A row leaves the badge out at
 * 'ok', so that entry stands for completeness of the map.
 */
const TONE = { ok: 'good', warn: 'warn', fail: 'bad' } as const;

/**
 * The panel keeps three things between redraws: whether it is in sight, which circuit is shown and
 * whether the settings are unfolded. The rest is built anew from the model by refresh, so a
 * handler changes the model or one of these and leaves the elements alone.
 */
export function createCircuitsPanel(app: HalvynContext): { element: HTMLElement; dispose: Dispose } {
  const { t } = app;
  const kit = () => app.ST.modelUi!.kit;
  let seen = false;
  // A GlobalId rather than a line id, since it still names the circuit after an undo and a redo.
  // It may name a circuit that is gone; refresh then finds none and shows no details.
  let current = ''; // GlobalId of the circuit shown
  const list = h('div', { class: 'circuits-list' });
  const details = h('div', { class: 'circuits-details' });
  const element = h('div', { class: 'circuits' }, list, details);

  // Does not redraw by itself. The panel follows through the 'edit' listener at the end, so a
  // caller needs its own refresh just where it changes panel state as well.
  const commit = (operation: Operation, label: string) => void kit().commit(operation, { label, verb: t('model.verb.changed') });
  // Views know an element by its model's key base plus its line id, so the base is added here and
  // again where chosen compares the other way round.
  const pick = (devices: readonly Pick<Device, 'id'>[]) => app.select(devices.map(({ id }) => app.cur()!.model.keyBase + id));
  // A reason in why does two things: it disables the button and becomes its tip. With the empty
  // default the button works and carries no tip.
  const button = (key: string, run: () => void, why = '') => h('button', { type: 'button', class: 'button small', onclick: run, disabled: !!why, 'data-tip': why || null }, t(key));
  const kilowatts = (watts: number) => `${(watts / 1000).toFixed(1)} kW`;

  function row(circuit: CheckedCircuit): HTMLElement {
    const open = circuit.guid === current;
    return h(
      'li',
      {
        class: 'item', role: 'option', tabIndex: 0, 'aria-selected': open,
        onclick() {
          // Set before pick, because a change of selection redraws the panel too and should
          // already find the new circuit. The refresh below covers a circuit without devices,
          // where the selection may stay as it was.
          current = circuit.guid;
          pick(circuit.devices);
          refresh();
        },
        onkeydown(event: KeyboardEvent) {
          if (event.key !== 'Enter' && event.key !== ' ') return;
          // Keeps the space bar from scrolling the list. The key then goes through the click
          // handler, so mouse and keyboard share one path.
          event.preventDefault();
          (event.currentTarget as HTMLElement).click();
        },
      },
      h('b', null, circuit.number),
      h('span', null, circuit.name),
      circuit.status === 'ok' ? null : h('i', { class: `badge ${TONE[circuit.status]}`, 'data-tip': circuit.problems.map(({ key, values }) => t(key, values)).join('\n') }, t(`elc.status.${circuit.status}`)),
      h('em', null, kilowatts(circuit.watts)),
    );
  }

  function board(device: Device, { circuits, unassigned }: CircuitCheck, all: readonly Device[]): HTMLElement {
    const own = circuits.filter(({ panel }) => panel === device.guid);
    // phaseLoads looks devices up by GlobalId, while a checked circuit holds the devices
    // themselves, hence the mapping.
    const loads = phaseLoads(own.map((circuit) => ({ ...circuit, devices: circuit.devices.map(({ guid }) => guid) })), all);
    // True when a device on no circuit carries a number that this board does not have yet.
    // circuitsFromLabels skips numbers that the board has, so the button appears where there is
    // something to make.
    const labelled = unassigned.some(({ circuit }) => circuit && !own.some(({ number }) => number === circuit));
    const picked = () => chosen(all);
    return h(
      'details',
      { class: 'section', open: true },
      h('summary', null, `${device.tag} ${device.name}`),
      own.length ? h('p', { class: 'circuits-phases' }, PHASES.map((phase) => h('span', null, `${phase} ${kilowatts(loads[phase])}`))) : h('p', { class: 'circuits-note' }, t('elc.empty')),
      h('ul', { role: 'listbox', 'aria-label': t('elc.circuits.of', { tag: device.tag }) }, own.map(row)),
      h(
        'div',
        { class: 'line' },
        labelled ? button('elc.fromlabels', () => commit(circuitsFromLabels(device.guid, { units: getDisplayUnits() }), t('elc.circuits'))) : null,
        button('elc.new', () => {
          const made = kit().commit(addCircuit({ panel: device.guid, devices: picked() }, { units: getDisplayUnits() }), { label: t('elc.circuits'), verb: t('model.verb.changed') });
          // The commit gives back a line id and current needs a GlobalId. A redraw set off by the
          // commit itself still had the old value, so refresh runs once more to open the new
          // circuit.
          if (made?.id) current = writerOf(app.cur()!).guidOf(made.id) ?? '';
          refresh();
        }),
      ),
    );
  }

  /// The devices that are picked in the views, boards apart.
  const chosen = (all: readonly Device[]): string[] => {
    // Reads the selection at the moment of the call. Boards are left out because addCircuit and
    // assignDevices refuse them as members of a circuit.
    const base = app.cur()!.model.keyBase;
    const keys = new Set(kit().selectedKeys());
    return all.filter(({ id, kind }) => keys.has(base + id) && !isBoard(kind)).map(({ guid }) => guid);
  };

  /// A box for a number within limits.
  const number = (props: PropsKit, label: string, value: number, marker: string, [least, most]: readonly [number, number], take: (value: number) => void) =>
    props.field(t(label), props.text(String(Math.round(value * 100) / 100), marker, (text) => {
      const typed = typedNumber(text);
      if (typed >= least && typed <= most) take(typed);
      else {
        app.status(t('elc.err.setting', { least, most }), true);
        refresh();
      }
    }));

  function circuitDetails(circuit: CheckedCircuit, { proposals, settings }: CircuitCheck, all: readonly Device[]): HTMLElement {
    const props = propsKit(kit(), [], circuit.name);
    // Every box sends just its own field; changeCircuit keeps the others as they are.
    const change = (changes: CircuitChange) => commit(changeCircuit(circuit.guid, changes), circuit.name);
    const makeups = readMakeups(writerOf(app.cur()!));
    props.field(t('plan.sched.name'), props.text(circuit.name, 'name', (name) => change({ name })));
    props.field(t('elc.sch.number'), props.text(circuit.number, 'number', (text) => change({ number: text })));
    number(props, 'elc.sch.breaker', circuit.rating, 'rating', [1, 10_000], (rating) => change({ rating }));
    props.field(t('elc.sch.poles'), props.select(['1', '2', '3'].map((n) => [n, n]), String(circuit.poles), 'poles', (poles) => change({ poles: Number(poles) })));
    // With three poles the circuit lies on all phases and there is nothing to choose. With fewer,
    // the choice is the first phase: two poles from L3 take L3 and L1.
    if (circuit.poles < 3) props.field(t('elc.sch.phase'), props.select(PHASES.map((phase) => [phase, phaseText({ poles: circuit.poles, phase })]), circuit.phase, 'phase', (phase) => change({ phase })));
    // The circuit's own size joins the list even when the project's system lacks it. A circuit of
    // '12 AWG' in a metric project would otherwise have no entry to select. The set drops it where
    // the list has it already.
    const sizes = [...new Set([...sizeList(settings.sizes).map(({ label }) => label), circuit.size])];
    // A bare number is a metric size and gets its unit for display; a size such as '12 AWG' is
    // shown as it stands. The stored value has no unit added.
    props.field(t('elc.sch.cable'), props.select(sizes.map((size) => [size, /^[\d.]+$/.test(size) ? `${size} mm²` : size]), circuit.size, 'size', (size) => change({ size })));
    props.field(t('elc.metal'), props.select([['cu', t('elc.metal.cu')], ['al', t('elc.metal.al')]], circuit.material, 'metal', (material) => change({ material })));
    // The dash stands for the empty name, which takes the makeup off and leaves the circuit's size
    // and material as they are.
    if (makeups.length) props.field(t('elc.makeup'), props.select([['', '–'], ...makeups.map((makeup) => [makeup.name, `${makeup.name}: ${makeupShort(makeup, t)}`] as const)], circuit.makeup, 'makeup', (name) => commit(setMakeup([circuit.guid], name), circuit.name)));
    // A stored length of 0 means that the cable is measured, so the box falls back to the measured
    // route. Typing 0 therefore returns a circuit from a typed length to the measured one.
    number(props, 'elc.sch.length', circuit.lengthM || circuit.route, 'length', [0, 100_000], (lengthM) => change({ lengthM }));
    const better = proposals.find(({ guid }) => guid === circuit.guid);
    const picked = chosen(all);
    // Devices that are on this circuit already don't count. When nothing else is picked the join
    // button is disabled and its tip says why.
    const joining = picked.filter((guid) => !circuit.devices.some((device) => device.guid === guid));
    return h(
      'details',
      { class: 'section', open: true },
      h('summary', null, circuit.name),
      rowsElement(props.rows),
      h('p', { class: 'circuits-note' }, t('elc.facts', { amps: circuit.amps.toFixed(1), drop: circuit.dropPct.toFixed(1), devices: circuit.devices.length })),
      circuit.problems.map(({ key, values }) => h('p', { class: 'circuits-note', role: 'status' }, t(key, values))),
      h(
        'div',
        { class: 'line' },
        better && better.size !== circuit.size && circuit.status !== 'ok' ? h('button', { type: 'button', class: 'button small', onclick: () => change({ size: better.size }) }, t('elc.take', { size: better.size })) : null,
        button('elc.join', () => commit(assignDevices(circuit.guid, joining), circuit.name), joining.length ? '' : t('elc.join.why')),
        button('elc.remove', () => commit(removeCircuits([circuit.guid]), circuit.name)),
      ),
    );
  }

  function projectSettings({ settings, notes }: CircuitCheck): HTMLElement {
    const props = propsKit(kit(), [], t('elc.settings'));
    const change = (changes: Partial<ElecSettings>) => commit(setElecSettings(changes), t('elc.settings'));
    number(props, 'elc.set.drop', settings.maxDropPct, 'drop', [0.1, 50], (maxDropPct) => change({ maxDropPct }));
    number(props, 'elc.set.temp', settings.tempC, 'temp', [-50, 250], (tempC) => change({ tempC }));
    number(props, 'elc.set.load', settings.loadFactor, 'loadfactor', [0.1, 1], (loadFactor) => change({ loadFactor }));
    number(props, 'elc.set.pf', settings.pf, 'pf', [0.1, 1], (pf) => change({ pf }));
    props.field(t('elc.set.sizes'), props.select([['metric', 'mm²'], ['awg', 'AWG, kcmil']], settings.sizes, 'sizes', (sizes) => change({ sizes: sizes as ElecSettings['sizes'] })));
    // The handler reads table when the text changes, long after the constant is set, so it may
    // refer to the element that is still being made.
    const table = h('textarea', { class: 'input', rows: 4, spellcheck: false, placeholder: '2.5; 24', 'aria-label': t('elc.set.table'), onchange: () => change({ ampacityText: table.value }) });
    // Emptied settings can come back as blanks. Trimming leaves the box truly empty, which is what
    // lets the placeholder show the expected form.
    table.value = settings.ampacityText.trim();
    // Each redraw makes a new details element, so its open state is noted on toggle and handed to
    // the next one. Without that, an edit in the settings would fold them up.
    return h('details', { class: 'section', open: settingsOpen, ontoggle: (event: Event) => void (settingsOpen = (event.currentTarget as HTMLDetailsElement).open) }, h('summary', null, t('elc.settings')), rowsElement(props.rows), h('label', { class: 'circuits-table' }, h('span', null, t('elc.set.table')), table), notes.map((note) => h('p', { class: 'circuits-note' }, note)));
  }
  let settingsOpen = false;

  function refresh(): void {
    const entry = app.cur();
    // Out of sight, the old content stays and no work is done; coming into sight redraws. Without
    // an open model both halves are emptied, seen or not, while the two containers stay in place.
    if (!seen || !entry) return void (entry || element.querySelectorAll(':scope > *').forEach((each) => each.replaceChildren()));
    const w = writerOf(entry);
    const all = readDevices(w);
    const boards = all.filter(({ kind }) => isBoard(kind));
    // Has to be read before the children are replaced, since that removes the focused element from
    // the page and its focus with it.
    const focus = element.contains(document.activeElement) ? document.activeElement?.closest('[aria-label]')?.getAttribute('aria-label') : null;
    // Checked once for a redraw, so that rows, details and settings speak of the same state.
    const check = checkCircuits(w, { t });
    // Devices without a load need no circuit and are not reported as loose.
    const loose = check.unassigned.filter(({ load }) => load > 0);
    list.replaceChildren(
      ...(boards.length ? boards.map((device) => board(device, check, all)) : [h('div', { class: 'empty' }, h('p', null, t('elc.noboard')), button('res.el.group.board', () => void app.commands.execute('electrical.board')))]),
      ...(check.circuits.length ? [h('div', { class: 'line circuits-more' }, h('button', { type: 'button', class: 'button small', 'data-tip': t('elc.exchange.tip'), onclick: () => void openCalculation(app) }, t('elc.exchange')))] : []),
      ...(boards.length && loose.length ? [h('button', { type: 'button', class: 'circuits-loose', onclick: () => pick(loose) }, t('elc.loose', { n: loose.length }))] : []),
    );
    const shown = check.circuits.find(({ guid }) => guid === current);
    details.replaceChildren(...(shown ? [circuitDetails(shown, check, all)] : []), ...(boards.length ? [projectSettings(check)] : []));
    // Labels are translated text and may hold quotes, which would break the selector if they were
    // not escaped.
    if (focus) element.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focus)}"]`)?.focus();
    return undefined;
  }

  return {
    element,
    dispose: dispose(
      watchSight(element, () => {
        // Has to be set before refresh, which returns early while the panel counts as unseen.
        seen = true;
        refresh();
      }, () => (seen = false)),
      app.on('active', refresh),
      app.on('edit', refresh),
      app.on('selection', refresh),
    ),
  };
}
