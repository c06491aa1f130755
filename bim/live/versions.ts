/// Who changed what last, so that two edits of one thing can be told from two that go together. An edit says up to
/// which commit its author had seen the others' work; what others did to the same lines since then it would undo.

import type { TouchedItem } from './operations';

interface Change {
  q: number; // of the commit
  c: number; // its author
  f: string; // "line", "members", or "gone"
}

export interface Clash {
  reason: 'changed' | 'deleted';
  by: number;
}

export class Versions {
  private readonly changes = new Map<string, Change[]>(); // by key, the newest of each author and kind

  record(touched: readonly TouchedItem[], c: number, q: number): void {
    for (const { k, m, f = 'line' } of touched) {
      if (m === 'r') continue;
      const kind = m === 'd' ? 'gone' : f;
      const known = this.changes.get(k)?.filter((each) => each.c !== c || each.f !== kind) ?? [];
      this.changes.set(k, [...known, { q, c, f: kind }]);
    }
  }

  /// What others did after `seen` that an edit of `author` would undo.
  clash(touched: readonly TouchedItem[], author: number, seen: number): Clash | null {
    for (const { k, m, f } of touched) {
      if (m === 'r') continue;
      for (const change of this.changes.get(k) ?? []) {
        if (change.c === author || change.q <= seen) continue;
        if (change.f === 'gone') return { reason: 'deleted', by: change.c };
        if (f !== 'members') return { reason: 'changed', by: change.c };
      }
    }
    return null;
  }

  /// For another host of the session.
  toRecord(): Record<string, Change[]> {
    return Object.fromEntries(this.changes);
  }

  restore(record: Readonly<Record<string, unknown>>): void {
    for (const [k, changes] of Object.entries(record)) if (Array.isArray(changes)) this.changes.set(k, changes as Change[]);
  }

  has(k: string): boolean {
    return this.changes.has(k);
  }
}
