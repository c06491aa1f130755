/// The Model audit panel: runs the chosen rules and puts what they find among the problems; beside it the model's
/// figures with their snapshots and targets.

import { dispose, type Dispose } from '../../../base/dispose';
import { runInSlices } from '../../../base/slices';
import { busy } from '../../../shell/busy/busy';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import { askText } from '../../core/ask-ui';
import { classLabel } from '../../core/class-names';
import { commit } from '../../core/commit';
import { displayUnit, lengths } from '../../core/lengths';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { isMetric } from '../../core/units';
import { watchSight } from '../../core/watch-sight';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { nextTurn } from '../../ifc/api';
import { finite, listOf, recordOf } from '../../write/rows';
import { countsOf } from '../clashes/results';
import { STANDARD } from '../clashes/rules';
import { runRuleSet } from '../clashes/run';
import { readResult } from '../clashes/store';
import { areaOf, type AuditFinding, auditing, type AuditOptions, auditProblems, AUDIT_SETS, type AuditSet, LODS, requiredLod, ROOM_MIN_AREA, type Stage, STAGES } from './audit';
import { dashboardCsv, type DashboardStore, type Figure, figureName, fmtDelta, fmtValue, judge, readStore, storeOp, type Target, trendSvg } from './dashboard';
import { byPair, type Crossing, type InterfaceFinding, openingRules, penetrationRules, type Sleeve } from './interfaces';
import './audit.css';

/**
 * The chosen rules stay in the browser's local storage, so they hold for whichever model is open.
 * Snapshots and targets are written into the model instead, through storeOp.
 */
const KEY = 'halvyn.audit';
/**
 * A further edit restarts this wait, so edits at 0, 200 and 400 ms lead to one new audit at 1000
 * ms.
 */
const AGAIN = 600; // ms after an edit
/**
 * Measuring means saving the whole model in memory each time the table is drawn. Above this limit
 * the size recorded on the entry is shown instead.
 */
const MOST_MEASURED = 60e6; // bytes of a file whose size is worked out anew
const [runIcon, keepIcon, downloadIcon] = iconNames('player-play', 'camera', 'download');

interface Settings {
  sets: AuditSet[];
  stage: Stage;
  /**
   * Detail levels picked by hand, per stage. A stage without an entry here keeps its usual level
   * from requiredLod.
   */
  own: Partial<Record<Stage, number>>;
  roomMin?: number; // m²
  lintelOver?: number; // mm
}

interface LastAudit {
  entry: ModelEntry;
  at: string; // day
  /**
   * The options as they stood at the run. The audit after an edit uses these again, so boxes
   * ticked since then do not change what the list means.
   */
  asked: AuditOptions;
  findings: AuditFinding[];
  interfaces: InterfaceFinding[];
}

/**
 * Each field is checked on its own, so one damaged value falls back to its default without losing
 * the others.
 */
function readSettings(): Settings {
  let given: Record<string, unknown> = {};
  try {
    given = recordOf(JSON.parse(localStorage.getItem(KEY) ?? '{}'));
  } catch {
    // the usual ones
  }
  // Filtering AUDIT_SETS instead of the stored list fixes the order and drops unknown names and
  // duplicates.
  const sets = AUDIT_SETS.filter((set) => listOf(given.sets).includes(set));
  // A stored empty list is kept, since it means every box was unticked. Only a missing or
  // malformed list brings the three defaults, which leave out the slower interfaces search.
  return { sets: Array.isArray(given.sets) ? sets : ['model', 'rooms', 'data'], stage: STAGES.find((stage) => stage === given.stage) ?? 'design', own: recordOf(given.own) as Settings['own'], roomMin: finite(given.roomMin, undefined), lintelOver: finite(given.lintelOver, undefined) };
}

