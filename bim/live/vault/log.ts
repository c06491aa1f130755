/// The vault's truth is a log of events, one line each, which is only ever added to. What documents there are, and in
/// what state, is worked out from it; a snapshot keeps that for as long as the log has the same length.

import { cleanRel, resolveRef } from './folder';
import { isRevision, letterOf } from './revisions';

export const VAULT_DIR = '.orvane-vault';
const FORMAT = 'orvane-vault';

export type DocState = 'wip' | 'review' | 'released' | 'obsolete';

export interface Lock {
  user: string;
  machine: string;
  at: string; // ISO
  note: string;
}

export interface Revision {
  rev: string;
  sha: string;
  size: number;
  by: string;
  at: string;
  approver?: string; // of a released one
}

/// Another document that one refers to: a drawing that it shows, or a part that it is made of.
export interface Reference {
  kind: 'part' | 'file';
  ref: string; // as the document has it
  path: string | null; // in the vault
  name?: string;
  number?: string; // of a part
  qty?: number;
}

export interface Doc {
  id: string;
  path: string;
  kind: string;
  state: DocState;
  rev: string;
  sha: string;
  size: number;
  uses: Reference[];
  number?: string; // as a part
  revs: Revision[];
  lock: Lock | null;
  next?: string; // letter that a check-out of a released document has opened
}

export interface Settings {
  revSkip: string;
  approvers: string[]; // nobody named: everybody
  admins: string[];
  approverNotAuthor: boolean;
  staleLockDays: number;
}

export interface VaultState {
  seq: number;
  name: string;
  files: Record<string, Doc>;
  settings: Settings;
}

export type VaultEvent = { v: 1; seq: number; type: string; at: string; user: string; machine: string; id?: string } & Record<string, unknown>;

export interface Problem {
  code: 'torn_tail' | 'bad_line' | 'bad_event' | 'seq_gap';
  line: number;
}

// ---- settings

const STALE_DAYS = 14;
/// Letters that no revision of a drawing has by ASME Y14.35, since on paper they look like numbers.
export const ASME_SKIP = 'IOQSXZ';

export function cleanSettings(raw: unknown): Settings {
  const { revSkip, approvers, admins, approverNotAuthor, staleLockDays } = (raw ?? {}) as Record<string, unknown>;
  const names = (list: unknown) => (Array.isArray(list) ? list : []).map((name) => String(name).trim().slice(0, 80)).filter(Boolean).slice(0, 200);
  const letters = typeof revSkip === 'string' ? [...new Set(revSkip.toUpperCase().replace(/[^A-Z]/g, ''))].sort().join('') : ASME_SKIP;
  return {
    revSkip: letters.length >= 26 ? '' : letters.slice(0, 20),
    approvers: names(approvers),
    admins: names(admins),
    approverNotAuthor: approverNotAuthor === true,
    staleLockDays: typeof staleLockDays === 'number' && staleLockDays > 0 && staleLockDays <= 3650 ? staleLockDays : STALE_DAYS,
  };
}

export const emptyState = (): VaultState => ({ seq: 0, name: '', files: {}, settings: cleanSettings(null) });

// ---- documents

const KINDS: [RegExp, string][] = [
  [/\.yosquin-asm\.json$/, 'assembly'],
  [/\.yosquin\.json$/, 'part'],
  [/\.dwg$/, 'dwg'],
  [/\.dxf$/, 'dxf'],
  [/\.pdf$/, 'pdf'],
  [/\.ifc(zip)?$/, 'ifc'],
  [/\.(step|stp)$/, 'step'],
  [/\.(stl|obj|3mf)$/, 'mesh'],
  [/\.(png|jpe?g)$/, 'image'],
  [/\.(csv|xlsx)$/, 'table'],
  [/\.(txt|md)$/, 'text'],
  [/\.docx$/, 'document'],
];
export const kindOf = (path: string): string => KINDS.find(([ending]) => ending.test(path.toLowerCase()))?.[1] ?? 'other';

/// As the systems compare them that people share folders between.
export const folded = (text: string): string => text.toLowerCase();
export const samePath = (a: string, b: string): boolean => folded(a) === folded(b);

const ID = /^[0-9a-f]{16}$/;
const SHA = /^[0-9a-f]{64}$/;
const STATES = ['wip', 'review', 'released', 'obsolete'];

/// A path that a document may have: inside the folder, and not among the vault's own files.
export function docPath(path: unknown): string {
  const clean = cleanRel(String(path));
  if (clean.split('/')[0].toLowerCase() === VAULT_DIR) throw Object.assign(new Error('vault: its own folder holds no documents'), { code: 'outside' });
  return clean;
}

const MOST_USES = 2000;
const NUMBER = 60; // characters

export function cleanUses(raw: unknown): Reference[] {
  const text = (value: unknown, most = 500) => (typeof value === 'string' ? value.slice(0, most) : '');
  return (Array.isArray(raw) ? raw : []).slice(0, MOST_USES).flatMap((each): Reference[] => {
    const { kind, ref, path, name, number, qty } = (each ?? {}) as Record<string, unknown>;
    if (!text(ref) && !text(number)) return [];
    return [{
      kind: kind === 'part' ? 'part' : 'file',
      ref: text(ref),
      path: text(path) || null,
      ...(text(name) && { name: text(name, 200) }),
      ...(text(number) && { number: text(number, NUMBER) }),
      ...(typeof qty === 'number' && Number.isFinite(qty) && { qty }),
    }];
  });
}

