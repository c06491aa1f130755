/// A board shared by its electrical and its mechanical side: the board as agreed, what either side proposes, and what
/// the other one decided.

import { areaOf, type Point } from '../geometry/plane';
import { type Board, KEEPOUT_KINDS, KEEPOUT_SIDES, type Keepout, type Side } from '../board/board';
import { isRecord, parsed, readBoard, readCutouts } from '../board/read';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export const SESSION_FORMAT = 'wj-board-session';
export const SESSION_VERSION = 1;
export const PARTNERS = ['electrical', 'mechanical'] as const;
export type Partner = (typeof PARTNERS)[number];

/**
 * A field that is left out keeps its present value. An outline or a list of cutouts replaces the
 * old one as a whole.
 */
export type BoardChange =
  | { kind: 'part'; ref: string; x?: number; y?: number; rot?: number; side?: Side }
  | { kind: 'outline'; outline: Point[] }
  | { kind: 'cutouts'; cutouts: Point[][] }
  | { kind: 'hole'; id: string; x?: number; y?: number; drill?: number; remove?: true } // a new id makes a new hole
  | { kind: 'keepout'; id: string; keeps?: Keepout['kind']; side?: Keepout['side']; height?: number; poly?: Point[]; remove?: true }; // likewise

/**
 * The decision fields are empty strings while the status is open, and decide fills them once.
 */
export interface Proposal {
  id: string;
  by: Partner;
  at: string;
  note: string;
  changes: BoardChange[];
  status: 'open' | 'accepted' | 'rejected';
  comment: string;
  decidedBy: string;
  decidedAt: string;
  revision: number; // that it was made against
}

/**
 * The revision is the one in force after the action, so an accepted entry already carries the
 * raised number. The baseline has no proposal and holds null.
 */
export interface HistoryEntry {
  at: string;
  by: Partner;
  action: 'baseline' | 'proposed' | 'accepted' | 'rejected';
  proposal: string | null;
  revision: number;
  text: string;
}

/**
 * Plain data without a live Board in it, so a session can be written as JSON. The revision starts
 * at 0 and goes up by one with each accepted proposal.
 */
export interface Session {
  format: typeof SESSION_FORMAT;
  version: number;
  board: Record<string, unknown>; // the board file
  revision: number;
  proposals: Proposal[];
  history: HistoryEntry[];
}

const NOTE = 500;
const isPartner = (by: unknown): by is Partner => PARTNERS.includes(by as Partner);
/**
 * The round trip through JSON cuts every link to the live board, so later edits to that board do
 * not reach the session.
 */
const fileOf = (board: Board): Record<string, unknown> => JSON.parse(JSON.stringify(board));

/// Gives holes without a name the next free one.
export function ensureHoleIds(board: Board): void {
  // Existing names are gathered before any is given out, so an unnamed hole cannot take one that a
  // later hole already has: with an unnamed hole followed by "M1", the first becomes M2.
  const taken = new Set(board.holes.map(({ id }) => id));
  let n = 1;
  for (const hole of board.holes) {
    if (hole.id) continue;
    while (taken.has(`M${n}`)) n++;
    hole.id = `M${n}`;
    taken.add(hole.id);
  }
}

/// A board file with its holes named.
export function boardFromJson(input: unknown): { board: Board | null; problems: Problem[] } {
  const result = readBoard(input);
  if (!result.board) return result;
  const raw = parsed(input);
  result.board.cutouts = readCutouts(isRecord(raw) ? raw.cutouts : null);
  // Changes find holes by their id, so a hole without one could not be named in a proposal.
  ensureHoleIds(result.board);
  return result;
}

/**
 * Names the holes on the caller's own board, not on a copy, so the caller sees the same ids as the
 * session. An unknown side is entered as electrical, and an empty time becomes the present one.
 */
export function newSession(board: Board, { by = 'electrical', at = '', text = '' }: { by?: string; at?: string; text?: string } = {}): Session {
  ensureHoleIds(board);
  const first: HistoryEntry = { at: at || new Date().toISOString(), by: isPartner(by) ? by : 'electrical', action: 'baseline', proposal: null, revision: 0, text: text.slice(0, NOTE) };
  return { format: SESSION_FORMAT, version: SESSION_VERSION, board: fileOf(board), revision: 0, proposals: [], history: [first] };
}

