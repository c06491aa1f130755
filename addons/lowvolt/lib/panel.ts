/// The panel: the installation as it is entered or comes from the model, worked out again after every change.

import type { AddonApi, AddonProblem } from '../../../shell/addons/api';
import { BIM_FIELDS, type Document } from '../../../formats/elecx/elecx';
import { live } from '../../../formats/elecx/live';
import { mountOwnData } from '../owndata/block';
import type { OwnDataStore } from '../owndata/store';
import { calculate, type CircuitResult, type Result } from './calc';
import { RELAY_CURVES } from './devices';
import { el } from './elements';
import { applyLive, dropMissing, toDocument } from './exchange';
import { calculate as study, PRESETS, type HarmonicStudy } from './harmonics';
import { cleanProject, EARTHINGS, LOAD_KINDS, newId, type Circuit, type Load, type Project } from './model';
import { diagram, pairChart, picture, shown } from './picture';
import { offerBinderPage, reportCsv, reportHtml, upperOf, type Words } from './report';
import { REQUIREMENTS } from './requirements';
import { fieldsOf, listOf, text } from './values';

/// What `lowvolt-rules-…` add-ons offer.
export interface RulePack {
  /**
   * `limits` checks this and the name before it lists a pack.
   */
  format: 'orvane-lowvolt-rules';
  version: 1;
  name: string;
  note?: string;
  /**
   * Laid over the project's settings when the pack is chosen; keys that the pack doesn't name
   * stay.
   */
  settings?: Record<string, number>;
  /**
   * A table replaces one of the same name in the project.
   */
  tables?: { name: string; text: string; cite?: string }[];
  groups?: { text: string; cite?: string };
}

declare global {
  // It takes `var` to make this a property of `globalThis` for the type checker; `let` and `const`
  // wouldn't.
  var wjLowvoltRules: unknown[] | undefined;
}

export interface PanelOptions {
  id: string;
  t: Words;
  storage: AddonApi['storage'];
  download(name: string, text: string, type: string): void;
  /**
   * Null where there is no list of problems to fill.
   */
  problems: { set(problems: AddonProblem[]): void } | null;
  actions: { select(ids: string[]): void };
  notes: (text: string, isError?: boolean) => void;
  ownData: { store: OwnDataStore };
}

/**
 * The first four are single controls; an array makes a list of choices, each a bare value or a
 * value with its label.
 */
type Kind = 'text' | 'num' | 'area' | 'check' | readonly (string | readonly [value: string, label: string])[];

/**
 * All state lives in the variables below. A control writes into a record of `project` and calls
 * `commit`, which cleans, stores, works out and draws everything again. What has to outlast a
 * redraw therefore belongs in these variables, not in the elements.
 */