export function createAuditPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  const settings = readSettings();
  let last: LastAudit | null = null;
  const source = app.problems.source({ id: 'halvyn.audit', kind: 'check', label: t('audit.title') });
  const keep = () => localStorage.setItem(KEY, JSON.stringify(settings));

  // ---- the audit

  /// Services in the building, by the same search as the clashes.
  const crossed = async (signal: AbortSignal, progress: (part: number) => void): Promise<InterfaceFinding[]> => {
    // The search covers all open models, not just the active one, so a pipe in one model is found
    // in the wall of another. Everything below therefore works with keys, which span models, and
    // not with ids.
    const { raw } = await runRuleSet(app.models, STANDARD, (mi) => app.ST.viewer.modelMatrix(mi), { signal, progress });
    const boxOf = (key: number) => {
      const box = app.ST.viewer.keyBounds([key]);
      return box ? ([...box.min, ...box.max] as unknown as Crossing['box']) : undefined;
    };
    // A key is the model's keyBase plus the element id: with a keyBase of 5000, key 5012 is
    // element 12. classOf is looked up by the plain id, so the base comes off first.
    const bears = (key: number) => /^Ifc(Beam|Column|Footing|Member|Pile)/.test(app.entryOf(key)?.model.classOf.get(key - app.entryOf(key)!.model.keyBase) ?? '');
    const side = (key: number, discipline: string) => {
      const entry = app.entryOf(key);
      // Without a GUID the key stands in, so that two such elements are still told apart when
      // hosts and sleeves are matched by id.
      return { id: (entry && writerOf(entry).guidOf(key - entry.model.keyBase)) || `k${key}`, label: app.nameOf(key), discipline };
    };
    // The first element of each hard clash is taken as the service and the second as its host. The
    // host's class decides whether the finding counts against structure or architecture.
    const crossings = raw.filter(({ kind }) => kind === 'hard').map(({ a, b, point }) => ({ service: side(a, 'services'), host: side(b, bears(b) ? 'structure' : 'architecture'), at: point, box: boxOf(a) }));
    const voids = app.models.flatMap((entry) => {
      const w = writerOf(entry);
      // A proxy counts as a planned opening when its predefined type, object type or name mentions
      // a sleeve or provision. Each attribute is read as an enumeration first and as text second,
      // because it may be stored either way.
      const planned = w.index.ofType('IFCBUILDINGELEMENTPROXY').filter((id) => /sleeve|provision/i.test(['PredefinedType', 'ObjectType', 'Name'].map((name) => w.read.enm(w.read.a(id, name)) ?? w.read.str(w.read.a(id, name)) ?? '').join(' ')));
      return [...app.ST.viewer.keyBoundsMap(planned.map((id) => entry.model.keyBase + id)).values()];
    });
    // Each void is offered to the host of each crossing, so 3 crossings and 4 voids give 12
    // sleeves. Whether a void lies anywhere near the service is left to the rules, which compare
    // the boxes and points.
    const sleeves = crossings.flatMap(({ host }) => voids.map(({ min, max }): Sleeve => ({ host: host.id, box: [...min, ...max] })));
    return [...penetrationRules(crossings, sleeves), ...openingRules(crossings, sleeves)];
  };
  // Replaces the whole list of this source, so it has to follow each change of the findings in
  // last. The problems are returned so that run can count them.
  const publish = ({ entry, findings, interfaces }: LastAudit) => {
    const w = writerOf(entry);
    const problems = auditProblems(findings, interfaces, {
      t,
      label: (id) => app.nameOf(entry.model.keyBase + id),
      guid: (id) => w.guidOf(id) ?? '',
      cls: (cls, n) => classLabel(cls, n).toLowerCase(),
      length: (mm) => lengths.text(mm),
    });
    source.set(problems);
    return problems;
  };
  /// What was found is looked at again after an edit, so that nothing mended stays in the list. The services in the
  /// building keep their findings until the next audit: they take a whole search for clashes.
  const again = async () => {
    // Held so that stale can tell when a newer run has replaced this audit while it was working.
    const audit = last;
    if (!audit || audit.entry !== app.cur()) return;
    const { entry } = audit;
    const file = entry.ifc.api.file(entry.ifc.mid);
    const { version } = file;
    // Three things make the work worthless: another edit, a newer audit, or a switch to another
    // model.
    const stale = () => file.version !== version || last !== audit || app.cur() !== entry;
    try {
      // Pausing lets edits and clicks through, so the check comes after the pause. Throwing is
      // what ends the audit early.
      const findings = await runInSlices(auditing(entry, audit.asked), async () => {
        await nextTurn();
        if (stale()) throw new Error('The model changed.');
      });
      // Checked once more, because the model can change between the last pause and this point.
      if (stale()) return;
      // Only the findings are replaced. The day and the interface findings stay those of the last
      // full run.
      last = { ...audit, findings };
      publish(last);
      draw();
    } catch (error) {
      // An error from stale work is expected and stays quiet; the edit that caused it has already
      // started its own wait.
      if (!stale()) console.error('[audit] The findings could not be looked at again.', error);
    }
  };
  const run = async () => {
    const entry = app.cur();
    if (!entry) return app.status(t('audit.nomodel'), true);
    // Tells a cancel from a real failure, since both arrive in the catch below.
    let stopped = false;
    try {
      await busy({ title: t('audit.running'), cancel: true }, async ({ signal, progress }) => {
        signal.addEventListener('abort', () => (stopped = true));
        const asked: AuditOptions = { sets: [...settings.sets], lod: requiredLod(settings.stage, settings.own), roomMin: settings.roomMin, lintelOver: settings.lintelOver };
        const findings = await runInSlices(auditing(entry, asked), async () => {
          // A cancel takes effect at the next pause: this throws, and the catch reports the audit
          // as stopped.
          signal.throwIfAborted();
          await nextTurn();
        });
        const interfaces = settings.sets.includes('interfaces') ? await crossed(signal, progress) : [];
        // Set only when both parts have finished, so a cancelled or failed run leaves the earlier
        // findings and their list in place.
        last = { entry, at: new Date().toISOString().slice(0, 10), asked, findings, interfaces };
      });
      const problems = publish(last!);
      app.status(t('audit.done', { n: problems.length }), false, true);
      if (problems.length) app.ST.workspace?.reveal('problems');
    } catch (error) {
      // A cancel is reported as plain news, a failure as an error with its reason.
      app.status(stopped ? t('audit.stopped') : t('audit.failed', { why: wordsOf(error) }), !stopped);
    }
    draw();
  };

  // ---- the figures

  const figuresOf = (entry: ModelEntry): Figure[] => {
    const w = writerOf(entry);
    const rooms = [...entry.model.classOf].filter(([, cls]) => cls === 'IfcSpace').map(([id]) => id);
    const clashes = readResult(w);
    // Snapshots and targets find their figure by this id, so changing one cuts the figure off from
    // its stored history.
    const count = (id: string, value: number | null, unit?: Figure['unit']): Figure => ({ id, label: `dash.fig.${id}`, unit, value });
    // Rooms are left out of the elements: 120 classed items with 20 spaces give 100 elements and
    // 20 rooms. Room area counts an unknown area as 0 and rounds to two decimals, but is null
    // without rooms, which shows as a dash and not as 0. Clashes appear only once a result is
    // stored. The audit figures count affected elements, so findings with 2 and 1 ids make 3,
    // except for interfaces, which count findings.
    return [
      count('elements', entry.model.classOf.size - rooms.length),
      count('storeys', entry.model.storeys.length),
      count('rooms', rooms.length),
      count('roomarea', rooms.length ? Math.round(rooms.reduce((sum, id) => sum + (areaOf(w, id) ?? 0), 0) * 100) / 100 : null, 'm2'),
      count('size', entry.size <= MOST_MEASURED ? entry.editor.save().length : entry.size || null, 'bytes'),
      ...(clashes ? [count('clashes', countsOf(clashes).open)] : []),
      ...(last?.entry === entry
        ? last.asked.sets.map((set): Figure => ({ id: `audit.${set}`, label: 'dash.fig.audit', vars: { set }, value: set === 'interfaces' ? last!.interfaces.length : last!.findings.filter((each) => each.set === set).reduce((sum, { ids }) => sum + ids.length, 0) }))
        : []),
    ];
  };
  // A store that cannot be read is reported and replaced by an empty one for this drawing, so the
  // figures still appear.
  const storeNow = (entry: ModelEntry): DashboardStore => {
    try {
      return readStore(writerOf(entry));
    } catch (error) {
      app.status(wordsOf(error), true);
      return { version: 1, snapshots: [], targets: {} };
    }
  };
  // Goes through commit as an edit of the model with its own undo label. The redraw then reads the
  // store back from the model, so the table shows what was really kept.
  const save = async (store: DashboardStore, done: string) => {
    const { problem } = await commit(app, storeOp(store), { label: t('dash.undo'), verb: 'model.verb.changed' });
    app.status(problem || done, !!problem, !problem);
    draw();
  };
  const setTarget = (figures: readonly Figure[], store: DashboardStore, id: string, how: Target['op'], typed: string) => {
    // A decimal comma is accepted: "12,5" becomes 12.5. Empty text would turn into 0 here, which
    // is why take sends only filled fields this way.
    const value = Number(typed.trim().replace(',', '.'));
    if (!Number.isFinite(value) || !figures.some((figure) => figure.id === id)) return app.status(t('dash.target.bad'), true);
    void save({ ...store, targets: { ...store.targets, [id]: { op: how, value } } }, t('dash.target.done'));
  };
  const dropTarget = (store: DashboardStore, id: string) => {
    // Copies all targets but this one, leaving the store that was read unchanged.
    const { [id]: _, ...targets } = store.targets;
    void save({ ...store, targets }, t('dash.target.gone'));
  };

  // ---- drawing

  /// A limit that may be left empty.
  const limit = (name: 'roomMin' | 'lintelOver', value: number | undefined, unit: string, read: (text: string) => number) => {
    // The lintel limit is kept in millimetres and shown in the user's length unit; the room limit
    // is shown in m² as it is.
    const shown = value === undefined ? '' : name === 'lintelOver' ? lengths.num(value) : String(value);
    const input = h('input', { id: `audit-${name}`, inputMode: 'decimal', value: shown, placeholder: t('audit.limit.none') });
    input.onchange = () => {
      // An empty field means no own limit. The room field then shows ROOM_MIN_AREA again, while
      // the lintel field stays empty.
      const number = input.value.trim() ? read(input.value.trim()) : undefined;
      // Written as "not above zero" so that NaN from unreadable text is refused too; a plain "<=
      // 0" would let it through.
      if (number !== undefined && !(number > 0)) app.status(t('audit.limit.bad'), true);
      else {
        settings[name] = number;
        keep();
      }
      // Redrawn in both cases: a refused entry gives way to the last good value, and an accepted
      // one is shown in its usual form.
      drawRules();
    };
    return h('div', { class: 'property' }, h('label', { for: input.id, title: t(`audit.${name}.tip`) }, t(`audit.${name}`)), h('span', { class: 'unit-input' }, input, h('i', null, unit)));
  };
  const rules = h('div', { class: 'audit-rules' });
  // Builds the controls anew from the settings, so a handler has to store its value before calling
  // this or the choice is lost from view.
  const drawRules = () => {
    const stage = h('select', { class: 'select', id: 'audit-stage' }, STAGES.map((each) => h('option', { value: each, selected: each === settings.stage }, t(`audit.stage.${each}`))));
    stage.onchange = () => {
      settings.stage = STAGES[stage.selectedIndex];
      keep();
      // The level shown below depends on the stage, so it has to be drawn again.
      drawRules();
    };
    const lod = h('select', { class: 'select', id: 'audit-lod' }, LODS.map((each) => h('option', { value: String(each), selected: each === requiredLod(settings.stage, settings.own) }, `${each} · ${t(`audit.lod.${each}`)}`)));
    lod.onchange = () => {
      // Stored under the current stage only. Picking 400 for one stage leaves the others at their
      // usual level.
      settings.own = { ...settings.own, [settings.stage]: LODS[lod.selectedIndex] };
      keep();
    };
    rules.replaceChildren(
      ...AUDIT_SETS.map((set) => {
        const box = h('input', { type: 'checkbox', checked: settings.sets.includes(set) });
        box.onchange = () => {
          // Walks the fixed list and not the old choice, so the sets keep their order however the
          // boxes are ticked.
          settings.sets = AUDIT_SETS.filter((each) => (each === set ? box.checked : settings.sets.includes(each)));
          keep();
        };
        return h('label', { class: 'field check' }, box, h('span', { title: t(`audit.set.${set}.tip`, { min: ROOM_MIN_AREA }) }, t(`audit.set.${set}`)));
      }),
      h('div', { class: 'property' }, h('label', { for: stage.id }, t('audit.stage')), stage),
      h('div', { class: 'property' }, h('label', { for: lod.id }, t('audit.asks')), lod),
      limit('roomMin', settings.roomMin ?? ROOM_MIN_AREA, 'm²', (text) => Number(text.replace(',', '.'))),
      limit('lintelOver', settings.lintelOver, lengths.mark(), (text) => lengths.parse(text) ?? NaN),
      ...(last && last.entry === app.cur() ? [h('p', { class: 'muted' }, t('audit.last', { day: last.at, n: last.findings.length + last.interfaces.length }))] : []),
      ...(last && last.entry === app.cur() ? byPair(last.interfaces).map(({ pair, n }) => h('p', { class: 'muted' }, t('audit.pair', { pair: pair.split('|').map((each) => t(`audit.disc.${each}`)).join(' · '), n }))) : []),
    );
  };
  const table = h('table', { class: 'table' });
  // Uses the buttons and the panel element declared further down, so it must not be called before
  // they exist.
  const draw = () => {
    drawRules();
    const entry = app.cur();
    run_.disabled = !entry;
    for (const button of [snap, download]) button.hidden = !entry;
    table.hidden = !entry;
    // The figures are costly, so nothing is worked out while the panel is out of sight. watchSight
    // asks for a new drawing when that changes.
    if (!entry || !element.checkVisibility()) return;
    const figures = figuresOf(entry);
    const store = storeNow(entry);
    const judged = new Map(judge(figures, store.targets).map((each) => [each.id, each]));
    const options = { imperial: !isMetric(displayUnit()) };
    // Changes are measured against the newest snapshot, which is the last in the list.
    const before = store.snapshots.at(-1);
    // Set again at each drawing, so that the buttons keep and download exactly the figures on
    // screen.
    snap.onclick = () => keepSnapshot(figures, store);
    download.onclick = () => void app.guard(() => save_(entry, figures, store));
    table.replaceChildren(
      h('thead', null, h('tr', null, ['figure', 'now', 'change', 'trend', 'target'].map((name) => h('th', null, t(`dash.col.${name}`))))),
      h(
        'tbody',
        null,
        figures.map((figure) => {
          const { id, value, unit } = figure;
          const name = figureName(figure, t);
          // A figure the snapshot does not hold has no old value, so its change is unknown and not
          // counted from 0.
          const old = before?.figures.find((each) => each.id === id)?.value ?? null;
          const target = judged.get(id);
          const trend = h('td', { class: 'trend' });
          // numbers only
          if (store.snapshots.length) trend.innerHTML = trendSvg([...store.snapshots.map((each) => each.figures.find((one) => one.id === id)?.value ?? null), value]);
          const how = h('select', { class: 'select', 'aria-label': t('dash.target.op', { name }) }, (['max', 'min'] as const).map((each) => h('option', { value: each, selected: target?.op === each }, t(`dash.target.${each}`))));
          const field = h('input', { class: 'input', inputMode: 'decimal', defaultValue: target ? String(target.value) : '', 'aria-label': t('dash.target.value', { name }) });
          // Emptying the field removes the target, and does nothing if there was none.
          const take = () => {
            if (field.value.trim()) setTarget(figures, store, id, how.value as Target['op'], field.value);
            else if (target) dropTarget(store, id);
          };
          field.onchange = take;
          // Without a number there is no target to change, so the choice waits until one is typed.
          how.onchange = () => field.value.trim() && take();
          // No badge when there is no target, or when the figure has no value to judge.
          const met = target?.met === undefined || target.met === null ? null : h('span', { class: `badge ${target.met ? 'good' : 'bad'}` }, t(target.met ? 'dash.met' : 'dash.missed'));
          return h('tr', null, h('td', null, name), h('td', { class: 'number' }, fmtValue(value, unit, options)), h('td', { class: 'number muted' }, before ? fmtDelta(value === null || old === null ? null : value - old, unit, options) : ''), trend, h('td', null, h('div', { class: 'line' }, how, field, met)));
        }),
      ),
    );
  };
  const keepSnapshot = (figures: readonly Figure[], store: DashboardStore) =>
    askText({
      title: t('dash.snapshot'),
      label: t('dash.snapshot.name'),
      value: new Date().toISOString().slice(0, 10),
      longest: 80,
      cancel: t('shell.cancel'),
      yes: t('dash.snapshot.keep'),
      take(name) {
        if (!name) return t('dash.snapshot.noname');
        // Only ids and values are kept. Labels and units are taken from the current figures when
        // the table is drawn.
        const next = { at: new Date().toISOString(), name, figures: figures.map(({ id, value }) => ({ id, value })) };
        void save({ ...store, snapshots: [...store.snapshots, next] }, t('dash.snapshot.done', { name }));
        return null;
      },
    });
  const save_ = async (entry: ModelEntry, figures: readonly Figure[], { snapshots }: DashboardStore) => {
    const name = t('dash.file', { model: entry.name.replace(/\.ifc$/i, '') });
    // The leading byte order mark lets spreadsheet programs recognise UTF-8, so signs such as ²
    // come out right. Success is reported only if the host did save the file.
    if (await app.host.download(`\ufeff${dashboardCsv({ figures, snapshots }, t)}`, name, 'text/csv;charset=utf-8')) app.status(t('qto.downloaded', { name }), false, true);
  };

  const tool = (symbol: string, label: string) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(symbol, 'small'));
  // Made without click handlers, because what they act on is known only once draw has worked out
  // the figures.
  const [snap, download] = [tool(keepIcon, t('dash.snapshot')), tool(downloadIcon, t('dash.download'))];
  const run_ = h('button', { type: 'button', class: 'button small primary', onclick: () => void run() }, icon(runIcon, 'small'), t('audit.run'));
  const element = h('div', { class: 'audit' }, rules, h('div', { class: 'audit-figures' }, table));
  const later = soon(draw);
  // Findings belong to one model, so they leave the problems list when another becomes active.
  // Coming back does not restore them; the audit has to be run again.
  const forget = () => {
    if (last && last.entry !== app.cur()) {
      last = null;
      source.clear();
    }
    later();
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  // The figures are redrawn soon, while the slower audit waits until editing has paused.
  const edited = () => {
    later();
    clearTimeout(timer);
    timer = setTimeout(() => void again(), AGAIN);
  };
  draw();
  // Clearing the timer keeps a waiting audit from starting after the panel is gone. The buttons
  // are returned apart from the element so that the caller can place them.
  return { element, actions: [run_, snap, download], dispose: dispose(() => clearTimeout(timer), () => source.dispose(), watchSight(element, later), app.on('edit', edited), app.on('active', forget)) };
}
