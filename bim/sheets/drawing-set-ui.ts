/// Makes the sheets of a whole building in one step: measures its views, lays them out, cuts sections where there are
/// none yet, and dimensions the plans.

import { boxOf } from '../../base/plane';
import { runInSlices } from '../../base/slices';
import { busy, type BusyJob } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { fmtPaper, isMetric } from '../../shell/units/display';
import { boxOfNumbers } from '../plan/canvas/paths';
import { readTagStyles } from '../annotation/marks/tag-styles';
import { markAllPlan, measuredBy } from '../annotation/marks/tag-all';
import { outsideRows } from '../annotation/notes/opening-chains';
import { planContext } from '../annotation/notes/plan-context';
import { readPlanAnnos, savePlanAnnos, type AnnoSpec } from '../annotation/notes/plan-annos';
import { displayUnit } from '../core/lengths';
import { officeTextHeight, standardFor } from '../core/office/store';
import type { HalvynContext } from '../core/state';
import { nextTurn } from '../ifc/api';
import type { IfcEditor } from '../model/editor';
import type { DrawKit } from '../plan/draw/kit';
import type { ProjectViews } from '../views/project-views';
import { AXONOMETRY, saveSheet, type Sheet } from '../views/records/sheets';
import { placeSectionLine } from '../views/sections/section-lines';
import { readWallDimensions, saveWallDimensions } from '../walls/dimensions';
import { storeyLoops } from '../walls/loops/storey-loops';
import type { Wall } from '../walls/wall';
import type { Operation } from '../write/operation';
import { together } from '../write/together';
import { scaleFor } from './compose';
import type { SheetDesk } from './desk';
import { coverOf, layOut, numbered, OUTSIDE, sectionCuts, SERIES, type Series, type SetView } from './drawing-set';
import { isStanding } from './papers';
import type { Room } from './title-block';

const leastScale = (unit: string) => (isMetric(unit) ? 50 : 48); // no larger one for plans
const TAG = 2.5; // mm
/**
 * Doors and windows get marks; walls, ducts, pipes and equipment stay without.
 */
const TAGGED = { allDoor: true, allWindow: true, allWall: false, allDuct: false, allPipe: false, allEquipment: false, allMinRun: 1000, allScope: 'view', src: 'mark', wallSrc: 'type', runSrc: 'all', shape: 'auto', leader: false, selected: new Set<string>() } as const;
const TABLES = ['doors', 'windows', 'rooms'];

interface Wanted {
  paper: string;
  titleBlock: string;
  series: ReadonlySet<Series>;
  dimensions: boolean;
}

export function openDrawingSet(app: HalvynContext, views: ProjectViews, desk: SheetDesk, kit: DrawKit, done: () => void): void {
  const { t } = app;
  const unit = displayUnit();
  const { papers, formats } = desk.now;
  const last = views.now.sheets.at(-1);
  // The newest sheet decides first, so that a set matches what is there. Then comes the office
  // standard, and last a usual size for the person's units.
  const usual = last?.paper ?? (standardFor(app.cur()).standard.titleBlock.paper || (isMetric(unit) ? 'a3' : 'tabloid'));
  const paper = h('select', { class: 'select' }, Object.keys(papers).filter((key) => !isStanding(key)).map((key) => {
    const name = desk.paperName(key);
    return h('option', { value: key, selected: key === usual }, `${name} · ${fmtPaper(...papers[key], unit)}`);
  }));
  const block = h('select', { class: 'select' }, formats.titleBlocks.map(({ id, name, builtin }) => h('option', { value: id, selected: id === (last?.titleBlock ?? 'column') }, builtin ? t(`sf.tb.${id}`) : name)));
  const markers = views.now.sections.some(({ kind }) => kind === 'elevation');
  const details = views.now.callouts.length + views.now.dviews.length > 0;
  // Interiors are offered only when elevation markers exist, and details only when there are
  // callouts or drafting views; the other series always have a box.
  const boxes = SERIES.filter((series) => (markers || series !== 'interiors') && (details || series !== 'details')).map((series) => ({ series, box: h('input', { type: 'checkbox', checked: true }) }));
  const dimensions = h('input', { type: 'checkbox', checked: true });
  const check = (box: HTMLInputElement, label: string) => h('label', { class: 'field check' }, box, h('span', null, label));
  const error = h('p', { class: 'bad', role: 'alert' });
  // The same condition makes drawingSet cut new sections, so the label can announce them
  // beforehand.
  const cuts = !views.now.sections.some(({ kind }) => kind === 'section');
  openDialog({
    title: t('dset.title'),
    content: h(
      'div',
      { class: 'stack' },
      h('p', { class: 'muted' }, t('dset.lede')),
      h('div', { class: 'fields' }, h('label', { class: 'field' }, h('span', null, t('sheet.paper')), paper), h('label', { class: 'field' }, h('span', null, t('sheet.block')), block)),
      boxes.map(({ series, box }) => check(box, t(series === 'sections' && cuts ? 'dset.sections.new' : `dset.${series}`))),
      check(dimensions, t('dset.dimensions')),
      error,
    ),
    buttons: [{ id: 'make', label: t('dset.go') }],
    async accept() {
      error.textContent = '';
      const wanted: Wanted = { paper: paper.value, titleBlock: block.value, series: new Set(boxes.flatMap(({ series, box }) => (box.checked ? [series] : []))), dimensions: dimensions.checked };
      // Starting at -1 tells three ends apart: -1 when no count came back, as after a cancel, 0
      // when there was nothing to put on a sheet, and more when sheets were made. Only 0 shows the
      // message; both of the first two return false.
      let made = -1;
      await app.edit((editor) => busy({ title: t('sheet.drawing'), cancel: true }, async (job) => (made = await drawingSet(app, views, desk, kit, editor, wanted, job))));
      if (!made) error.textContent = t('dset.none');
      if (made <= 0) return false;
      // Counted only when dimensions were asked for, as the marks of openings are written along
      // with them.
      const bare = wanted.dimensions ? (kit.S.data?.openings.filter(({ mark }) => !mark).length ?? 0) : 0;
      app.status([t('dset.made', { n: made }), bare && t('dset.bare', { n: bare })].filter(Boolean).join(' '), false, true);
      setTimeout(done); // once this dialog is gone
      return true;
    },
  });
}