export function mountPanel(root: HTMLElement, { t, storage, download, problems, actions, notes, ownData }: PanelOptions) {
  let project: Project = cleanProject(storage.get('project'));
  // Has to match `project` whenever something is drawn: the sections look up boards and circuits
  // in it and rely on finding them.
  let current: Result = calculate(project);
  let harmonics: HarmonicStudy = study(current);
  // The id of the unfolded circuit and not the object, since each commit replaces the objects.
  let chosen = '';
  let lastDoc: Document | null = null; // what the model sent last
  let said = '';
  // Ids of the unfolded sections, kept here because `draw` builds the sections anew.
  const open = new Set(['circuits']);

  // ---- changes

  const workOut = () => {
    // The order matters, as the harmonic study reads the result just worked out.
    current = calculate(project);
    harmonics = study(current);
    // Only errors go to the shell's list, and they appear there as warnings. Circuit id and issue
    // code together make the id of the entry.
    problems?.set(current.circuits.flatMap((row) => row.issues.filter(({ severity }) => severity === 'error').map((issue): AddonProblem => ({ id: `${row.id}:${issue.code}`, code: `lowvolt.${issue.code}`, severity: 'warning', text: `${row.number} ${row.name}: ${issueText(issue)}`, about: [{ kind: 'element', id: row.id }] }))));
  };
  // Without an argument it takes up what was changed in place in `project`. Pass a new object to
  // replace it; the gaps in new records are filled by the cleaner.
  function commit(next: unknown = project): void {
    project = cleanProject(next);
    // A failed write is only reported: the change stays in memory and is worked out and drawn all
    // the same.
    if (!storage.set('project', project)) notes(t('lowvolt.notkept'), true);
    workOut();
    draw();
  }
  const issueText = ({ code, values }: CircuitResult['issues'][number]) => t(`lowvolt.issue.${code}`, Object.fromEntries(Object.entries(values).map(([key, value]) => [key, shown(value, value < 10 ? 2 : 0)])));

  // ---- the model's side

  /// With the sizes that the calculation picked.
  const sized = (): Project => ({ ...project, circuits: project.circuits.map((circuit) => ({ ...circuit, cable: { ...circuit.cable, sizeMm2: current.circuits.find(({ id }) => id === circuit.id)!.mm2 } })) });

  // Runs for each document that arrives. It takes additions and changes at once and only tells how
  // many records the sender no longer has.
  const link = live('lowvolt', (doc, from) => {
    const taken = applyLive(project, doc, from, BIM_FIELDS);
    // Only a document from another tool is remembered, because `draw` uses it to decide whether to
    // offer the removal of missing records.
    lastDoc = doc.origin.tool === 'lowvolt' ? lastDoc : doc;
    said = [taken.n ? t('lowvolt.live.taken', { n: taken.n }) : t('lowvolt.live.same'), taken.left && t('lowvolt.live.left', { n: taken.left })].filter(Boolean).join(' ');
    // `commit` draws as well; without changes only the message has to appear.
    if (taken.n) commit(taken.project);
    else draw();
  });

  // ---- controls

  function input<T extends object>(obj: T, key: keyof T & string, kind: Kind, label: string, { nullable = false, num = false, after }: { nullable?: boolean; num?: boolean; after?(): void } = {}): HTMLElement {
    const value = obj[key] as unknown;
    // `after` runs between the change and the commit, so a field that depends on this one is saved
    // in the same step, as the voltage is with the phases.
    const put = (next: unknown) => {
      (obj as Record<string, unknown>)[key] = next;
      after?.();
      commit();
    };
    // Typed text as a value: with `num` "3" becomes 3, with `nullable` an empty text becomes null,
    // and anything else stays as trimmed text.
    const words = (typed: string): unknown => {
      const plain = typed.trim();
      return num && plain ? Number(plain) : nullable && !plain ? null : plain;
    };
    const named = { 'aria-label': label };
    let control: HTMLElement;
    if (kind === 'check') {
      const box = el('input', { ...named, type: 'checkbox', onchange: () => put(box.checked) });
      // Set as a property, because `el` would write a false or true value as an attribute only.
      box.checked = value === true;
      return el('label', { className: 'field check' }, box, el('span', {}, label));
    }
    if (kind === 'area') {
      const area = el('textarea', { ...named, rows: 5, spellcheck: 'false', onchange: () => put(words(area.value)) });
      // A textarea has no `value` attribute, so the text can only be set once the element exists.
      area.value = text(value, 20_000);
      area.style.cssText = 'width: 100%; height: auto; resize: vertical';
      control = area;
    } else if (kind === 'num' || kind === 'text') {
      // An empty number box gives null instead of the NaN of `valueAsNumber`; the cleaner then
      // puts in the default, or keeps null where the field allows it.
      const box = el('input', { ...named, ...(kind === 'num' ? { type: 'number', step: 'any' } : { maxlength: 120 }), onchange: () => put(kind === 'num' ? (box.value === '' ? null : box.valueAsNumber) : words(box.value)) });
      // Eight significant digits hide the remains of binary fractions: 0.1 + 0.2 appears as 0.3.
      box.value = text(typeof value === 'number' ? Number(value.toPrecision(8)) : value);
      control = box;
    } else {
      // The values of options are always text, so fields such as phases and poles ask for `num` to
      // get their number back.
      const select = el('select', { ...named, onchange: () => put(words(select.value)) }, kind.map((each) => (typeof each === 'string' ? new Option(each, each) : new Option(each[1], each[0]))));
      select.value = text(value);
      control = select;
    }
    return el('label', { className: 'field' }, el('span', {}, label), control);
  }
  // Pairs each value with the translation found under the prefix: `lowvolt.metal` and `cu` give
  // the key `lowvolt.metal.cu`.
  const worded = (prefix: string, all: readonly string[]): Kind => all.map((each) => [each, t(`${prefix}.${each}`)] as const);
  const button = (key: string, run: () => void, off = false) => el('button', { type: 'button', className: 'button small', onclick: run, disabled: off }, t(key));
  const section = (id: string, ...content: (Node | string | null | Node[])[]) => {
    // Folding by hand is noted in `open`, from which the next draw sets the attribute. The handler
    // may refer to `element` since it runs only after the assignment.
    const element = el('details', { open: open.has(id), 'data-lv': id, ontoggle: () => void (element.open ? open.add(id) : open.delete(id)) }, el('summary', {}, t(`lowvolt.s.${id}`)), el('div', { className: 'stack' }, ...content));
    return element;
  };
  /// `unit` gives a drawing unit a size in pixels; else the picture is as wide as the panel.
  const drawing = (svg: string, unit = 0) => {
    const figure = el('div', { className: 'lv-picture' });
    // The parser builds the picture in a document of its own, so it is imported into this one
    // before it is appended.
    const image = document.importNode(new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement, true);
    // The third number of the viewBox is its width: 200 units at 3.4 make 680 px. A picture wider
    // than the panel then scrolls inside its frame.
    if (unit) image.style.width = `${Number(image.getAttribute('viewBox')!.split(' ')[2]) * unit}px`;
    figure.append(image);
    return figure;
  };

  // ---- sections

  function supply(): HTMLElement {
    const { source } = project;
    // `source` belongs to the project of this draw, and its controls are replaced with the next
    // one, so they don't write into an outdated record.
    const f = (key: keyof typeof source, kind: Kind, more = {}) => input(source, key, kind, t(`lowvolt.f.${key}`), more);
    return section(
      'supply',
      el(
        'div', { className: 'fields' },
        f('name', 'text'), f('kind', worded('lowvolt.source', ['network', 'transformer'])), f('phases', worded('lowvolt.phases', ['3', '1']), { num: true, after: () => (source.volts = source.phases === 1 ? 230 : 400) }), f('volts', 'num'), f('earthing', EARTHINGS),
        ...(source.kind === 'transformer' ? [f('kva', 'num'), f('ukPct', 'num'), f('lossKW', 'num')] : [f('ikKA', 'num'), f('xr', 'num')]),
        ...(source.earthing === 'TT' ? [f('ra', 'num'), f('rb', 'num')] : [f('zeOhm', 'num')]),
      ),
      ...(source.device ? [deviceForm(source.device), button('lowvolt.supply.nodevice', () => commit({ ...project, source: { ...source, device: null } }))] : [button('lowvolt.supply.device', () => commit({ ...project, source: { ...source, device: { kind: 'table', ratingA: 63 } } }))]),
    );
  }

  // Serves the supply as well as the circuits. It shows only the fields of the present kind; a
  // change of kind commits and so draws the form with the others.
  function deviceForm(device: Circuit['device']): HTMLElement {
    const f = (key: keyof typeof device, kind: Kind, more = {}) => input(device, key, kind, t(`lowvolt.f.${key}`), more);
    return el(
      'div', { className: 'fields' },
      f('kind', worded('lowvolt.device', ['mcb', 'relay', 'table'])), f('ratingA', 'num'),
      ...(device.kind === 'mcb' ? [f('curve', ['B', 'C', 'D'])] : []),
      ...(device.kind === 'relay' ? [f('curve', RELAY_CURVES), f('tms', 'num'), f('pickupX', 'num'), f('instX', 'num'), f('instS', 'num')] : []),
      ...(device.kind === 'table' ? [f('curveName', 'text'), f('points', 'area'), f('pointsMin', 'area')] : []),
      f('icuKA', 'num'), f('i2t', 'num'),
    );
  }

  // Class of the badge for each status; an open one gets no colour.
  const tone = { ok: 'good', open: '', fail: 'bad' };
  function circuits(): HTMLElement {
    const boards = project.boards.map((board) => {
      const rows = current.circuits.filter((row) => row.board === board.id);
      // Found for every board because `current` was worked out from this same project.
      const result = current.boards.find(({ id }) => id === board.id)!;
      return el(
        'div', { className: 'stack', 'data-lv-board': board.id },
        el('div', { className: 'fields' }, input(board, 'tag', 'text', t('lowvolt.f.tag')), input(board, 'name', 'text', t('lowvolt.f.board'))),
        el('p', { className: 'muted' }, t('lowvolt.board.ik', { ik: shown((result.ikMax ?? NaN) / 1000, 2) })),
        el('div', { role: 'listbox', 'aria-label': t('lowvolt.board.circuits', { name: board.tag || board.name }) }, rows.map((row) => {
          const pick = () => {
            // A second click folds the circuit up again. The model is told only of a circuit that
            // opens, not of one that closes.
            chosen = chosen === row.id ? '' : row.id;
            if (chosen) actions.select([row.id]);
            draw();
          };
          return el('div', {
            className: 'item', role: 'option', tabindex: 0, 'aria-selected': String(row.id === chosen), 'data-lv-circuit': row.id, onclick: pick,
            onkeydown: (event: KeyboardEvent) => {
              if (event.key !== 'Enter' && event.key !== ' ') return;
              // Otherwise the space bar would scroll the page as well.
              event.preventDefault();
              pick();
            },
          }, el('b', {}, row.number), el('span', {}, row.name), el('i', { className: `badge ${tone[row.status]}` }, t(`lowvolt.status.${row.status}`)));
        })),
        ...rows.filter(({ id }) => id === chosen).map(details),
        el('div', { className: 'line' }, button('lowvolt.circuit.add', () => {
          // The id is made here and not left to the cleaner, so that `chosen` is set before the
          // commit draws and the new circuit appears unfolded.
          const id = newId();
          chosen = id;
          // Only what differs from the defaults is given. On a board with three circuits the new
          // one gets the number 4.
          commit({ ...project, circuits: [...project.circuits, { id, board: board.id, number: String(rows.length + 1), name: t('lowvolt.circuit.new'), device: { ratingA: 16 }, cable: { lengthM: 15 } }] });
        }), button('lowvolt.board.remove', () => commit({ ...project, boards: project.boards.filter((each) => each !== board) }))),
      );
    });
    return section(
      'circuits',
      ...(boards.length ? boards : [el('p', { className: 'muted' }, t('lowvolt.empty'))]),
      el('div', { className: 'line' }, button('lowvolt.board.add', () => commit({ ...project, boards: [...project.boards, { id: newId(), name: t('lowvolt.board.new'), tag: `DB${project.boards.length + 1}` }] }))),
    );
  }

  function details(row: CircuitResult): HTMLElement {
    // Row and circuit belong together by id: the row holds the results, the circuit what was
    // entered and can be edited.
    const circuit = project.circuits.find(({ id }) => id === row.id)!;
    const { cable } = circuit;
    const f = (key: keyof Circuit, kind: Kind, more = {}) => input(circuit, key, kind, t(`lowvolt.f.${key}`), more);
    const c = (key: keyof typeof cable, kind: Kind, more = {}) => input(cable, key, kind, t(`lowvolt.f.${key}`), more);
    const fact = (key: string, value: string) => el('div', { className: 'lv-fact' }, el('span', { className: 'muted' }, t(`lowvolt.col.${key}`)), el('b', {}, value));
    // A circuit can't be set to feed the board it hangs on, so that board isn't offered.
    const others = project.boards.filter(({ id }) => id !== circuit.board).map(({ id, tag, name }) => [id, tag || name] as const);
    // The time is Infinity if nothing trips the circuit, which gets a word of its own instead of a
    // number.
    const trip = row.tTrip === Infinity ? t('lowvolt.r.never') : `${shown(row.tTrip, 2)} s${row.byRcd ? ` ${t('lowvolt.r.rcd')}` : ''}`;
    // Each id is found, since the cleaner drops loads that the project doesn't have.
    const loads = circuit.loads.map((id) => project.loads.find((load) => load.id === id)!);
    const l = (load: Load, key: keyof Load, kind: Kind) => input(load, key, kind, t(`lowvolt.f.${key}`));
    // The pair in which this circuit is the lower device; its upper one gives the chart a name.
    // There may be none.
    const pair = current.pairs.find(({ down }) => down === row.id);
    // A spectrum that isn't a preset gets an option of its own further down; without it the list
    // would have nothing to select and appear empty.
    const presets = Object.keys(PRESETS);
    return el(
      'div', { className: 'stack', 'data-lv-details': row.id },
      el('div', { className: 'lv-facts' },
        fact('ib', `${shown(row.ib)} A`), fact('size', `${shown(row.mm2)}${row.picked ? ' *' : ''}`), fact('iz', row.iz === null ? t('lowvolt.r.unchecked') : `${shown(row.iz)} A`), fact('droptotal', shown(row.dropTotalPct, 2)),
        fact('ikmax', `${shown(row.ikMaxBoard, 0)} A`), fact('ikmin', `${shown(row.ik1Min, 0)} A`), fact('trip', trip), fact('limit', `${shown(row.tLimit, 2)} s`),
        fact('selectivity', row.selectivity ? t(`lowvolt.sel.${row.selectivity.verdict}`) + (row.selectivity.limitA ? ` ${shown(row.selectivity.limitA, 0)} A` : '') : '–')),
      ...row.issues.map((issue) => el('p', { 'data-lv-issue': issue.code, className: issue.severity === 'error' ? 'lv-bad' : 'muted' }, issueText(issue))),
      el('div', { className: 'fields' }, f('number', 'text'), f('name', 'text'), f('poles', ['1', '2', '3', '4'], { num: true }), f('phase', 'text'), f('feeds', [['', '–'], ...others]), f('rcdMA', 'num')),
      el('b', {}, t('lowvolt.device')), deviceForm(circuit.device),
      el('b', {}, t('lowvolt.cable')),
      el('div', { className: 'fields' },
        c('sizeMm2', 'num'), c('peMm2', 'num'), c('lengthM', 'num'), c('material', worded('lowvolt.metal', ['cu', 'al'])), c('insulation', [['pvc', 'PVC'], ['xlpe', 'XLPE']]), c('table', [['', '–'], ...project.tables.map(({ name }) => name)]),
        c('ambientC', 'num'), c('kGroup', 'num'), c('kOther', 'num'), c('parallel', 'num')),
      ...(project.routes.segments.length ? [el('fieldset', { className: 'bare' }, el('legend', {}, t('lowvolt.f.route')), project.routes.segments.map(({ id, name }) => {
        const box = el('input', { type: 'checkbox', onchange: () => {
          // A ticked segment goes to the end, so the route follows the order of ticking. This
          // writes into the project's own cable, hence the commit without an argument.
          cable.route = box.checked ? [...cable.route, id] : cable.route.filter((each) => each !== id);
          commit();
        } });
        box.checked = cable.route.includes(id);
        return el('label', { className: 'field check' }, box, el('span', {}, name || id));
      }), c('kFromRoute', 'check'))] : []),
      el('b', {}, t('lowvolt.loads')),
      ...loads.map((load) => el('div', { className: 'fields' }, l(load, 'name', 'text'), l(load, 'kind', worded('lowvolt.load', LOAD_KINDS)), l(load, 'watts', 'num'), l(load, 'qty', 'num'), l(load, 'pf', 'num'), l(load, 'factor', 'num'), l(load, 'managedW', 'num'), l(load, 'harm', [['', '–'], ...presets.map((each) => [each, t(`lowvolt.preset.${each}`)] as const), ...(load.harm && !presets.includes(load.harm) ? [[load.harm, t('lowvolt.preset.own')] as const] : [])]))),
      el('div', { className: 'line' },
        button('lowvolt.load.add', () => {
          const id = newId();
          // Load and reference have to go into the same commit: an id in a circuit without its
          // load would be removed by the cleaner.
          commit({ ...project, loads: [...project.loads, { id, name: t('lowvolt.load.new'), watts: 1000 }], circuits: project.circuits.map((each) => (each === circuit ? { ...each, loads: [...each.loads, id] } : each)) });
        }),
        button('lowvolt.circuit.remove', () => commit({ ...project, circuits: project.circuits.filter((each) => each !== circuit) }))),
      ...(row.device.ok ? [drawing(pairChart(current, row, upperOf(current, row.board), pair?.upName ?? '', t))] : []),
    );
  }

  function limits(): HTMLElement {
    // Add-ons may put anything into the list. Only format and name are checked here, so the other
    // fields are read through `fieldsOf` and `listOf` when a pack is chosen.
    const packs = listOf(globalThis.wjLowvoltRules).map(fieldsOf).filter(({ format, name }) => format === 'orvane-lowvolt-rules' && name) as unknown as RulePack[];
    // Only the name of the chosen pack is stored; its values were copied into the project when it
    // was chosen.
    const name = text(storage.get('packname'));
    const choose = el('select', { 'aria-label': t('lowvolt.pack'), onchange: () => {
      const pack = packs.find((each) => each.name === choose.value);
      storage.set('packname', pack?.name ?? '');
      const tables = listOf(pack?.tables).map((each) => fieldsOf(each));
      // The pack's settings win over those of the project, and its tables come first and replace
      // those of the same name. Choosing no pack clears the stored name and leaves the values in
      // place.
      commit(pack ? { ...project, settings: { ...project.settings, ...fieldsOf(pack.settings) }, tables: [...tables, ...project.tables.filter((own) => !tables.some((table) => table.name === own.name))], routes: pack.groups ? { ...project.routes, groupText: pack.groups.text, groupCite: pack.groups.cite ?? '' } : project.routes } : project);
    } }, new Option(t('lowvolt.pack.none'), ''), ...packs.map((pack) => new Option(pack.name, pack.name)));
    // Shows no pack as chosen while the add-on that offers it hasn't loaded; the stored name stays
    // and is found once the list has it.
    choose.value = packs.some((pack) => pack.name === name) ? name : '';
    const note = packs.find((pack) => pack.name === name)?.note;
    return section(
      'limits',
      el('label', { className: 'field' }, el('span', {}, t('lowvolt.pack')), choose), note ? el('p', { className: 'muted' }, note) : null,
      el('div', { className: 'fields' }, REQUIREMENTS.map(({ key, value, unit, cite }) => {
        // Stands in for the setting, so that the requirement's value appears where the project has
        // none.
        const box = { value: project.settings[key] ?? value };
        // `after` carries the value into the project. An emptied box gives null, which the cleaner
        // drops, and the requirement's value appears again.
        const control = input(box, 'value', 'num', t(`lowvolt.set.${key}`) + (unit && ` (${unit})`), { after: () => (project.settings[key] = box.value) });
        control.title = cite;
        return control;
      })),
    );
  }

  function routes(): HTMLElement {
    const { routes: own } = project;
    // Replaces the segments and keeps the rest of the routes, such as the grouping text.
    const change = (segments: unknown[]) => commit({ ...project, routes: { ...own, segments } });
    return section(
      'routes',
      ...own.segments.map((segment) => {
        // `lowvolt.f.kind` already labels the kinds of supply and device, so a segment's kind
        // takes another key.
        const f = (key: keyof typeof segment, kind: Kind) => input(segment, key, kind, t(`lowvolt.f.${key === 'kind' ? 'segment' : key}`));
        // May be undefined, so the line below reads each part of it with `?.`.
        const fill = current.fills.find(({ id }) => id === segment.id);
        return el('div', { className: 'stack' },
          el('div', { className: 'fields' }, f('name', 'text'), f('kind', worded('lowvolt.segment', ['tray', 'conduit'])), f('lengthM', 'num'), ...(segment.kind === 'tray' ? [f('widthMm', 'num'), f('depthMm', 'num')] : [f('innerMm', 'num')]), f('fillPct', 'num')),
          el('p', { className: fill?.over ? 'lv-bad' : 'muted' }, t('lowvolt.fill', { pct: shown(fill?.pct), limit: shown(fill?.limit), n: fill?.circuits.length ?? 0 })),
          el('div', { className: 'line' }, button('lowvolt.segment.remove', () => change(own.segments.filter((each) => each !== segment)))));
      }),
      el('div', { className: 'line' }, button('lowvolt.segment.add', () => change([...own.segments, { name: t('lowvolt.segment.new', { n: own.segments.length + 1 }), widthMm: 100, depthMm: 60 }]))),
      input(own, 'groupText', 'area', t('lowvolt.f.groupText')),
    );
  }

  function bent(): HTMLElement | null {
    // The section is left out entirely until some load has a spectrum; `draw` filters the null.
    if (!harmonics.any) return null;
    return section(
      'harmonics',
      ...harmonics.circuits.map(({ name, thd, rms, neutral, k, neutralOver, rmsOver }) => el('p', { className: neutralOver || rmsOver ? 'lv-bad' : '' }, t('lowvolt.h.circuit', { name, thd: shown(thd * 100), rms: shown(rms), neutral: shown(neutral), k: shown(k) }))),
      ...harmonics.boards.map(({ name, thdI, thdV, over }) => el('p', { className: over ? 'lv-bad' : '' }, t('lowvolt.h.board', { name, thdi: shown(thdI * 100), thdv: shown(thdV * 100, 2) }))),
    );
  }

  function tables(): HTMLElement {
    // `blocks` is the same element in each draw and merely moves into the new section, so what was
    // typed into it isn't lost.
    return section('tables', ...project.tables.map((table) => el('div', { className: 'line' }, el('span', { title: table.cite }, table.name), el('button', { type: 'button', className: 'button small quiet', onclick: () => commit({ ...project, tables: project.tables.filter((each) => each !== table) }) }, t('owndata.remove')))), blocks);
  }

  // Has to exist before the first call of `draw`, since `tables` uses it.
  const blocks = el('div', { className: 'stack' });
  const own = (['capacity', 'curve', 'group'] as const).map((format) =>
    mountOwnData({
      format, label: t(`lowvolt.own.${format}`), store: ownData.store, t,
      // Takes what was entered in one of the three blocks; the format decides where it goes.
      use({ name, text: body, source }) {
        const cite = [source.title, source.edition].filter(Boolean).join(', ');
        // The new table goes first and replaces one of the same name, so that a name keeps
        // pointing to one table.
        if (format === 'capacity') return commit({ ...project, tables: [{ name, text: body, cite }, ...project.tables.filter((table) => table.name !== name)] });
        if (format === 'group') return commit({ ...project, routes: { ...project.routes, groupText: body, groupCite: cite } });
        // Looked up at the moment of use, because the blocks outlive many draws while the chosen
        // circuit changes.
        const circuit = project.circuits.find(({ id }) => id === chosen);
        if (!circuit) return notes(t('lowvolt.own.nocircuit'), true);
        // Turns the circuit's device into a table with these points. Its rating and other fields
        // stay, as only these three are written.
        Object.assign(circuit.device, { kind: 'table', points: body, curveName: name });
        return commit();
      },
    }),
  );
  blocks.append(...own.map(({ element }) => element));

  // Reads the variables when it is called, so the binder and the download get the latest result
  // and not that of the mounting.
  const reportPage = (): string => reportHtml(current, t, { harmonics, pack: text(storage.get('packname')) });
  const top = el('div', { className: 'stack' });
  const body = el('div', { className: 'stack' });

  // Builds all sections anew. The focused control is gone after that, so it is remembered by its
  // label and its place among those with the same label, and found again at the end.
  function draw(): void {
    const focus = body.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
    // Labels repeat, for example the name field of each board: with the second one in focus this
    // is 1.
    const at = focus ? [...body.querySelectorAll(`[aria-label="${CSS.escape(focus)}"]`)].indexOf(document.activeElement!) : 0;
    // Read before the content is replaced, since a shorter panel in between may move the scroll
    // position.
    const { scrollTop } = scroller();
    // True if the model no longer has some circuit of the project. A document without any circuits
    // doesn't count, so an empty model never leads to an offer to remove them all.
    const gone = lastDoc ? lastDoc.circuits.length > 0 && project.circuits.some(({ id }) => !lastDoc!.circuits.some((each) => each.id === id)) : false;
    top.replaceChildren(
      el('div', { className: 'line' }, button('lowvolt.take', () => {
        // Shown at once, before an answer arrives; the handler of `link` then overwrites it.
        said = t('lowvolt.live.asked');
        link.ask();
        draw();
      }), button('lowvolt.give', () => link.send(toDocument(sized(), new Date().toISOString())), !project.circuits.length), button('lowvolt.csv', () => download('low-voltage.csv', reportCsv(current, t), 'text/csv'), !project.circuits.length), button('lowvolt.report', () => download('low-voltage.html', reportPage(), 'text/html'), !project.circuits.length)),
      el('p', { role: 'status', className: 'muted' }, said),
      ...(gone ? [button('lowvolt.live.drop', () => commit(dropMissing(project, lastDoc!)))] : []),
    );
    body.replaceChildren(
      ...[
        supply(), circuits(),
        project.boards.length ? section('diagram', drawing(picture(diagram(current, { ik: t('lowvolt.w.ik'), ikmin: t('lowvolt.w.ikmin') }), t('lowvolt.s.diagram')), 3.4)) : null,
        bent(), limits(), tables(), routes(),
      ].filter((each) => each !== null),
    );
    scroller().scrollTop = scrollTop;
    // The control may have vanished with the change, such as a field of another kind of device;
    // the focus is then left alone.
    if (focus) body.querySelectorAll<HTMLElement>(`[aria-label="${CSS.escape(focus)}"]`)[at]?.focus();
  }
  const scroller = (): HTMLElement => {
    let each: HTMLElement = root;
    // Climbs from the panel to the first element whose content is taller than its box, and ends at
    // the outermost one if none is.
    while (each.parentElement && each.scrollHeight <= each.clientHeight) each = each.parentElement;
    return each;
  };

  // `top` and `body` stay for the life of the panel; `draw` replaces only what is in them.
  root.append(el('style', {}, STYLE), top, body);
  // Kept in a constant because `removeEventListener` needs the same function again.
  const packsChanged = () => draw();
  // Packs may arrive after the panel is mounted; this lists them without a commit.
  addEventListener('wj-lowvolt-rules', packsChanged);
  const withdraw = offerBinderPage({ id: 'lowvolt', title: t('lowvolt.name'), html: reportPage });
  // Reports the problems of the stored project right away; the values set at the top never reached
  // the shell's list.
  workOut();
  draw();
  // An installation that already has circuits isn't changed without being asked; an empty one asks
  // the model at once.
  if (!project.circuits.length) link.ask();
  return {
    // Functions and not values, because each commit assigns new objects to both variables.
    project: () => project,
    result: () => current,
    reportPage,
    // Undoes all that reaches beyond `root`: the listener, the live link, the page in the binder
    // and the blocks. A listener or link left behind would go on drawing into a panel that is
    // gone.
    unmount() {
      removeEventListener('wj-lowvolt-rules', packsChanged);
      link.close();
      withdraw();
      own.forEach((block) => block.unmount());
      root.replaceChildren();
    },
  };
}

/**
 * All rules but the last hold only within an element that has `data-lv-panel`. A picture fills the
 * width unless `drawing` sets one on the element, which wins over the rule here.
 */
const STYLE = `
[data-lv-panel] details > summary { padding: .6rem 0; font-weight: 600; cursor: pointer }
[data-lv-panel] .line { flex-wrap: wrap }
[data-lv-panel] .item > b { min-width: 2.4rem }
[data-lv-panel] .item > span { flex: 1 }
[data-lv-panel] .lv-fact { display: flex; justify-content: space-between; gap: .8rem; line-height: 2.2rem }
[data-lv-panel] .lv-fact > b { font-weight: 500; text-align: right }
[data-lv-panel] .item[aria-selected="true"] > .badge { background: var(--panel) }
[data-lv-panel] .lv-bad { color: var(--bad) }
[data-lv-panel] .lv-picture { overflow: auto }
[data-lv-panel] .lv-picture > svg { display: block; width: 100%; height: auto }
[data-lv-details] { padding: .8rem 0 }
`;
