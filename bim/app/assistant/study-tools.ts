/// Tools for what a design costs, how much carbon goes into its making, and how far people have to walk out of it.

import type { JsonSchema } from '../../../base/json-schema';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { readDesignInput } from '../../checks/design/design-input';
import { travelDistances } from '../../checks/regs/travel';
import type { HalvynContext } from '../../core/state';
import { billOf, GROUPINGS, type Grouping } from '../../cost/bill';
import { PROFILES, type Profile } from '../../cost/calc';
import { calcCarbon, STAGES } from '../../cost/lifetime/carbon';
import { BASES, cleanRow, mergeTable, tableCsv } from '../../cost/lifetime/factors';
import { lifeFacts, readLifeSettings, setLifeSettings } from '../../cost/lifetime/settings';
import { cleanCurrency, DEFAULT_CURRENCY } from '../../cost/money';
import { cleanPriceRow, priceCsv, UNITS } from '../../cost/prices';
import { costPlan, setCostSettings } from '../../cost/settings';
import { costOf } from '../../cost/total';
import { readyIndex } from '../../inspect/index/entry-index';
import { readLevels } from '../../model/levels';
import { readElements } from '../../quantities/measured/elements';
import type { Doer } from './steps';
import { guid, input, m2, round, toolHands } from './tool-parts';

const LIMIT = 100; // groups and lines at once
const MOST_ROOMS = 500;

/**
 * The description is spread in only when there is one, so a schema without it has no `description`
 * key at all.
 */
const number = (minimum: number, maximum: number, description?: string): JsonSchema => ({ type: 'number', minimum, maximum, ...(description && { description }) });
const text = (maxLength: number, description?: string): JsonSchema => ({ type: 'string', maxLength, ...(description && { description }) });
const words: JsonSchema = { type: 'array', items: text(80), minItems: 1, maxItems: 40, description: 'Words of materials or names that it is for' };
const classes: JsonSchema = { type: 'array', items: text(80), maxItems: 40, description: 'Such as IFCWALL; any without it' };
/**
 * One schema for the ids of prices and of carbon factors; `changed` does the replacing.
 */
const id = text(64, 'Letters, numbers, points and dashes. A row with its id is replaced.');
const remove: JsonSchema = { type: 'array', items: text(64), maxItems: 5000, description: 'Ids of rows that go' };
const format: JsonSchema = { type: 'string', enum: ['rows', 'csv'] };

/// The rows without those that go and with those that come.
function changed<R extends { id: string }>(now: readonly R[], gone: unknown, come: unknown, clean: (raw: unknown) => { row: R | null; errors: readonly string[] }, next: string): R[] {
  // Ids to remove are compared in lower case, so "BRICK" takes out "brick". A missing list counts
  // as empty.
  const drop = new Set(((gone as string[]) ?? []).map((each) => each.toLowerCase()));
  // Removal comes before the new rows, so an id in both lists ends up with its new row. The map
  // keeps its order: a replaced row stays in its place, while a new one goes to the end.
  const rows = new Map(now.filter((row) => !drop.has(row.id.toLowerCase())).map((row) => [row.id, row]));
  for (const raw of (come as { id?: string }[]) ?? []) {
    const { row, errors } = clean(raw);
    // The first bad row stops everything. The callers write only after this function has returned,
    // so no part of the list is kept. The message names the row by the id as it was sent, cut to
    // 40 characters, and gives the first error, as in: Row "!" is not valid (id).
    if (!row) throw new ToolError('invalid_argument', `Row "${String(raw.id ?? '').slice(0, 40)}" is not valid (${errors[0]}).`, { next: [next] });
    rows.set(row.id, row);
  }
  return [...rows.values()];
}

/**
 * Makes the definitions without touching a model: `core` is asked only when a tool runs and calls
 * `open`, so the list can be made before anything is open. `doer` is passed on to the undo steps;
 * without it they carry the assistant's name.
 */
