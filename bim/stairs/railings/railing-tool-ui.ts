/// Drawing railings from corner to corner, and what the plan and the properties show of them. A picked one has a grip at
/// each corner.

import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { SectionContent } from '../../core/state';
import { lenMark } from '../../core/units';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type Choices } from '../../plan/tools/options-ui';
import { createPen, lineKeys } from '../../plan/tools/pen-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { profileChoices } from '../../structure/member-options-ui';
import { bandOf, LEAST_HEIGHT } from './railing-parts';
import { changeRailing, placeRailing, RAILING_DEFAULTS, RAILING_PSET, readRailings, removeRailings, type Railing, type RailingSpec } from './railings';

const [railingIcon] = iconNames('railing');
const TOOL = 'railing';
/**
 * Screen pixels, turned into mm at the zoom of the moment, so a grip is equally easy to hit at any
 * scale.
 */
const REACH = 9; // px
const PICK = 60; // mm on each side of the line
const KINDS = ['guard', 'handrail'] as const;
/**
 * These serve both as tool names for setTool and as the ends of `res.rail.` text keys, so one
 * spelling has to fit both. They never become the kind of a railing.
 */
const OTHER_TOOLS = ['halfwall', 'fence'] as const;

export const railingsHere = (kit: () => DrawKit) => reading(kit, (w, level) => readRailings(w, level), []);

/**
 * The empty id comes first and stands for the square rail, just as an empty profileId does in the
 * stored railing.
 */
const sections = (kit: DrawKit): Choices => [['', kit.t('res.rail.square')], ...profileChoices(kit)];
/**
 * Since slice drops the first point, `points[i]` is the one before `p`. Corners [0, 0], [3000, 0],
 * [3000, 2000] give 3000 + 2000 = 5000; a single point gives 0.
 */
const lengthOf = (points: readonly Point[]): number => points.slice(1).reduce((sum, p, i) => sum + distance(points[i], p), 0);
const segments = (points: readonly Point[]): number[][] => points.slice(1).map((p, i) => [...points[i], ...p]);

/**
 * The settings live as long as the tool and clear leaves them alone, so the next railing starts
 * with the height, base, kind and section of the last one.
 */
export function railingTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { ...RAILING_DEFAULTS };
  const mine = () => kit().S.tool === TOOL;
  const options = createOptions(kit, () => {
    const { choice, length } = fieldsOf(settings);
    return [
      {
        kind: 'choice', id: 'kind', label: t('res.rail.kind'), value: settings.kind,
        choices: [...KINDS, ...OTHER_TOOLS].map((each) => [each, t(`res.rail.${each}`)]),
        // what stands on the ground or is a low wall is drawn by tools of their own
        set: (kind) => (KINDS.some((each) => each === kind) ? void (settings.kind = kind as Railing['kind']) : kit().setTool(kind)),
      },
      length('height', t('struct.height'), LEAST_HEIGHT),
      length('base', t('res.rail.base'), -Infinity),
      choice('profileId', t('res.rail.section'), sections(kit())),
    ];
  });
  const pen = createPen(kit, (p) => {
    const { S, faceChanged } = kit();
    const last = S.chain.at(-1);
    if (last && distance(last, p) < 1) return; // the second click of a double one
    // The chain has to hold the new corner before finish runs, because finish takes its points
    // from there.
    S.chain = [...S.chain, p];
    // Clicking the first corner again closes the line and ends it at once. It takes four points,
    // since a triangle is three corners plus the repeated first one, which stays in the chain as
    // the closing point.
    if (S.chain.length > 3 && distance(S.chain[0], p) < 1) finish();
    faceChanged();
  });
  const clear = () => {
    const { S, tracker, faceChanged } = kit();
    S.chain = [];
    pen.rest();
    tracker.clear();
    faceChanged();
  };
  const finish = () => {
    const { S, level, commit } = kit();
    const points = S.chain;
    // A line without a level or with a single corner is dropped without a message.
    if (!level || points.length < 2) return clear();
    // The chain is emptied only when commit reports success; otherwise the corners stay, so that
    // the settings can be changed and the line ended again.
    if (commit(placeRailing({ ...settings, points, level: level.guid }), { label: t(`res.rail.${settings.kind}`), verb: t('model.verb.drew') })) clear();
  };
  return {
    tools: [TOOL],
    face: () => ({ label: t('res.rail'), icon: railingIcon, hint: t(kit().S.chain.length ? 'res.rail.hint2' : 'res.rail.hint1'), options: options.element }),
    refresh: () => mine() && options.refresh(),
    toolChanged(name) {
      if (name === TOOL) options.refresh();
      else pen.rest();
    },
    move: pen.move,
    click: pen.click,
    typed: pen.typed,
    ...lineKeys(kit, pen, finish, clear),
    overlay(overlay) {
      if (!mine()) return;
      pen.overlay(overlay);
      // The aimed point is joined to a copy for the preview only; the chain itself grows by clicks
      // alone.
      const points = pen.aim ? [...kit().S.chain, pen.aim] : kit().S.chain;
      if (points.length < 2) return;
      overlay.lines.push(...segments(points));
      overlay.points.push(...kit().S.chain);
      // The length shows from the second piece on and includes the piece that still follows the
      // pointer.
      if (points.length > 2) overlay.hud = { p: points[0], text: lenMark(lengthOf(points), kit().units) };
    },
  };
}

