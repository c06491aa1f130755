/// What the project keeps for its life-cycle study, and what its elements state for it themselves.

import { refuse } from '../../../base/refusal';
import { elementTable } from '../../model/index/element-table';
import { unitsOfModel } from '../../model/length-unit';
import type { Row } from '../../write/line-writer';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { cleanRow, type FactorRow, TABLE_FORMAT } from './factors';
import { LIMIT } from './study';

/**
 * Reads and writes the life-cycle settings that sit in one property set on the project, and
 * gathers what the model's elements say themselves. Reading is lenient: a missing or unusable
 * entry becomes a default or is dropped. Writing goes through an operation that refuses rather
 * than replace stored JSON it cannot parse. Apart from both, one pass over the element table
 * collects stated service lives in years and sums the floor area of rooms.
 */
export const LIFE_PSET = 'Orvane_LifeCycle';

export interface LifeSettings {
  rows: FactorRow[]; // the project's own, over those that come with the application
  years: number;
  interest: number; // per cent a year
  lives: Record<string, number>; // by part, where people typed them
}

/**
 * Undefined marks text that is not JSON. JSON itself cannot yield undefined, so a stored null
 * stays distinguishable from damage.
 */
const parse = (text: unknown): unknown => {
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
};
/**
 * Both ends count as inside. Text that is no number compares false and ends at the fallback, so an
 * interest of 45 with a limit of 30 reads as 3, not as 30.
 */
const within = (value: unknown, least: number, most: number, otherwise: number) => (value !== undefined && Number(value) >= least && Number(value) <= most ? Number(value) : otherwise);

function stored(w: ModelWriter): { project: number | undefined; set: Record<string, unknown> } {
  const [project] = w.index.ofType('IFCPROJECT');
  return { project, set: (project === undefined ? null : w.readPset(project, LIFE_PSET)) ?? {} };
}

/**
 * Rows that cleanRow gives nothing for vanish from the list, and lives survive as numbers from 0
 * up. Zero is kept on purpose: the study takes it as lasting as long as the building.
 */
export function readLifeSettings(w: ModelWriter): LifeSettings {
  const { set } = stored(w);
  const table = parse(set.Table ?? 'null') as { rows?: unknown } | null | undefined;
  const lives = parse(set.Lives ?? '{}');
  return {
    rows: Array.isArray(table?.rows) ? table.rows.flatMap((raw: unknown) => cleanRow(raw).row ?? []) : [],
    years: Math.round(within(set.Years, 1, LIMIT.years, 60)),
    interest: within(set.Interest, 0, LIMIT.interest, 3),
    lives: Object.fromEntries(Object.entries(typeof lives === 'object' && lives !== null ? lives : {}).filter((each): each is [string, number] => typeof each[1] === 'number' && each[1] >= 0)),
  };
}

export const setLifeSettings = (changes: Partial<LifeSettings>) => {
  // Copied when the operation is made, so that later edits to the caller's object cannot change
  // what it writes.
  const given = structuredClone(changes);
  return op((w) => {
    const { project, set } = stored(w);
    if (project === undefined) refuse('cost5d.err.noproject');
    const own: Row[] = [];
    const put = (name: string, value: unknown) => {
      // what can't be read must not be written over
      if (set[name] && parse(set[name]) === undefined) refuse('cost5d.err.damaged');
      own.push([name, 'IFCTEXT', JSON.stringify(value)]);
    };
    if (given.rows) put('Table', { format: TABLE_FORMAT, version: 1, rows: given.rows });
    if (given.lives) put('Lives', given.lives);
    if (given.years !== undefined) own.push(['Years', 'IFCINTEGER', Math.round(within(given.years, 1, LIMIT.years, 60))]);
    if (given.interest !== undefined) own.push(['Interest', 'IFCREAL', within(given.interest, 0, LIMIT.interest, 3)]);
    // Reached after the refusals above, so damaged text stops the change before this write.
    w.upsertPset(project, LIFE_PSET, own);
    return { id: project, ids: [project] };
  });
};

const YEAR = 31_557_600; // seconds

/// "P30Y" is 30 years; older files give seconds, or years where somebody meant them.
export function yearsIn(value: unknown): number | undefined {
  const [, years = 0, months = 0] = /^P(?:(\d+(?:\.\d+)?)Y)?(?:(\d+(?:\.\d+)?)M)?/.exec(String(value)) ?? [];
  // A number over 1000 counts as seconds: 946728000 gives 30 and a plain 30 stays 30. Text goes by
  // its years and months, "P1Y6M" giving 1.5.
  const number = typeof value === 'number' ? (value > 1000 ? value / YEAR : value) : Number(years) + Number(months) / 12;
  return number > 0 ? number : undefined;
}

/// The service lives that elements state, and the floor area of the rooms in m².
export function lifeFacts({ api, mid }: Pick<ModelWriter, 'api' | 'mid'>): { lives: Map<number, number>; floor: number } {
  const lives = new Map<number, number>();
  const { area } = unitsOfModel(api, mid);
  let floor = 0;
  for (const [id, row] of elementTable(api.file(mid)).current()) {
    // The first set holding a filled value of that name wins; empty ones are passed over.
    const said = (name: string): unknown => {
      for (const { layout, values } of row.sets) {
        const at = layout.fields.findIndex(({ label }) => label === name);
        if (at >= 0 && values[at] !== null && values[at] !== undefined) return values[at];
      }
      return undefined;
    };
    // Gross area steps in where net is absent, not where net is 0.
    if (row.space) floor += (Number(said('NetFloorArea') ?? said('GrossFloorArea')) || 0) * area;
    else {
      const years = yearsIn(said('ServiceLifeDuration'));
      if (years) lives.set(id, years);
    }
  }
  return { lives, floor };
}