/// Makes the set as one step and gives how many sheets it has. Sections and dimensions come first, since the drawings
/// are measured with them.
async function drawingSet(app: HalvynContext, views: ProjectViews, desk: SheetDesk, kit: DrawKit, editor: IfcEditor, wanted: Wanted, job: BusyJob): Promise<number> {
  const { t } = app;
  // Changes from this position on belong to this run. Both taking back and grouping count from
  // here, so it has to be read before the first change.
  const mark = editor.changes.length;
  const change = (operations: readonly Operation<object>[]) => editor.modelChange(together(operations), { label: t('dset.what'), verb: t('model.verb.made') });
  try {
    // Has to come first: the walls and openings in kit.S.data are read right after it.
    await kit.prepareWorkspace();
    const { walls = [], openings = [] } = kit.S.data ?? {};
    // Turns mm on paper into mm in the model: at 50, a mark 2.5 mm high is 125 mm. It is estimated
    // before anything is laid out, because cuts and dimensions need their distances now.
    const ratio = planScale(walls, roomOf(desk, wanted));
    const built = views.now.levels.filter(({ id }) => walls.some(({ storey }) => storey === id));
    // New sections are cut only if the series is wanted, some storey has walls and the project has
    // no section yet. They are placed on the first storey with walls, with its stairs taken into
    // account.
    const cuts = wanted.series.has('sections') && built.length && !views.now.sections.some(({ kind }) => kind === 'section') ? sectionCuts(built[0].guid, { walls, openings, stairs: await stairsOf(app, kit, built[0].id) }, OUTSIDE.marks * ratio) : [];
    // The storeys are worked through in slices, so the page gets a turn in between. Nothing is
    // written until all the operations are there.
    const first = [...cuts.map(placeSectionLine), ...(wanted.dimensions && wanted.series.has('plans') ? await runInSlices(writtenOn(app, views, kit, built, ratio), nextTurn) : [])];
    if (first.length) {
      change(first);
      // Awaited because sheetsOf reads the sections from views.now, and the new ones should be
      // among them.
      await app.afterEdit();
    }
    const w = kit.writer();
    // A roof without a storey adds undefined, which matches no level.
    const roofed = new Set(w.index.ofType('IFCROOF').map((id) => w.storeyOf().get(id)));
    const sheets = await sheetsOf(app, views, desk, { built, planned: views.now.levels.filter(({ id }) => roofed.has(id) || built.some((level) => level.id === id)) }, wanted, job);
    // Without a sheet, the sections and dimensions from above go as well, so a result of 0 leaves
    // the model as it was.
    if (sheets.length) change(sheets.map((sheet) => saveSheet(sheet)));
    else takeBack(editor, mark);
    // Sections with dimensions and the sheets are two changes; grouped, they are one step for
    // undo. A single change already has this label and needs no group.
    if (editor.changes.length > mark + 1) Object.assign(editor.group(mark, t('dset.what'))!, { verb: t('model.verb.made') });
    return sheets.length;
  } catch (error) {
    // A cancel during the loading arrives here too, as the error that throwIfAborted throws. It is
    // passed on once the changes are gone.
    takeBack(editor, mark);
    throw error;
  }
}