/**
 * Draws the railings and lets the corners of a picked one be dragged. `drag` ties the handlers
 * together: down sets it, move updates its target, overlay previews it, and up clears it and
 * commits. The model isn't touched before up.
 */
export function railingPicture(kit: () => DrawKit, railings: () => readonly Railing[]): DrawExtension {
  let drag: { railing: Railing; corner: number; to: Point } | null = null;
  const picked = (): Railing | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    // Plan keys are element ids shifted by `kb`, so the shift comes off before comparing. Grips
    // need exactly one selected element, and that has to be a railing.
    return (keys.length === 1 && railings().find(({ id }) => id === keys[0] - kb)) || null;
  };
  const moved = ({ railing, corner, to }: NonNullable<typeof drag>): Point[] => {
    const { points } = railing;
    const last = points.length - 1;
    // where it ends as it begins, it stays closed
    const closed = last > 2 && distance(points[0], points[last]) < 1 && (corner === 0 || corner === last);
    // For a closed line of four points, dragging corner 0 puts point 3 at the same place, so the
    // ring doesn't open. Other corners move alone.
    return points.map((p, i) => (i === corner || (closed && (i === 0 || i === last)) ? to : p));
  };
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { id } of railings()) keys.add(keyBase + id);
    },
    scene(scene) {
      const { kb } = kit();
      for (const { id, guid, points, kind, base } of railings()) {
        if (points.length < 2) continue;
        const [line, sides] = [segments(points), segments(bandOf(points, 20))];
        // A railing that starts above the cut is dashed. Below it a guard shows both sides of a 40
        // mm band and a handrail a single line. Picking uses the same line and the wider band in
        // all cases.
        const high = base > scene.cutZ;
        scene.symbols.push({ key: kb + id, guid, ...(high ? { dashed: line } : kind === 'guard' ? { lines: sides } : { lines: line }), pickLines: line, poly: bandOf(points, PICK) });
      }
    },
    pick(key) {
      const found = railings().find(({ id }) => id === key - kit().kb);
      return found ? { kind: 'railing', guid: found.guid, label: kit().t(`res.rail.${found.kind}`) } : null;
    },
    remove: (items) => removeRailings(items.map(({ guid }) => guid)),
    down(p) {
      const railing = picked();
      // Where a closed line begins and ends in one place, the first of the two points is found,
      // and moved takes the other along. No corner in reach gives -1, and the press isn't taken.
      const corner = railing?.points.findIndex((each) => distance(each, p) <= kit().pv.pxToMm(REACH)) ?? -1;
      drag = railing && corner >= 0 ? { railing, corner, to: p } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved: way, cancel }) {
      // Relies on up being called only after down has taken the press.
      const done = drag!;
      // Cleared before the commit, so that a redraw it causes shows the stored railing and not the
      // preview.
      drag = null;
      const { commit, t, kb } = kit();
      // A way of 4 or less counts as a click and changes nothing. The railing is selected again
      // afterwards, so its grips stay at hand.
      if (!cancel && way > 4) commit(changeRailing(done.railing.guid, { points: moved(done) }), { label: t(`res.rail.${done.railing.kind}`), verb: t('model.verb.moved'), select: [kb + done.railing.id] });
    },
    overlay(overlay) {
      const railing = drag?.railing ?? picked();
      if (!railing) return;
      // During a drag the grips sit on the previewed corners, not on the stored ones.
      const points = drag ? moved(drag) : railing.points;
      if (drag) overlay.lines.push(...segments(points));
      for (const p of points) overlay.grips.push({ p, kind: 'end' });
    },
  };
}

export function railingSection(kit: DrawKit, railings: readonly Railing[], ids: ReadonlySet<number>): SectionContent[] | null {
  const found = railings.filter(({ id }) => ids.has(id));
  // Two railings and a wall give 2 found for 3 ids, hence null: these rows are only for a
  // selection made up of railings.
  if (!found.length || found.length !== ids.size) return null;
  const { t } = kit;
  // Each row hands over just the field it edits; changeRailing fills in the rest from the stored
  // railing.
  const rows = rowsOf<Railing, Partial<RailingSpec>>(kit, found, t('res.rail'), ({ guid }, changes) => changeRailing(guid, changes));
  return [{
    id: RAILING_PSET,
    title: t('plan.size'),
    rows: [
      rows.choice('res.rail.kind', ({ kind }) => kind, KINDS.map((each) => [each, t(`res.rail.${each}`)]), (kind) => ({ kind: kind as RailingSpec['kind'] })),
      rows.length('struct.height', ({ height }) => height, (height) => ({ height }), LEAST_HEIGHT),
      rows.length('res.rail.base', ({ base }) => base, (base) => ({ base }), -Infinity),
      rows.choice('res.rail.section', ({ profileId }) => profileId, sections(kit), (profileId) => ({ profileId })),
      rows.length('struct.length', ({ points }) => lengthOf(points)),
    ],
  }];
}
