/// Templates and models that a team shares through the suite's service. In a choice list such a template is a text
/// that names its owner, the team and itself.

import { t } from '../../../shell/texts/i18n';

export interface TeamTemplate {
  owner: number;
  team: string;
  id: string;
}

export interface ListedTemplate {
  owner_user_id: number;
  team: string;
  id: string;
  name?: string;
}

const SERVICE = '/api/v1/team/shared';
const PATIENCE = 6000; // ms

export const teamValue = ({ owner_user_id, team, id }: ListedTemplate): string => `@team:${owner_user_id}:${team}:${id}`;

export function parseTeamValue(text: string): TeamTemplate | null {
  const parts = /^@team:(\d+):([\da-f-]{36}):([\w-]{6,40})$/i.exec(text);
  return parts && { owner: Number(parts[1]), team: parts[2], id: parts[3] };
}

export interface TeamClient {
  list(): Promise<ListedTemplate[]>;
  bytes(template: TeamTemplate): Promise<Uint8Array>;
}

/// The templates behind the texts of a choice list; nothing for any other text.
export const teamTemplates = (client: Pick<TeamClient, 'bytes'> = teamClient()) => ({
  async bytes(value: string): Promise<Uint8Array | null> {
    const template = parseTeamValue(value);
    return template && client.bytes(template);
  },
});

/// A request that isn't answered in time fails like one that is refused.
export function teamClient(ask: typeof fetch = fetch, kind: 'template' | 'model' = 'template'): TeamClient {
  const get = async (query: string) => {
    const answer = await ask(`${SERVICE}${query}`, { signal: AbortSignal.timeout(PATIENCE) }).catch((error: unknown) => {
      throw new Error(t(error instanceof DOMException && error.name === 'TimeoutError' ? 'new.team.late' : 'new.team.away'), { cause: error });
    });
    if (!answer.ok) throw new Error(t('new.team.refused', { status: answer.status }));
    return answer;
  };
  return {
    async list() {
      const answer: unknown = await (await get(`?kind=${kind}`)).json();
      const rows = Array.isArray(answer) ? answer : [];
      return rows.filter((row: Partial<ListedTemplate> | null): row is ListedTemplate => !!row && parseTeamValue(teamValue(row as ListedTemplate)) !== null);
    },
    async bytes({ owner, team, id }) {
      return new Uint8Array(await (await get(`?${new URLSearchParams({ kind, owner: String(owner), team, id })}`)).arrayBuffer());
    },
  };
}