export const cleanNumber = (value: unknown): string => (typeof value === 'string' ? value.trim().slice(0, NUMBER) : '');

// ---- events

/// Changes the state as an event says. Whoever can write the folder can write the log, so nothing in it is taken on
/// trust: an event that names another place or file than a document's throws.
export function applyEvent(state: VaultState, event: VaultEvent): void {
  const { type, at, user } = event;
  const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 500) : '');
  const revision = (): Revision => {
    const { rev, sha, size } = event;
    if (!isRevision(rev) || !SHA.test(String(sha)) || !Number.isInteger(size) || (size as number) < 0) throw new Error('a revision is damaged');
    return { rev, sha: String(sha), size: size as number, by: text(user), at: text(at) };
  };
  if (type === 'init') {
    state.name = text(event.name);
    state.settings = cleanSettings(event.settings);
    return;
  }
  if (type === 'settings') {
    state.settings = cleanSettings(event.settings);
    return;
  }
  const id = String(event.id);
  if (!ID.test(id)) throw new Error('no id of a document');
  if (type === 'add') {
    const first = revision();
    const number = cleanNumber(event.number);
    state.files[id] = { id, path: docPath(event.path), kind: text(event.kind) || 'other', state: 'wip', rev: first.rev, sha: first.sha, size: first.size, uses: cleanUses(event.uses), ...(number && { number }), revs: [first], lock: null };
    return;
  }
  const doc = Object.hasOwn(state.files, id) ? state.files[id] : undefined;
  if (!doc) throw new Error('no such document');
  switch (type) {
    case 'checkout':
      doc.lock = { user: text(user), machine: text(event.machine), at: text(at), note: text(event.note) };
      if (isRevision(event.next)) doc.next = event.next;
      return;
    case 'checkin':
      if (event.same !== true) {
        const made = revision();
        doc.revs.push(made);
        Object.assign(doc, { rev: made.rev, sha: made.sha, size: made.size, state: 'wip' });
        delete doc.next;
      }
      if (event.uses !== undefined) doc.uses = cleanUses(event.uses);
      if (cleanNumber(event.number)) doc.number = cleanNumber(event.number);
      if (event.keep !== true) doc.lock = null;
      return;
    case 'undo-checkout':
    case 'lock-broken':
      doc.lock = null;
      delete doc.next;
      return;
    case 'submit':
      doc.state = 'review';
      return;
    case 'reject':
      doc.state = 'wip';
      return;
    case 'approve': {
      const { sha, size } = doc;
      doc.rev = letterOf(doc.rev);
      doc.state = 'released';
      doc.revs.push({ rev: doc.rev, sha, size, by: doc.revs.at(-1)?.by ?? '', at: text(at), approver: text(event.approver) });
      return;
    }
    case 'obsolete':
      doc.state = 'obsolete';
      return;
    case 'rename':
      doc.path = docPath(event.to);
      doc.uses = doc.uses.map((use) => ({ ...use, path: resolveRef(doc.path, use.ref) }));
      return;
    case 'restore':
      return;
    default:
      throw new Error(`unknown event ${type}`);
  }
}

export function replay(log: string): { state: VaultState; problems: Problem[] } {
  const state = emptyState();
  const problems: Problem[] = [];
  const lines = log.split('\n');
  if (lines.at(-1) === '') lines.pop();
  for (const [at, line] of lines.entries()) {
    const bad = (code: Problem['code']) => problems.push({ code, line: at + 1 });
    let event: VaultEvent;
    try {
      event = JSON.parse(line);
    } catch {
      // an empty line closes one that was torn before it
      if (line) bad(at === lines.length - 1 ? 'torn_tail' : 'bad_line');
      continue;
    }
    if (typeof event !== 'object' || event === null || event.v !== 1 || !Number.isInteger(event.seq)) {
      bad('bad_event');
      continue;
    }
    if (event.seq !== state.seq + 1) bad('seq_gap');
    try {
      applyEvent(state, event);
    } catch {
      bad('bad_event');
    }
    state.seq = event.seq;
  }
  return { state, problems };
}

// ---- the snapshot

export const snapshotText = (state: VaultState, logSize: number): string => JSON.stringify({ format: FORMAT, ...state, logSize });

export function readSnapshot(bytes: Uint8Array | null): (VaultState & { logSize: number }) | null {
  try {
    const raw = JSON.parse(new TextDecoder().decode(bytes ?? undefined));
    if (raw?.format !== FORMAT || !Number.isInteger(raw.seq) || !Number.isInteger(raw.logSize) || typeof raw.files !== 'object' || raw.files === null) return null;
    for (const [id, doc] of Object.entries(raw.files as Record<string, Doc>)) {
      const whole = ID.test(id) && doc.id === id && docPath(doc.path) === doc.path && STATES.includes(doc.state) && isRevision(doc.rev) && SHA.test(doc.sha);
      doc.uses = cleanUses(doc.uses);
      if (!whole || !Array.isArray(doc.revs) || !doc.revs.every(({ rev, sha, size }) => isRevision(rev) && SHA.test(sha) && size >= 0)) return null;
    }
    return { seq: raw.seq, name: String(raw.name ?? ''), files: raw.files, settings: cleanSettings(raw.settings), logSize: raw.logSize };
  } catch {
    return null;
  }
}
