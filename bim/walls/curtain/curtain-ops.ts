/// What a person does with curtain systems, each as one undo step.

import { anticlockwise, boxOf, type Point } from '../../../base/plane';
import { makeFrame, type Frame } from '../../../base/plane-frame';
import { refuse } from '../../../base/refusal';
import { storeyId } from '../../write/elements';
import { pinGuard } from '../../model/pins';
import { op, type OpResult, type Operation } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { roofUnderOf, type SurfaceCache } from '../shapes/surfaces';
import { addCurtain, readCurtains, writeCurtain, type Curtain } from './curtain-model';
import { cleanLines, CURTAIN_DEFAULTS, linesAtSpacing, type CurtainSpec, type GridLine } from './layout';

/**
 * The y axis is left out because makeFrame is given just these three.
 */
type Plane = Pick<Frame, 'o' | 'n' | 'x'>;
type Sizes = { mullion?: Partial<CurtainSpec['mullion']>; panel?: Partial<CurtainSpec['panel']> };

export interface NewCurtain extends Partial<Omit<CurtainSpec, 'frame' | 'outline' | 'mullion' | 'panel'>>, Sizes {
  storey: string; // GlobalId
  frame: Plane;
  outline: readonly Point[];
  guid?: string;
}

/**
 * Every direction but "v" counts as u. An outline of 6000 by 3000 from the origin gives [0, 3000]
 * for "v".
 */
const extentOf = (outline: readonly Point[], dir: string): [lo: number, hi: number] => {
  const { x0, y0, x1, y1 } = boxOf(outline);
  return dir === 'v' ? [y0, y1] : [x0, x1];
};

/// A spec with all that it left out.
export function whole({ frame, outline: given, linesU, linesV, mullion, panel, ...spec }: Omit<NewCurtain, 'storey'>): CurtainSpec {
  const outline = anticlockwise(given.map(([u, v]): Point => [Number(u), Number(v)]));
  // Mullions are on unless switched off outright, and the border follows them unless the spec sets
  // it.
  const mullions = spec.mullions !== false;
  const { spacingU = CURTAIN_DEFAULTS.spacingU, spacingV = CURTAIN_DEFAULTS.spacingV } = spec;
  const lines = (dir: string, own: readonly GridLine[] | undefined, spacing: number) => {
    const extent = extentOf(outline, dir);
    // Lines that are given win over the spacing. An empty list counts as given too, so it leaves
    // the grid without lines instead of laying them out.
    return own ? cleanLines(own, ...extent) : linesAtSpacing(...extent, spacing, mullions);
  };
  // Order matters: the defaults come first, then the spec, then what was worked out here. The
  // sizes are merged on their own, so a mullion given with only a width keeps the default depth.
  return {
    ...CURTAIN_DEFAULTS,
    ...spec,
    frame: makeFrame(frame.o, frame.n, frame.x),
    outline,
    mullions,
    border: spec.border ?? mullions,
    spacingU,
    spacingV,
    mullion: { ...CURTAIN_DEFAULTS.mullion, ...mullion },
    panel: { ...CURTAIN_DEFAULTS.panel, ...panel },
    linesU: lines('u', linesU, spacingU),
    linesV: lines('v', linesV, spacingV),
  };
}

export function placeCurtain(given: NewCurtain): Operation<OpResult & { guid: string }> {
  // The copy is taken when the operation is made, so what the caller changes in its object
  // afterwards doesn't reach the model.
  const { storey, guid: wanted, ...spec } = structuredClone(given);
  return op((w) => {
    const level = storeyId(w, storey);
    if (!spec.frame || !(spec.outline?.length >= 3)) refuse('model.err.cw.outline');
    const guid = wanted || String(w.guid().value);
    const id = addCurtain(w, whole(spec), level, guid);
    return { id, ids: [id], guid };
  });
}

/**
 * Every change to a single system goes through here, so none is written before its GlobalId is
 * found and pinGuard has run.
 */
function found(w: ModelWriter, guid: string): Curtain {
  const curtain = readCurtains(w).find((each) => each.guid === guid) ?? refuse('model.err.cw.gone');
  pinGuard(w, curtain.id);
  return curtain;
}

/**
 * The change returns only the fields that differ; the rest, with id, GlobalId and storey, carries
 * over from the stored system. Frames are in the model's axes here, as readCurtains gives them,
 * and writeCurtain turns them into those of the storey. It also makes the body anew and cuts it to
 * an attached roof.
 */
const rewrite = (guid: string, change: (curtain: Curtain) => Partial<CurtainSpec>): Operation =>
  op((w) => {
    const curtain = found(w, guid);
    writeCurtain(w, { ...curtain, ...change(curtain) });
    return { id: curtain.id, ids: [curtain.id] };
  });

/**
 * Mullion and panel sizes are merged with the old ones, while a list such as linesU replaces the
 * old one whole.
 */
