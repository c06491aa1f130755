/// Tools for schedules: what the open model lists, in which columns, and the arrangements that the project keeps.

import type { JsonSchema } from '../../../base/json-schema';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { snapshotModel } from '../../building/plan/snapshot';
import type { HalvynContext } from '../../core/state';
import { readFinishes, roomInputs } from '../../finishes/room-finish-model';
import type { Draft } from '../../quantities/layout/arrange-ui';
import { formulaId } from '../../quantities/layout/formulas';
import { CASES, type Layout, TOTALS } from '../../quantities/layout/layout';
import { MAX_PROPS, MAX_SETUPS, readSetups, saveSetupsOp, type Setup, setupId } from '../../quantities/layout/setups';
import { slug, type Column } from '../../quantities/layout/table';
import { loopReader } from '../../walls/loops/storey-loops';
import type { Doer } from './steps';
import { input, round, toolHands } from './tool-parts';

const OWN = 'setup-'; // before the id of a kept arrangement, among the keys of all schedules
const MOST_ROWS = 500;
/**
 * Words for grouping that mean the role of a column instead of its heading. Several words share
 * one role: floor, storey and story all mean level.
 */
const ROLES: Record<string, string> = { level: 'level', floor: 'level', storey: 'level', story: 'level', type: 'type', room: 'room' };
const LIST = 'Call schedule_list for the schedules this model can fill.';

const text = (maxLength: number, description: string): JsonSchema => ({ type: 'string', minLength: 1, maxLength, description });
const layoutFields: Record<string, JsonSchema> = {
  columns: { type: 'array', minItems: 1, maxItems: 60, items: text(200, 'A heading or id of schedule_list, or the name of any property, such as FireRating'), description: 'What to show, in this order; all of its own columns without it' },
  group_by: { type: 'string', maxLength: 60, description: 'level, type, room, another of its columns, or none' },
  totals: { type: 'string', enum: [...TOTALS], description: 'groups = for each group and for all' },
  title: text(200, 'Its title, in which {project} stands for the file’s name'),
  headings: { type: 'object', description: 'Other headings, by the ids of their columns' },
  heading_case: { type: 'string', enum: [...CASES] },
};
/**
 * Drops case, spaces and punctuation but keeps letters and digits of any script: 'Fire Rating',
 * 'fire-rating' and 'FireRating' all become firerating.
 */
const loose = (word: string) => word.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');

