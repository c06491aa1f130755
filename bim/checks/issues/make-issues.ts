/// The issue list in the central state, and the one road by which checks put issues into it.

import { newGuid } from '../../../formats/bcf/bcf';
import type { HalvynContext } from '../../core/state';
import type { XrIssue } from '../../view3d/xr/xr-session';
import { framedView, viewNow, whileFraming } from './issue-view';
import { type Issue, type IssueItem, mergeMade, type Merged } from './issues';

declare module '../../core/state' {
  interface State {
    issues?: Issue[]; // in the order they were made or read
    issueDraft?: Issue | null; // being written
    /// What can be taken back: the list as it was, and what was said then.
    madeUndo?: { list: Issue[]; said: string } | null;
    issuesChanged?: () => void; // draws the panel anew
  }
}

const NAME = 'halvyn.issues.name';

export const person = {
  get name(): string {
    return localStorage.getItem(NAME) ?? '';
  },
  set name(text: string) {
    localStorage.setItem(NAME, text.trim().slice(0, 120));
  },
  facts: () => ({ author: person.name || 'Halvyn', at: new Date().toISOString() }),
};

/// Puts an issue into the list that somebody raised while they stood in the model.
export function addRaised(app: HalvynContext, { title, description, camera, snapshot }: XrIssue): void {
  const { ST } = app;
  const entry = app.cur();
  if (!entry) return;
  const { author, at } = person.facts();
  const view = viewNow(app, entry, { camera, picture: snapshot });
  ST.issues = [...(ST.issues ?? []), { guid: newGuid(), title, description, type: 'Issue', status: 'Open', labels: [], author, created: at, comments: [], viewpoints: [view] }];
  ST.madeUndo = null;
  ST.issuesChanged?.();
}

/// Makes an issue of each item, or brings those made before up to date. With `whole`, issues of keys that begin so and
/// that no item names any more go.
export function makeIssues(app: HalvynContext, items: readonly IssueItem[], { whole }: { whole?: string } = {}): Omit<Merged, 'topics'> | null {
  const { ST, t } = app;
  const entry = app.cur();
  if (!entry || ST.mode !== 'ifc') return null;
  if (!items.length) {
    app.status(t('bcf.made.nothing'), true);
    return null;
  }
  const list = ST.issues ?? [];
  const { topics, ...counts } = whileFraming(app, () => mergeMade(list, items, { ...person.facts(), guid: newGuid, whole, view: ({ components }) => framedView(app, entry, components) }));
  ST.issues = topics;
  ST.issueDraft = null;
  const { added, updated, same, removed } = counts;
  const said = [t('bcf.made', { added, updated, same }), removed ? t('bcf.made.removed', { n: removed }) : ''].filter(Boolean).join(' ');
  ST.madeUndo = added || updated || removed ? { list, said } : null;
  ST.issuesChanged?.();
  app.status(`${said} ${t('bcf.made.keep')}`, false, true);
  return counts;
}