/**
 * Each undone change is also dropped from the undone list, so that redo can't bring back half a
 * set.
 */
function takeBack(editor: IfcEditor, mark: number): void {
  while (editor.changes.length > mark) {
    editor.undo();
    editor.undone.pop();
  }
}

/// The sheets for all that stands on none yet. Storeys with walls are built; with a roof alone they have a plan, too.
async function sheetsOf({ t }: HalvynContext, views: ProjectViews, desk: SheetDesk, { built, planned }: Record<'built' | 'planned', readonly { guid: string }[]>, wanted: Wanted, { signal, progress }: BusyJob): Promise<Omit<Sheet, 'id'>[]> {
  const unit = displayUnit();
  const { sheets, levels, sections, callouts, dviews } = views.now;
  const frame = { paper: wanted.paper, titleBlock: wanted.titleBlock };
  const room = roomOf(desk, wanted);
  // Kind and ref together name a view, as in "plan:GUID". One that stands on any sheet is not
  // placed again, so a second run only adds what is new.
  const on = new Set(sheets.flatMap((sheet) => sheet.views.map(({ kind, ref }) => `${kind}:${ref}`)));
  // A ratio of 0 means that no scale is set yet. Only details carry one of their own, from the
  // callout or drafting view.
  const free = (kind: string, refs: readonly string[]) => refs.filter((ref) => !on.has(`${kind}:${ref}`)).map((ref) => ({ kind, ref, ratio: 0 }));
  // If no storey has walls or a roof, all levels get plans. Interiors are section lines of the
  // kind "elevation", yet they are drawn as sections.
  const drawn: Record<Exclude<Series, 'cover'>, ReturnType<typeof free>> = {
    plans: free('plan', (planned.length ? planned : levels).map(({ guid }) => guid)),
    ceilings: free('rcp', built.map(({ guid }) => guid)),
    elevations: free('elevation', ['north', 'east', 'south', 'west']),
    sections: free('section', sections.filter(({ kind }) => kind === 'section').map(({ guid }) => guid)),
    interiors: free('section', sections.filter(({ kind }) => kind === 'elevation').map(({ guid }) => guid)),
    details: [
      ...free('callout', callouts.map(({ id }) => id)).map((view) => ({ ...view, ratio: callouts.find(({ id }) => id === view.ref)!.scale })),
      ...free('drafting', dviews.map(({ id }) => id)).map((view) => ({ ...view, ratio: dviews.find(({ id }) => id === view.ref)!.scale })),
    ],
    schedules: free('schedule', TABLES),
  };
  // Follows the order of SERIES, not of the ticks. The cover is left out since it depends on how
  // many sheets the others take.
  const asked = SERIES.filter((series): series is keyof typeof drawn => series !== 'cover' && wanted.series.has(series));
  const corner = { kind: AXONOMETRY, ref: 'southeast', ratio: 0 };
  // Cells can be read only after this. Each report of progress first looks for a cancel, and
  // throwing there ends the whole run.
  await desk.sources.load([...asked.flatMap((series) => drawn[series]), corner], (done, total) => (signal.throwIfAborted(), progress(done / total)));
  const least = leastScale(unit);
  const laid = asked.flatMap((series) => {
    const measured = drawn[series].flatMap((view): SetView[] => {
      const cell = desk.sources.cellOf(view);
      // Views with nothing to show are dropped here, so they take up no room on a sheet. The scale
      // is handed on for details only; other series are left to layOut.
      return cell && !cell.empty ? [{ kind: view.kind, ref: view.ref, cell, ...(series === 'details' && { ratio: view.ratio }) }] : [];
    });
    return layOut(series, measured, room, unit, least);
  });
  // A cover needs at least one other sheet, old or new, and is left out when some sheet already
  // has a sheet list. So it can be the only sheet made, where the project has sheets but no list.
  const cover = wanted.series.has('cover') && laid.length + sheets.length > 0 && !sheets.some(({ marks }) => marks?.some(({ type }) => type === 'sheetlist'));
  // The cover goes first and counts itself: 7 new sheets and 3 old ones make 11. The numbers in
  // use are passed along for the numbering.
  const made = numbered([...(cover ? [{ series: 'cover' as const, titles: [], ...coverOf(room, desk.sources.cellOf(corner), laid.length + sheets.length + 1) }] : []), ...laid], sheets.map(({ number }) => number));
  // New sheets take over the fields of the last one, but not its revision and date, which tell of
  // that sheet alone.
  const fields = Object.fromEntries(Object.entries(sheets.at(-1)?.fields ?? {}).filter(([key]) => key !== 'revision' && key !== 'date'));
  return made.map(({ series, titles, number, views: placed, marks }) => {
    // One or two titles are written out, as in "Ground floor, Upper floor"; from three on the name
    // of the series stands for them.
    const title = series === 'cover' ? t('dset.cover.title') : titles.length > 2 ? t(`dset.${series}`) : titles.join(', ');
    return { ...frame, number, title, fields, views: placed, ...(marks && { marks }) };
  });
}