export function scheduleTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  const schedules = (app: HalvynContext) => {
    const found = app.ST.schedules;
    if (!found) throw new ToolError('unsupported', 'The schedules are not there yet: try again in a moment.');
    return found;
  };
  // Kept arrangements sit among the same keys under OWN and are left out here, so a set-up cannot
  // be taken as the source of another.
  const sources = (app: HalvynContext) => schedules(app).list().filter(({ key }) => !key.startsWith(OWN));
  /// The schedule that a key or title means.
  const sourceOf = (app: HalvynContext, named: unknown): string => {
    const all = sources(app);
    const wanted = loose(String(named));
    // An exact key wins over a loose match, so a title that resembles the key of another schedule
    // cannot take its place. Among loose matches the first in the list counts.
    const found = all.find(({ key }) => key === named) ?? all.find(({ key, name }) => loose(key) === wanted || loose(name) === wanted);
    if (!found) throw new ToolError('not_found', `No schedule "${named}".`, { next: [LIST] });
    return found.key;
  };
  // Finds by exact id first, then loosely by id or name. It must return the very object from
  // `all`, since the tools that change or remove a set-up pick it out of the list by identity.
  const setupOf = (all: readonly Setup[], named: unknown): Setup => {
    const found = all.find(({ id }) => id === named) ?? all.find(({ id, name }) => [id, name].some((each) => loose(each) === loose(String(named))));
    if (!found) throw new ToolError('not_found', `No saved schedule set-up "${named}".`, { next: ['Call schedule_list for the saved set-ups.'] });
    return found;
  };
  // Fills a schedule and gives two things: told for the answer, and cols for arrange to look names
  // up in. A draft is passed on to try an arrangement without saving it.
  const fill = async (app: HalvynContext, key: string, draft?: Draft): Promise<{ told: Fields; cols: readonly Column[] }> => {
    const found = await schedules(app).arranged(key, draft);
    if (!found) throw new ToolError('not_found', `This model does not have the schedule "${key}".`, { next: ['Call schedule_list.'] });
    // Rows and kinds are cut at the same length so that they stay in step, while count tells the
    // full number: 1200 rows give 500 rows, count 1200 and truncated.
    const { title, head, rows, total, note, kinds } = found.shown;
    return {
      cols: found.cols,
      told: {
        title, head, rows: rows.slice(0, MOST_ROWS), count: rows.length, ...(kinds?.some((kind) => kind !== 'row') && { kinds: kinds.slice(0, MOST_ROWS) }), ...(total && { total }), ...(note && { note }),
        ...(rows.length > MOST_ROWS && { truncated: true, hint: 'Group it, or ask elements_query for the rest.' }),
      },
    };
  };
  /// What the call says of the layout, over what there was.
  const arrange = (cols: readonly Column[], { layout, props, formulas }: Draft, given: Fields): Draft => {
    // The layout is copied because the lines below assign to it; the set-up of the caller and the
    // shared blank stay as they were. Props and formulas are replaced whole or passed on, not
    // changed in place.
    const next: Draft = { layout: { ...layout }, props, formulas };
    const { columns, group_by: group, totals, title, headings, heading_case: letters } = given;
    const colOf = (word: string) => cols.find(({ id }) => id === word) ?? cols.find(({ id, title: heading, prop }) => [id, heading, prop ?? ''].some((each) => loose(each) === loose(word)));
    if (columns) {
      const added: string[] = [];
      // A word is resolved in one of three ways: a plain column gives its id, a known property
      // column gives its id and is noted in added, and an unknown word is taken as a property
      // name. So 'FireRating' in a schedule without such a column adds that property under an id
      // that starts with prop-.
      next.layout.columns = (columns as string[]).map((word) => {
        const known = colOf(word);
        if (known && !known.prop) return known.id;
        added.push(known?.prop ?? word);
        return known?.id ?? `prop-${slug(word)}`;
      });
      if (added.length > MAX_PROPS) throw new ToolError('invalid_argument', `At most ${MAX_PROPS} property columns in one schedule.`, { next: ['Leave some property columns out.'] });
      // The property list is made anew from the columns asked for, so property columns that are
      // not named again are dropped. Without columns in the call the old list stays.
      next.props = added.map((name) => ({ name }));
    }
    // Null switches grouping off, whereas a call without group_by leaves the grouping that was
    // there.
    if (group === '' || group === 'none') next.layout.groupBy = null;
    else if (group !== undefined) {
      const role = ROLES[loose(group as string)];
      // A role comes first and a column name second: 'Floor' means the role level, and only if no
      // column has that role is one called Floor sought. The search is in cols, so a property
      // column first added by this call is not found.
      const by = (role && cols.find((column) => column.role === role)) || colOf(group as string);
      if (!by) throw new ToolError('invalid_argument', `This schedule has no column "${group}" to group by.`, { next: [`Group by one of: ${cols.map(({ id }) => id).join(', ')}, or none.`] });
      next.layout.groupBy = by.id;
    }
    if (totals) next.layout.totals = totals as Layout['totals'];
    if (title) next.layout.title = title as string;
    // Heading case and column headings are set apart: giving one keeps the other. The map of
    // headings is replaced whole, so with {a: 'A', b: 'B'} kept, giving {a: 'X'} leaves only a.
    if (headings || letters) next.layout.headings = { ...next.layout.headings, ...(letters ? { case: letters as (typeof CASES)[number] } : {}), ...(headings ? { columns: headings as Record<string, string> } : {}) };
    return next;
  };
  const told = ({ id, name, source, layout, props, formulas }: Setup): Fields => ({
    id, name, source, group_by: layout.groupBy ?? null, totals: layout.totals ?? null, columns: layout.columns ?? null, properties: props.map((prop) => prop.name),
    ...(formulas.length && { formula_columns: formulas.map(({ id: own, label, expr }) => ({ id: `fx-${own}`, heading: label, formula: expr })) }),
  });
  const blank: Draft = { layout: {}, props: [], formulas: [] };

  return [
    {
      name: 'schedule_list',
      title: 'List schedules',
      description: 'The schedules that this model can fill, such as doors, rooms or walls, with their columns, and the arrangements that the project keeps.',
      group: 'read',
      untrusted: true,
      inputSchema: input({}),
      async run() {
        const { app, w } = open();
        const found: Fields[] = [];
        await schedules(app).arranged(''); // tools of the plan bring theirs when schedules are first asked for
        for (const { key, name } of sources(app)) {
          const schedule = await schedules(app).arranged(key);
          // A listed schedule that arranged cannot give is left out instead of failing the whole
          // answer.
          if (schedule) found.push({ key, title: name, rows: schedule.shown.rows.length, columns: schedule.cols.map(({ id, title, kind, role }) => ({ id, heading: title, kind, ...(role && { group_as: role }) })) });
        }
        return { untrusted: true, schedules: found, setups: readSetups(w).map(told) };
      },
    },
    {
      name: 'schedule_read',
      title: 'Read a schedule',
      description: `A schedule with its rows, as the project keeps it or in columns and groups of your own. Nothing is kept. Up to ${MOST_ROWS} rows.`,
      group: 'read',
      untrusted: true,
      after: ['schedule_list'],
      inputSchema: input({ id: text(200, 'Id or name of a saved set-up'), source: text(200, 'Or key or title of a schedule'), ...layoutFields }),
      async run({ id, source, ...given }) {
        const { app, w } = open();
        if (id === undefined && source === undefined) throw new ToolError('invalid_argument', 'Give id (a saved set-up) or source (a schedule key).', { next: ['Call schedule_list.'] });
        const setup = id === undefined ? null : setupOf(readSetups(w), id);
        // With both id and source given, the id wins and source is ignored. The prefix turns the
        // id of a set-up into its key among all schedules.
        const key = setup ? OWN + setup.id : sourceOf(app, source);
        // This first fill supplies the columns that arrange needs to resolve names. A second
        // follows only when layout fields were given; otherwise this answer is used as it is.
        const { cols, told: plain } = await fill(app, key);
        const asked = Object.keys(given).length > 0;
        const { told: filled } = asked ? await fill(app, key, arrange(cols, setup ?? blank, given)) : { told: plain };
        return { untrusted: true, ...(setup && { id: setup.id, name: setup.name }), source: setup?.source ?? key, ...filled };
      },
    },
    edits({
      name: 'schedule_setup_save',
      title: 'Save a schedule',
      description: 'Keeps an arrangement of a schedule in the project, where people find it under its name.',
      after: ['schedule_list'],
      inputSchema: input({ source: text(200, 'Key or title of the schedule that it arranges'), name: text(200, 'Its name'), replace: text(60, 'Id of a saved set-up that it replaces'), ...layoutFields }, ['source', 'name']),
      async run({ source, name, replace, preview: _, ...given }) {
        const { app, w } = open();
        const all = readSetups(w);
        // Here only the exact id counts; names and loose spellings are not accepted.
        const old = all.find(({ id }) => id === replace);
        if (replace !== undefined && !old) throw new ToolError('not_found', `No saved set-up with the id ${replace} to replace.`, { next: ['Call schedule_list for the ids.'] });
        // The limit holds only for a new set-up, since a replacement leaves the number as it was.
        if (!old && all.length >= MAX_SETUPS) throw new ToolError('failed', `The project keeps ${MAX_SETUPS} schedules at most.`, { next: ['Remove one with schedule_setup_remove, or replace one.'] });
        const key = sourceOf(app, source);
        const { cols } = await fill(app, key);
        // A replaced set-up keeps its id and formula columns, but its layout and property columns
        // start from blank, so what the call does not give is gone. A new one gets an id made from
        // its name and the ids already taken.
        const made: Setup = { ...arrange(cols, { ...blank, formulas: old?.formulas ?? [] }, given), id: old?.id ?? setupId(name as string, new Set(all.map(({ id }) => id))), name: name as string, source: key };
        // The operation takes the whole list, so the other set-ups are passed along. A replacement
        // stays in its place, and a new one goes to the end.
        const { undo } = await step(app, `${old ? 'change' : 'set up'} the schedule ${name}`, saveSetupsOp(old ? all.map((each) => (each === old ? made : each)) : [...all, made]));
        return { id: made.id, name: made.name, source: key, saved: true, ...(await fill(app, OWN + made.id)).told, undo };
      },
    }),
    edits({
      name: 'schedule_arrange',
      title: 'Arrange a saved schedule',
      description: 'Changes the columns, groups or totals of a schedule that the project keeps. What is left out stays.',
      after: ['schedule_list'],
      inputSchema: input({ id: text(200, 'Id or name of a saved set-up'), office_standard: { type: 'boolean', description: 'true = groups, totals and title as the office has them' }, formulas: { type: 'array', maxItems: 20, items: input({ heading: text(80, 'Heading'), formula: text(500, 'Such as [Width] * [Height]') }, ['heading', 'formula']), description: 'Columns that are worked out from others; they replace those there were' }, ...layoutFields }, ['id']),
      async run({ id, office_standard: office, formulas, preview: _, ...given }) {
        const { app, w } = open();
        const all = readSetups(w);
        const old = setupOf(all, id);
        const before: Draft = { layout: { ...old.layout }, props: old.props, formulas: old.formulas };
        if (office) {
          // Takes out grouping, totals, title and heading case, while columns and their headings
          // stay. It happens before arrange, so a group_by in the same call still counts.
          const { groupBy: _group, totals: _totals, title: _title, headings, ...rest } = before.layout;
          before.layout = { ...rest, ...(headings?.columns && { headings: { columns: headings.columns } }) };
        }
        if (formulas) {
          // A new list, so that the formulas of the kept set-up are not changed. Each id is made
          // with the formulas already in the list at hand.
          before.formulas = [];
          for (const { heading, formula } of formulas as { heading: string; formula: string }[]) before.formulas.push({ id: formulaId(heading, before.formulas), label: heading, expr: formula, unit: 'm' });
        }
        // Filled with the new formulas already in the draft, so that the same call can use them as
        // columns: a formula headed Area can be named in columns as 'Area'.
        const { cols } = await fill(app, OWN + old.id, before);
        // The result of arrange holds only layout, props and formulas, so id, name and source come
        // from old.
        const made: Setup = { ...old, ...arrange(cols, before, given) };
        const { undo } = await step(app, `arrange the schedule ${old.name}`, saveSetupsOp(all.map((each) => (each === old ? made : each))));
        return { id: made.id, name: made.name, source: made.source, saved: true, ...(await fill(app, OWN + made.id)).told, undo };
      },
    }),
    edits({
      name: 'schedule_setup_remove',
      title: 'Remove a saved schedule',
      description: 'Removes an arrangement that the project keeps. What it listed stays.',
      after: ['schedule_list'],
      inputSchema: input({ id: text(200, 'Id or name of a saved set-up') }, ['id']),
      async run({ id }) {
        const { app, w } = open();
        const all = readSetups(w);
        const gone = setupOf(all, id);
        const { undo } = await step(app, `remove the schedule ${gone.name}`, saveSetupsOp(all.filter((each) => each !== gone)));
        return { removed: gone.id, name: gone.name, left: all.length - 1, undo };
      },
    }),
    {
      name: 'finishes_get',
      title: 'Read room finishes',
      description: 'The finishes of the project, what rooms have on floors, walls and ceilings, and the stretches of wall round each room.',
      group: 'read',
      untrusted: true,
      inputSchema: input({}),
      run() {
        const { entry, w } = open();
        const { finishes, rooms, casings } = readFinishes(w);
        const data = snapshotModel(entry.editor);
        // Joined to the rooms by GlobalId; a room that is not in this map is told without number
        // and name.
        const numbers = new Map(data.derived.spaces.map(({ guid, number, name }) => [guid, { number, name }]));
        // Sides without a wall give no stretch. The length is the straight distance between the
        // two ends: from [0, 0] to [3000, 4000] it is 5000. A room without finishes gets an empty
        // object.
        return {
          untrusted: true, finishes, casings,
          rooms: roomInputs(data, loopReader(w, data.levels)).map(({ guid, height, sides }) => ({
            guid, ...numbers.get(guid), height: Math.round(height), finishes: rooms[guid] ?? {},
            stretches: sides.flatMap(({ a, b, wall, openings }) => (wall ? [{ wall, length: round(Math.hypot(b[0] - a[0], b[1] - a[1])), height: Math.round(height), openings: openings.length }] : [])),
          })),
        };
      },
    },
  ];
}