export function changeCurtain(guid: string, given: Partial<Omit<CurtainSpec, 'frame' | 'mullion' | 'panel'>> & Sizes & { frame?: Plane }): Operation {
  const { frame, mullion, panel, ...changes } = structuredClone(given);
  return rewrite(guid, (old) => ({
    ...changes,
    ...(frame && { frame: makeFrame(frame.o, frame.n, frame.x) }),
    mullion: { ...old.mullion, ...mullion },
    panel: { ...old.panel, ...panel },
  }));
}

export interface GridChange {
  dir: string; // "v" for the lines at positions along v
  spacing?: number;
  lines?: readonly GridLine[];
  add?: number;
  move?: readonly [index: number, position: number];
  remove?: number;
  m?: boolean;
}

/**
 * Only one change is carried out, the first that is given in the order spacing, lines, add, move,
 * remove. A spacing is stored with the lines that it lays, but a change to single lines stores 0.
 * So "v" at 1000 keeps spacingV 1000, and adding a line at 1500 afterwards sets it to 0.
 */
export function gridChange(guid: string, given: GridChange): Operation {
  const { dir, spacing, lines, add, move, remove, m = true } = structuredClone(given);
  return rewrite(guid, (curtain) => {
    const extent = extentOf(curtain.outline, dir);
    const store = (next: readonly GridLine[], laid: number) => (dir === 'v' ? { linesV: cleanLines(next, ...extent), spacingV: laid } : { linesU: cleanLines(next, ...extent), spacingU: laid });
    if (spacing !== undefined) return store(linesAtSpacing(...extent, spacing, m), Math.max(0, spacing));
    const old = dir === 'v' ? curtain.linesV : curtain.linesU;
    // Indexes count in the stored list, before cleanLines runs on the changed one.
    const named = (index: number) => (old[index] ? index : refuse('model.err.cw.line'));
    if (lines) return store(lines, 0);
    if (add !== undefined) return store([...old, { at: add, m }], 0);
    if (move) return store(old.with(named(move[0]), { ...old[move[0]], at: move[1] }), 0);
    // Without any change given, the index becomes -1, which names no line and is refused.
    return store(old.toSpliced(named(remove ?? -1), 1), 0);
  });
}

export interface MullionChange {
  width?: number;
  depth?: number;
  on?: boolean;
  dir?: 'u' | 'v' | 'border' | 'all';
  line?: number; // index; all lines of the direction without one
}

/**
 * A width or depth of 0 or less keeps the old size. Without a switch, only the sizes change.
 */
export function mullionChange(guid: string, { width = 0, depth = 0, on, dir, line }: MullionChange): Operation {
  return rewrite(guid, ({ mullion, linesU, linesV, border }) => {
    const size = { width: width > 0 ? width : mullion.width, depth: depth > 0 ? depth : mullion.depth };
    if (on === undefined) return { mullion: size };
    const set = (lines: readonly GridLine[], own: 'u' | 'v') => {
      if (dir !== own && dir !== 'all') return lines;
      // A line index counts only together with its own direction. With "u" and 2 just the third
      // line along u is switched; with "all" the index is ignored and every line is.
      const one = dir === own && Number.isInteger(line);
      if (one && !lines[line!]) refuse('model.err.cw.line');
      return lines.map((each, i) => (one && i !== line ? each : { ...each, m: on }));
    };
    return { mullion: size, linesU: set(linesU, 'u'), linesV: set(linesV, 'v'), border: dir === 'border' || dir === 'all' ? on : border };
  });
}

/// Attaches the tops of systems to a roof, or detaches them with an empty one.
export const attachCurtainTop = (guids: readonly string[], roof: string): Operation =>
  op((w) => {
    // GlobalIds that match no system are passed over; it is refused only when none matches.
    const curtains = readCurtains(w).filter(({ guid }) => guids.includes(guid));
    if (!curtains.length) refuse('model.err.cw.gone');
    // One cache serves the check and the writing of all the systems, as they share the roof.
    const cache: SurfaceCache = {};
    for (const curtain of curtains) {
      pinGuard(w, curtain.id);
      // An empty roof skips both checks, so a system from any source can be detached.
      if (roof && curtain.source !== 'line') refuse('model.err.cw.attachface');
      if (roof && roofUnderOf(w, roof, curtain.storey, cache).kind !== 'roof') refuse('model.err.cw.attachroof');
      // Once true, hadAttach stays true, also after detaching.
      writeCurtain(w, { ...curtain, attachTop: roof, hadAttach: curtain.hadAttach || !!roof }, cache);
    }
    return { id: curtains[0].id, ids: curtains.map(({ id }) => id) };
  });

export const removeCurtains = (guids: readonly string[]): Operation =>
  op((w) => {
    const ids = readCurtains(w).filter(({ guid }) => guids.includes(guid)).map(({ id }) => id);
    // The guard runs for all the systems before the first is dropped. When none matches, nothing
    // happens and nothing is refused, unlike when attaching.
    for (const id of ids) pinGuard(w, id);
    if (ids.length) w.dropProduct(ids);
    return { id: null, ids: [] };
  });