/**
 * Composes an empty sheet to learn what area the title block leaves free on this paper.
 */
const roomOf = (desk: SheetDesk, { paper, titleBlock }: Wanted) => desk.composeNow({ id: '', number: '', title: '', fields: {}, views: [], paper, titleBlock }).area;

/// The scale that plans of the building will have.
function planScale(walls: readonly Wall[], [x0, y0, x1, y1]: Room): number {
  // The box spans the walls of all storeys, so every plan gets the same scale.
  const { x0: left, y0: low, x1: right, y1: high } = boxOf(walls.flatMap(({ a, b }) => [a, b]));
  const unit = displayUnit();
  // Room for the marks is taken off on both sides: with marks of 20 mm, a width of 380 mm leaves
  // 340 for the building. Without walls there is no box to fit, and the ratio is 1.
  return walls.length ? scaleFor(right - left, high - low, [x1 - x0 - 2 * OUTSIDE.marks, y1 - y0 - 2 * OUTSIDE.marks], unit, leastScale(unit)) : 1;
}

/// Dimensions outside, and the marks of doors and windows, for plans without any.
function* writtenOn(app: HalvynContext, views: ProjectViews, kit: DrawKit, levels: readonly { id: number; guid: string }[], ratio: number): Generator<void, Operation[]> {
  const w = kit.writer();
  // Read once for all storeys, which is enough since nothing is written while this runs.
  const [dimensions, notes] = [readWallDimensions(w), readPlanAnnos(w)];
  const { walls = [], openings = [] } = kit.S.data ?? {};
  const look = { styles: readTagStyles(w), units: displayUnit(), height: (officeTextHeight(app.cur(), 'tag') ?? TAG) * ratio, turn: 0 };
  const made: Operation[] = [];
  for (const { id, guid } of levels) {
    // Hands over between storeys; the operations come as the return value at the end.
    yield;
    const view = views.annotationKey(`plan:${guid}`);
    const here = notes.filter((each) => !each.issue && each.view === view) as AnnoSpec[];
    const context = planContext(w, id, { walls, openings });
    const outlines = storeyLoops(w, id).outlines;
    const common = { view, level: guid };
    // A single dimension or chain in the plan is enough to keep new ones out, so a person's own
    // work isn't doubled.
    const free = !dimensions.some((each) => 'view' in each && each.view === view) && !here.some(({ kind }) => kind === 'dim' || kind === 'chain');
    // Distances on paper become distances in the model: 10 mm at a ratio of 50 are 500 mm.
    const [near, apart] = [OUTSIDE.near * ratio, OUTSIDE.apart * ratio];
    const { chains, specs } = free ? outsideRows(context, { outlines, ...common, existing: [], near, apart }) : { chains: [], specs: [] };
    // Plans that have a mark get no more. The new chains are passed along although they aren't
    // saved yet, so that marks are placed knowing what is measured.
    const marks = here.some(({ kind }) => kind === 'mark') ? [] : markAllPlan(context, [], { ...TAGGED, ...common, measured: measuredBy([...here, ...chains]) }, look, ratio).specs;
    const written = [...chains, ...marks];
    // A storey with nothing new adds no operation. If that holds for all and no section is cut,
    // the caller makes no change before the sheets.
    made.push(...(specs.length ? [saveWallDimensions(specs) as Operation] : []), ...(written.length ? [savePlanAnnos(written) as Operation] : []));
  }
  return made;
}

async function stairsOf(app: HalvynContext, kit: DrawKit, level: number) {
  const { classOf, keyBase } = app.cur()!.model;
  const scene = await kit.sceneFor(level);
  // A key less keyBase is the element's id in the model. The prefix also takes in classes such as
  // IfcStairFlight.
  const parts = [...scene.cut, ...scene.below].filter(({ key }) => classOf.get(key - keyBase)?.startsWith('IfcStair'));
  // a plan has a stair in two parts: what it cuts, and what lies below
  return [...new Set(parts.map(({ key }) => key))].map((stair) => boxOfNumbers(...parts.flatMap(({ key, segs }) => (key === stair ? [segs] : []))));
}
