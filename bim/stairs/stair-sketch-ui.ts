/// Sketching a stair: its walking line is clicked from corner to corner, or drawn in one stroke.

import { distance, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { createPen, lineKeys } from '../plan/tools/pen-ui';
import { stairLayout } from './stair-layout';
import { asFamily, stairAlong, strokeCorners } from './stair-sketch';
import { BUILT, RAILINGS, showStair } from './stair-tool-ui';
import { placeStair, STAIR_DEFAULTS, stairHeight, type StairSpec } from './stairs';

const [sketchIcon] = iconNames('scribble');
const TOOL = 'stairsketch';
/**
 * Compared with the distance moved between press and release, so a slightly unsteady click still
 * sets a corner and doesn't become a tiny stroke.
 */
const CLICK = 6; // px that a click may move
const STEADY = 5; // degrees to which a stroke by hand is brought

/**
 * Takes two kinds of input that end in the same place(). Clicks gather corners in S.chain, while a
 * drag gathers raw points in stroke, which is null whenever no drag is under way.
 */
export function stairSketchTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // The extra field says whether a stair or a family is to be placed. It is no part of a stair's
  // spec, and specOf takes it out again.
  const settings = { ...STAIR_DEFAULTS, as: 'stair' };
  let stroke: Point[] | null = null;
  const mine = () => kit().S.tool === TOOL;
  const options = createOptions(kit, () => {
    const { choice, length } = fieldsOf(settings);
    return [
      ...(asFamily.place ? [choice('as', t('stair.sketch.as'), ['stair', 'family'].map((each) => [each, t(`stair.sketch.as.${each}`)]))] : []),
      length('width', t('struct.width'), 500), length('riserMax', t('stair.riser'), 50), length('tread', t('stair.tread'), 100),
      choice('built', t('stair.built'), BUILT.filter((each) => each !== 'steel').map((each) => [each, t(`stair.built.${each}`)])),
      choice('railings', t('stair.railings'), RAILINGS.map((each) => [each, t(`stair.railings.${each}`)])),
    ];
  });
  const specOf = (line: readonly Point[], byHand: boolean): StairSpec | { error: string } => {
    const along = stairAlong(line, settings);
    if ('error' in along) return along;
    const { as: _, ...own } = settings;
    // What the line tells overrides the settings, so kind, turn, start and split come from the
    // sketch. A hand-drawn stair also has its angle rounded: 87.6 / 5 is 17.52, which rounds to 18
    // and gives 90 degrees. Clicked corners keep their exact angle.
    return { ...own, ...along, ...(byHand && { angle: Math.round(along.angle / STEADY) * STEADY }) };
  };
  // Hands an error from the line straight through, so callers test one result for both a bad line
  // and a stair that can't be laid out.
  const layoutOf = (spec: StairSpec | { error: string }) => ('error' in spec ? spec : stairLayout(spec, stairHeight(spec, kit().S.level, kit().S.data?.levels ?? []).height));
  const clear = () => {
    const { S, tracker, faceChanged } = kit();
    S.chain = [];
    stroke = null;
    pen.rest();
    tracker.clear();
    faceChanged();
  };
  // The spec may be cast below the first branch because a layout without an error implies a spec
  // without one. Corners are cleared only after the stair or family was really placed, so a
  // refused one can still be corrected. Placing a family is asynchronous and clears when it
  // reports success.
  const place = (line: readonly Point[], byHand = false) => {
    const { level, commit, status } = kit();
    const spec = specOf(line, byHand);
    const layout = layoutOf(spec);
    if ('error' in layout) status(t(layout.error), true);
    else if (level && settings.as === 'family' && asFamily.place) void asFamily.place({ ...(spec as StairSpec), height: layout.height }).then((done) => done && clear());
    else if (level && commit(placeStair({ storey: level.guid, ...(spec as StairSpec) }), { label: t('res.stair'), verb: t('model.verb.drew') })) clear();
  };
  const pen = createPen(kit, (p) => {
    const { S, faceChanged } = kit();
    const last = S.chain.at(-1);
    if (last && distance(last, p) < 1) return; // the second click of a double one
    S.chain = [...S.chain, p];
    // Four corners make three legs, the most that a stair can have, so it is placed without
    // waiting for a key.
    if (S.chain.length > 3) place(S.chain);
    faceChanged();
  });
  return {
    tools: [TOOL],
    face: () => ({ label: t('stair.sketch'), icon: sketchIcon, hint: t(kit().S.chain.length ? 'stair.sketch.hint2' : 'stair.sketch.hint1'), options: options.element }),
    refresh: () => mine() && options.refresh(),
    toolChanged(name) {
      if (name === TOOL) options.refresh();
      else pen.rest();
    },
    down(p) {
      // A stroke can begin only while no corner is set. After the first click, pressing belongs to
      // the pen and goes on with the chain.
      if (!mine() || kit().S.chain.length) return false;
      stroke = [p];
      return true;
    },
    move(p, event) {
      if (stroke) stroke.push(p);
      else pen.move(p, event);
      if (stroke) kit().redrawOverlay();
    },
    up(p, event, { moved, cancel }) {
      const drawn = stroke;
      // Emptied before anything else is decided, so a cancelled, refused or finished drag leaves
      // nothing behind for the next one.
      stroke = null;
      if (cancel || !drawn) return kit().redrawOverlay();
      if (moved <= CLICK) return pen.click(p, event);
      // The release point is added by hand, since it need not have come through move. The stroke
      // is then cut down to at most four corners.
      place(strokeCorners([...drawn, p]), true);
      return kit().redrawOverlay();
    },
    click: pen.click,
    typed: pen.typed,
    ...lineKeys(kit, pen, () => place(kit().S.chain), clear),
    overlay(overlay) {
      if (!mine()) return;
      if (!stroke) pen.overlay(overlay);
      // The preview runs through the corners of the stroke so far, or through the clicked corners
      // plus the point aimed at.
      const line = stroke ? strokeCorners(stroke) : pen.aim ? [...kit().S.chain, pen.aim] : kit().S.chain;
      // A first leg this short gives no direction for the stair.
      if (line.length < 2 || distance(line[0], line[1]) < 1) return;
      // Draws the raw stroke, not its corners, as one flat list of segment ends. Since slice(1)
      // shifts the index, i is the point before p: (0,0), (10,0), (10,5) gives 0,0,10,0 and
      // 10,0,10,5.
      overlay.lines.push((stroke ?? line).slice(1).flatMap((p, i) => [...(stroke ?? line)[i], ...p]));
      showStair(overlay, layoutOf(specOf(line, !!stroke)), line[line.length - 1], kit());
    },
  };
}