export type Proposed = { ok: true; proposal: Proposal; problems: [] } | { ok: false; proposal: null; problems: Problem[] };

/**
 * A refusal comes back as a result rather than an exception, and leaves the session as it was:
 * both pushes come after the last check.
 */
export function propose(session: Session, by: string, changes: unknown, { note = '', at = '' }: { note?: string; at?: string } = {}): Proposed {
  const refuse = (...problems: Problem[]): Proposed => ({ ok: false, proposal: null, problems });
  if (!isPartner(by)) return refuse(problem('collab.side', msg('vadizavir.m.collab.a_proposal_comes_from_the')));
  if (!Array.isArray(changes) || !changes.length) return refuse(problem('collab.empty', msg('vadizavir.m.collab.a_proposal_needs_at_least')));
  // A trial run. The changed board is dropped here, and just the problems count; the agreed board
  // stays the same until the other side accepts.
  const tried = changed(session, changes);
  if (tried.problems.length) return refuse(...tried.problems);
  // Ids count up from the length of the list, P1 then P2, which stays unique as long as proposals
  // are not removed from it. The changes are cloned so that the caller cannot alter a proposal
  // after it was checked.
  const proposal: Proposal = {
    id: `P${session.proposals.length + 1}`, by, at: at || new Date().toISOString(), note: note.slice(0, NOTE), changes: structuredClone(changes) as BoardChange[],
    status: 'open', comment: '', decidedBy: '', decidedAt: '', revision: session.revision,
  };
  session.proposals.push(proposal);
  session.history.push({ at: proposal.at, by, action: 'proposed', proposal: proposal.id, revision: session.revision, text: proposal.note });
  return { ok: true, proposal, problems: [] };
}

/// The other side's answer. An accepted proposal becomes the agreed board, if it still fits it.
export function decide(session: Session, id: string, by: string, accept: boolean, { comment = '', at = '' }: { comment?: string; at?: string } = {}): Proposed {
  const refuse = (...problems: Problem[]): Proposed => ({ ok: false, proposal: null, problems });
  const proposal = session.proposals.find((each) => each.id === id);
  // A proposal is decided once; a second answer to the same id is refused.
  if (!proposal || proposal.status !== 'open') return refuse(problem('collab.closed', msg('vadizavir.m.collab.no_open_proposal', { id })));
  if (!isPartner(by) || by === proposal.by) return refuse(problem('collab.own', msg('vadizavir.m.collab.the_other_side_decides')));
  if (accept) {
    // The changes are tried again, because the agreed board may have moved on since the proposal
    // was made. If another accepted proposal removed a hole that this one moves, it no longer
    // fits, and it stays open with the session untouched.
    const { board, problems } = changed(session, proposal.changes);
    if (!board) return refuse(...problems);
    session.board = fileOf(board);
    // Raised before the history entry is written, so that the entry shows the new revision. A
    // rejection leaves it alone.
    session.revision++;
  }
  Object.assign(proposal, { status: accept ? 'accepted' : 'rejected', comment: comment.slice(0, NOTE), decidedBy: by, decidedAt: at || new Date().toISOString() });
  session.history.push({ at: proposal.decidedAt, by, action: accept ? 'accepted' : 'rejected', proposal: id, revision: session.revision, text: proposal.comment });
  return { ok: true, proposal, problems: [] };
}

/// The agreed board with changes made; null when one does not fit.
function changed(session: Session, changes: readonly unknown[]): { board: Board | null; problems: Problem[] } {
  // Reads a fresh board from the stored file, so the edits below do not touch the session.
  const { board } = readBoard(session.board);
  if (!board) return { board: null, problems: [problem('board.format', msg('vadizavir.m.board.no_board_file'))] };
  // The search does the work: apply edits the board in turn and the first failure stops it. Later
  // changes see earlier ones, so one can add a hole and the next can move it.
  const failed = changes.findIndex((change) => !isRecord(change) || !apply(board, change as unknown as BoardChange));
  if (failed < 0) return { board, problems: [] };
  // The half-changed board is withheld, which makes a proposal all or nothing. The row counts from
  // 1: a failure at index 0 is reported as change 1.
  return { board: null, problems: [problem('collab.change', msg('vadizavir.m.collab.a_change_does_not_fit', { n: failed + 1 }), { row: failed + 1 })] };
}