export function studyTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  return [
    {
      name: 'cost_calc',
      title: 'Work out the cost',
      description: 'What the building costs by the project’s price table, and what has no price yet.',
      group: 'read',
      untrusted: true,
      after: ['prices_set'],
      inputSchema: input({ by: { type: 'string', enum: [...GROUPINGS], description: 'How the lines are grouped' } }),
      async run({ by = 'kind' }) {
        const { result, rows, currency } = await costOf(open().entry);
        // Dearest first. A line without a price has `cents` null and sorts as 0; the null itself
        // stays, because the answer splits the lines by it.
        const lines = billOf(result, rows, by as Grouping).sort((a, b) => (b.cents ?? 0) - (a.cents ?? 0));
        // Sums are held in cents and given in whole units of the currency, so 123456 becomes
        // 1234.56. Lines without a price go into `unpriced` instead of showing a cost of 0, and
        // each of the two lists has its own limit of `LIMIT` lines. The totals come from the whole
        // result, not from the lines listed.
        return {
          untrusted: true, currency, total: result.grand / 100, elements: result.total / 100, withTime: result.timeTotal / 100,
          lines: lines.filter(({ cents }) => cents !== null).slice(0, LIMIT).map(({ group, label, qty, unit, cents, ids }) => ({ group, label, quantity: m2(qty), unit, cost: cents! / 100, elements: ids.length })),
          unpriced: lines.filter(({ cents }) => cents === null).slice(0, LIMIT).map(({ label, qty, unit, ids }) => ({ label, quantity: m2(qty), unit, elements: ids.length })),
          ...(rows.length ? {} : { note: 'The project has no prices of its own: give it some with prices_set.' }),
        };
      },
    },
    {
      name: 'prices_get',
      title: 'Read the price table',
      description: 'The prices that the cost is worked out with.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ format }),
      run({ format: as }) {
        const { rows, profile, currency, shownIn } = costPlan(open().w);
        // `currency` tells what the table itself says, null when it says nothing, and the note
        // then names the default. The answer holds either `csv` or `rows`, not both, so that a
        // long table is not sent twice.
        return { untrusted: true, profile, currency: currency || null, shownIn, ...(as === 'csv' ? { csv: priceCsv(rows) } : { rows }), ...(currency ? {} : { note: `The price table has no currency; amounts are shown as ${DEFAULT_CURRENCY} (the shell default).` }) };
      },
    },
    edits({
      name: 'prices_set',
      title: 'Change the price table',
      description: 'Adds prices, replaces them or takes them out.',
      after: ['prices_get', 'cost_calc'],
      inputSchema: input({
        rows: { type: 'array', maxItems: 5000, items: input({ id, match: words, classes, unit: { type: 'string', enum: Object.keys(UNITS) }, mat: number(0, 1e9, 'Material, for each unit'), lab: number(0, 1e9, 'Labour, for each unit'), waste: number(0, 10, 'As a fraction of the material'), density: number(0, 30_000, 'kg/m³, for prices by weight'), name: text(200), chapter: text(200, 'Such as 03.20 Formwork'), source: text(200), note: text(500) }, ['id', 'match', 'unit']) },
        remove, currency: text(10, 'Three letters'), profile: { type: 'string', enum: [...PROFILES], description: 'How costs spread over a task' },
      }),
      async run({ rows, remove: gone, currency, profile }) {
        const { app, w } = open();
        // Checked before the step starts, so a word such as "euros" is refused and leaves nothing
        // on the undo list.
        if (currency && !cleanCurrency(currency)) throw new ToolError('invalid_argument', 'currency must be three letters, for example USD or EUR.', { next: ['Use a three-letter code.'] });
        // Only undefined counts as not given. An empty list of rows therefore passes and makes a
        // step with the table as it was.
        if (![rows, gone, currency, profile].some((each) => each !== undefined)) throw new ToolError('invalid_argument', 'Say what changes: rows, remove, currency or profile.');
        // Builds the whole new table from the present one, even when only the currency or the
        // profile changes, since the operation below is given the full rows and not a difference.
        const next = changed(costPlan(w).rows, gone, rows, cleanPriceRow, 'Fix the row and call again.');
        // A currency or profile that was not given is left out of the settings rather than passed
        // as undefined. `step` refuses while the person is busy, and gives back the label of the
        // undo step.
        const { undo } = await step(app, 'prices', setCostSettings({ rows: next, ...(currency !== undefined && { currency: currency as string }), ...(profile !== undefined && { profile: profile as Profile }) }));
        // Reads the table again after the step, so the count is of what the model now holds and
        // not of what was sent.
        return { rows: costPlan(open().w).rows.length, undo };
      },
    }),
    {
      name: 'carbon_calc',
      title: 'Work out the carbon',
      description: 'How much greenhouse gas goes into making the building: its materials (a1a3), their transport (a4) and the building site (a5).',
      group: 'read',
      untrusted: true,
      inputSchema: input({ floorAreaM2: number(0, 1e8, 'For the figure by area; that of the model without it') }),
      async run({ floorAreaM2 }) {
        const { entry, w } = open();
        await readyIndex(entry);
        const { api, mid } = entry.ifc;
        const items = readElements({ api, mid, model: entry.model });
        // Refused here, because a total of 0 kg would read as a result and not as a model with
        // nothing to count.
        if (!items.length) throw new ToolError('not_found', 'The model has no building elements to count.', { next: ['Draw or open a model with walls, slabs or other elements.'] });
        // The same merged table that carbon_factors_get shows, so the figures can be traced to its
        // rows.
        const found = calcCarbon(items, mergeTable(readLifeSettings(w).rows));
        // An area of 0 counts like none given: both fall back to the floor area found in the
        // model.
        const floor = (floorAreaM2 as number) || lifeFacts(entry.ifc).floor;
        // Each stage becomes a field of its own, under its name in `STAGES`. If the model gives no
        // floor area either, `perM2` is null instead of a division by zero. With 12000 kg on 80 m²
        // it is 150. `m2` only rounds to two decimals here; the values are mostly kilograms.
        return {
          untrusted: true, totalKgCO2e: m2(found.kg), ...Object.fromEntries(STAGES.map((stage) => [stage, m2(found.stages[stage])])), floorAreaM2: floor ? m2(floor) : null, perM2: floor ? m2(found.kg / floor) : null,
          byMaterial: found.byMaterial.slice(0, LIMIT).map(({ key, kg, share }) => ({ material: key, kg: m2(kg), share: m2(share) })), unmatched: found.unmatched.slice(0, LIMIT), missingQuantity: found.missing,
          notes: found.unchecked ? ['Some of the factors are round figures that nobody has checked for these products: carbon_factors_set takes those of their declarations.'] : [],
        };
      },
    },
    {
      name: 'carbon_factors_get',
      title: 'Read the carbon factors',
      description: 'What the making of materials is taken to cause: the project’s own rows over those that come with the application.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ format }),
      run({ format: as }) {
        // Merged for reading only: the list also holds rows that the project never stored, so it
        // can be longer than the count that carbon_factors_set gives.
        const rows = mergeTable(readLifeSettings(open().w).rows);
        return { untrusted: true, ...(as === 'csv' ? { csv: tableCsv(rows) } : { rows }) };
      },
    },
    edits({
      name: 'carbon_factors_set',
      title: 'Change the carbon factors',
      description: 'Adds factors to the project, such as those of a product’s declaration, replaces them or takes them out.',
      after: ['carbon_factors_get', 'carbon_calc'],
      inputSchema: input({
        rows: { type: 'array', maxItems: 5000, items: input({ id, match: words, classes, basis: { type: 'string', enum: [...BASES] }, density: number(0, 30_000, 'kg/m³, for factors by weight'), a1a3: number(-1e6, 1e6, 'kg CO₂e for each unit, of making it'), a4: number(-1e6, 1e6, 'of bringing it'), a5: number(-1e6, 1e6, 'of building it in'), source: text(200), checked: { type: 'boolean' }, note: text(500) }, ['id', 'match', 'basis', 'a1a3']) }, remove,
      }),
      async run({ rows, remove: gone }) {
        const { app, w } = open();
        if (rows === undefined && gone === undefined) throw new ToolError('invalid_argument', 'Say what changes: rows or remove.');
        // Works on the project's own rows, not on the merged table. Otherwise the application's
        // factors would be stored in the project, too. It follows that an id which only the
        // application's table has cannot be removed: nothing matches it.
        const next = changed(readLifeSettings(w).rows, gone, rows, cleanRow, 'Fix the row and call again; see carbon_factors_get for the shape.');
        const { undo } = await step(app, 'carbon factors', setLifeSettings({ rows: next }));
        return { rows: readLifeSettings(open().w).rows.length, undo };
      },
    }),
    {
      name: 'travel_distances',
      title: 'Measure the ways out',
      description: 'How far it is from each room to the outside, by its doors and the stairs.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      inputSchema: input({ shut: { type: 'array', items: guid, maxItems: 1000, description: 'GlobalIds of doors that count as shut' }, travelLimitM: number(0, 10_000, 'The longest way that is allowed') }),
      run({ shut = [], travelLimitM: most }) {
        const { entry, w } = open();
        const read = readDesignInput(entry, { room: 'Room', floor: 'Floor', stair: 'Stair', ramp: 'Ramp' });
        const closed = new Set(shut as string[]);
        // A shut door is taken out of the scene before the ways are measured, so no way can lead
        // through it. The scene is a copy with a new list of openings; what was read stays as it
        // is.
        const scene = { ...read, openings: read.openings.filter((opening) => !closed.has(opening.guid)) };
        if (!scene.rooms.length) throw new ToolError('not_found', 'No rooms found.', { next: ['Draw closed walls and doors first.'] });
        const names = new Map(readLevels(w).map((level) => [level.id, level.name]));
        const ways = travelDistances(scene);
        // `ways` is matched to the rooms by position. Cutting the list from its start keeps the
        // two in step; filtering or sorting the rooms before this point would give them each
        // other's distances.
        const rooms = scene.rooms.slice(0, MOST_ROOMS).map((room, i): Fields & { name: string; farthestM: number | null } => {
          const { route, direct } = ways[i];
          // Lengths come in millimetres and go out in metres with one decimal: 12345 becomes 12.3.
          // A null `route` means that there is no way outside, and it stays null, since a 0 would
          // look like the shortest way of all.
          return { room: room.guid, name: room.name, level: names.get(room.storey) ?? '', farthestM: route === null ? null : round(route / 1000), toDoorM: direct === null ? null : round(direct / 1000), reachable: route !== null };
        });
        // A room without a way out is listed in `noWayOut` and kept out of `over`, as it has no
        // length to compare. Without a limit there is no `over` field, which differs from an empty
        // one: that says every listed room is within the limit.
        return {
          untrusted: true, rooms, ...(most ? { over: rooms.filter(({ farthestM }) => farthestM !== null && farthestM > (most as number)).map(({ name }) => name) } : {}), noWayOut: rooms.filter(({ farthestM }) => farthestM === null).map(({ name }) => name),
          note: 'Straight lines from a room’s farthest corner to its door, and on from door to door. A stair counts its slope length.',
        };
      },
    },
  ];
}
