/// The models that the person's team shares through the suite's service, beside those that are open. The button
/// exists only while there is a connection.

import type { Dispose } from '../../base/dispose';
import { dispose } from '../../base/dispose';
import { parseTeamValue, type TeamClient, teamClient, teamValue } from './templates/team';
import type { HalvynContext, ModelEntry } from '../core/state';
import { wordsOf } from '../core/words-of';

declare module '../core/state' {
  interface ModelEntry {
    teamDrawing?: string; // id of the shared drawing that it came from
  }
}

export interface TeamModels {
  ok: boolean;
  message: string; // when not ok
  added: ModelEntry[];
  hidden: number;
  turned: number; // whose coordinates were turned into place
  skipped: string[]; // names of those that did not open
}

/// Adds what isn't open yet. One that can't be read is skipped, and the others still come.
export async function loadTeamModels(
  { tw, addModel, have }: { tw: TeamClient; addModel(bytes: Uint8Array, name: string): Promise<ModelEntry | null>; have: ReadonlySet<string> },
): Promise<TeamModels> {
  const result: TeamModels = { ok: true, message: '', added: [], hidden: 0, turned: 0, skipped: [] };
  try {
    for (const shared of await tw.list()) {
      if (have.has(shared.id)) continue;
      const name = shared.name ?? shared.id;
      try {
        const entry = await addModel(await tw.bytes(parseTeamValue(teamValue(shared))!), /\.ifc$/i.test(name) ? name : `${name}.ifc`);
        if (!entry) result.skipped.push(name);
        else result.added.push(Object.assign(entry, { teamDrawing: shared.id }));
      } catch {
        result.skipped.push(name);
      }
    }
    return result;
  } catch (error) {
    return { ...result, ok: false, message: wordsOf(error) };
  }
}

/// Brings the button that adds the team's models, while there is a connection.
export function mountFederationWire(app: HalvynContext): Dispose {
  const { t } = app;
  const teamTw = () => (globalThis.wjSambly ? teamClient(fetch, 'model') : null);
  const run = () =>
    app.guard(async () => {
      const tw = teamTw();
      if (!tw) return;
      app.status(t('fed.team.reading'));
      const have = new Set(app.models.flatMap(({ teamDrawing }) => teamDrawing ?? []));
      const { ok, message, added, hidden, turned, skipped } = await loadTeamModels({ tw, addModel: (bytes, name) => app.openIfc(bytes, { name }), have });
      if (!ok) return app.status(t('fed.team.failed', { why: message }), true);
      app.status(t(added.length ? 'fed.team.done' : 'fed.team.none', { n: added.length, hidden, turned, skipped: skipped.length }), false, true);
    });
  let teamBtn: Dispose | null = null;
  const showTeamBtn = () => {
    if (!!teamTw() === !!teamBtn) return;
    teamBtn?.();
    teamBtn = teamTw() && dispose(app.commands.add({ id: 'models.team', label: 'fed.team', icon: 'users-group', run }), app.ribbon.add({ id: 'models.team', group: 'models' }));
  };
  showTeamBtn();
  addEventListener('wj-sambly-ready', showTeamBtn);
  return dispose(() => removeEventListener('wj-sambly-ready', showTeamBtn), () => teamBtn?.());
}