/**
 * Needs three points or more and an area other than zero, so points on one line such as (0, 0),
 * (1, 0), (2, 0) are refused.
 */
const isLoop = (loop: unknown): loop is Point[] =>
  Array.isArray(loop) && loop.length > 2 && loop.every((p) => Array.isArray(p) && Number.isFinite(p[0]) && Number.isFinite(p[1])) && areaOf(loop as Point[]) !== 0;

/// Makes one change; false when it names nothing on the board or holds no sound values.
function apply(board: Board, change: BoardChange): boolean {
  // Undefined passes, as it means "leave as it is". Null and numeric strings fail, because
  // Number.isFinite does not convert.
  const numbers = (...values: unknown[]) => values.every((value) => value === undefined || Number.isFinite(value));
  if (change.kind === 'outline') {
    if (!isLoop(change.outline)) return false;
    // Copies the points, so the board does not share arrays with the stored proposal.
    board.outline = change.outline.map(([x, y]) => [x, y]);
    return true;
  }
  if (change.kind === 'cutouts') {
    // An empty list passes, since every holds for no items.
    if (!Array.isArray(change.cutouts) || !change.cutouts.every(isLoop)) return false;
    board.cutouts = readCutouts(change.cutouts);
    return true;
  }
  if (change.kind === 'part') {
    const { ref, x, y, rot, side } = change;
    const part = board.part(ref);
    if (!part || !numbers(x, y, rot) || (side !== undefined && side !== 'top' && side !== 'bottom')) return false;
    // Uses ?? rather than ||, so that 0 is taken as a real position or rotation.
    Object.assign(part, { x: x ?? part.x, y: y ?? part.y, rot: rot ?? part.rot, side: side ?? part.side });
    return true;
  }
  if (change.kind === 'hole') {
    const { id, x, y, drill, remove } = change;
    const hole = board.holes.find((each) => each.id === id);
    if (typeof id !== 'string' || !id || !numbers(x, y, drill) || (drill !== undefined && drill <= 0)) return false;
    // Without a match, hole is undefined and the filter keeps all holes; the return below then
    // reports the failure.
    if (remove) board.holes = board.holes.filter((each) => each !== hole);
    else if (hole) Object.assign(hole, { x: x ?? hole.x, y: y ?? hole.y, drill: drill ?? hole.drill });
    else if (x !== undefined && y !== undefined && drill !== undefined) board.addHole(x, y, drill, false, id);
    // A new hole needs x, y and drill. If one is missing, nothing was added, the id is not found,
    // and the change fails.
    return remove ? hole !== undefined : board.holes.some((each) => each.id === id);
  }
  if (change.kind !== 'keepout') return false;
  const { id, keeps, side, height, poly, remove } = change;
  const known = board.keepouts.find((each) => each.id === id);
  // Removal comes before the checks on values, so it needs no more than an id that is known.
  if (remove) {
    board.keepouts = board.keepouts.filter((each) => each !== known);
    return known !== undefined;
  }
  const sound = (keeps === undefined || KEEPOUT_KINDS.includes(keeps)) && (side === undefined || KEEPOUT_SIDES.includes(side)) && (poly === undefined || isLoop(poly));
  // A height of 0 is allowed, a negative one is not.
  if (typeof id !== 'string' || !id || !sound || !numbers(height) || (height ?? 0) < 0) return false;
  if (known) Object.assign(known, { kind: keeps ?? known.kind, side: side ?? known.side, height: height ?? known.height, poly: poly?.map(([x, y]) => [x, y]) ?? known.poly });
  else if (poly) board.addKeepout(keeps ?? 'place', poly, { side, height, id });
  // A new keep-out needs its shape, while a known one can change without it.
  return known !== undefined || poly !== undefined;
}
