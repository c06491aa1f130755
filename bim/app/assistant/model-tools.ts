/// The first tools of Halvyn for outside assistants: reading the open model, pointing at elements, changing
/// what they say of themselves, and bringing the result into files.
///
/// Lengths are metres, areas m² and volumes m³ in questions, answers and changes alike, whatever the file's units.

import type { JsonSchema } from '../../../base/json-schema';
import { type CallContext, type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { loopAt } from '../../../base/loops';
import { t } from '../../../shell/texts/i18n';
import { readyIndex } from '../../inspect/index/entry-index';
import { queryContext } from '../../inspect/query/context';
import { type QueryContext, resultCsv, run, type QueryResult } from '../../inspect/query/run';
import { applyChanges, type ChangePlan, type PlannedChange, planChanges } from '../../tables/spreadsheets/changes';
import { lineIndex } from '../../write/line-index';
import { newBuilding } from '../../write/new-building';
import { writerOf } from '../../core/writer-of';
import type { Maker } from '../../model/editor';
import { readGrids } from '../../model/grids';
import { readLevels } from '../../model/levels';
import { levelRooms } from '../../spaces/level-rooms';
import { readRooms } from '../../spaces/spaces';
import type { Core } from '../context';
import type { SuggestionEnd } from '../../core/assistant/control';
import { giveBack, type Person } from '../../core/assistant/personal';
import { bare, type DataRow, type Measure, readElement, words } from '../../core/element-data';
import { unitsOfModel } from '../../model/length-unit';
import { saveEntry, unsaved } from '../saving';
import type { HalvynContext, ModelEntry } from '../../core/state';
import type { AssistantFiles } from '../../core/assistant/files';
import { buildingTools } from './building-tools';
import { bulkTools } from './bulk-tools';
import { editTools } from './edit-tools';
import { electricalTools } from './electrical-tools';
import { findTools } from './find-tools';
import { lineTools } from './line-tools';
import { linkTools } from './link-tools';
import { placingTools } from './placing-tools';
import { problemTools } from './problem-tools';
import { productTools } from './product-tools';
import { scheduleTools } from './schedule-tools';
import { servicesTools } from './services-tools';
import { siteTools } from './site-tools';
import { solarTools } from './solar-tools';
import { studyTools } from './study-tools';
import { apply, assertIdle, type Doer, openEntry, reachesPerson, stepsAhead, walkSteps } from './steps';
import { levelRef } from './tool-parts';

/**
 * Most members are functions, so that a tool reads the present state at each call: the list of
 * tools can be built before a file is open and stays valid when the active model changes.
 */
export interface ToolParts {
  core(): Core | null; // none until the first file is open
  files: AssistantFiles;
  /// What the person wrote for assistants about the open file.
  note(): string;
  /// Whom the model names, as long as that is held back from assistants.
  people(): readonly Person[] | null;
  /// What became of the suggestions.
  suggested(): SuggestionEnd[];
  doer?: Doer; // whose steps they make, when it isn't an assistant
}

/**
 * In lower case, as mustEnd compares them with the lowered path.
 */
const MODELS = ['.ifc', '.ifczip', '.ifcxml', '.ifcx'];
const MOST_READ = 50; // elements at once
const MOST_ROWS = 1000;
const MOST_CHANGED = 2000; // elements at once
const MOST_LISTED = 50; // changes in a preview
const MOST_GUIDS = 20; // behind one row
const MOST_FILES = 500;

/**
 * Fields that a tool doesn't name are refused by the schema, so a new argument must be added here
 * as well as in the tool's run.
 */
const input = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({ type: 'object', properties, required, additionalProperties: false });
const guid: JsonSchema = { type: 'string', minLength: 1, maxLength: 64 };
const guids = (maxItems: number, description: string): JsonSchema => ({ type: 'array', items: guid, maxItems, description });
const path = (ending: string): JsonSchema => ({ type: 'string', minLength: 1, maxLength: 4096, description: `A file that ends in ${ending}, inside the folders that the person gave assistants. A relative path begins in the first of them.` });
const overwrite: JsonSchema = { type: 'boolean', default: false, description: 'true = replace a file that is there already.' };

/// They must work in any model: a test asks them.
export const EXAMPLES = [
  'select name, type, level from doors where width > 0.9 and not has FireRating',
  'select level, count, sum area from walls group by level order by level',
  'select name, wall.name from doors join walls on host',
];
/**
 * Goes into the descriptions of elements_query and table_export, which take the same query
 * language through ask.
 */
const QUERY = `One line, for example: ${EXAMPLES.join(' · ')}. Properties go by their name or as Set.Name. Lengths are metres, areas m², volumes m³.`;
const model: JsonSchema = { type: 'string', minLength: 1, maxLength: 4096, description: 'Name or path of an open model. Without it, the active one.' };

/**
 * Puts the tools of the other modules and those defined here into one list. The helpers idle and
 * opened stand after the return; as function declarations they are hoisted and can be used by the
 * tools above them.
 */
export function modelTools({ core, files, note, people, suggested, doer }: ToolParts): ToolDefinition[] {
  // Looks the model up again for each call, by name or as the active one, so no tool holds on to
  // an entry that has been closed since.
  const open = (named?: unknown) => openEntry(core()?.app ?? null, named);
  return [
    {
      name: 'model_describe',
      title: 'Describe the model',
      description: 'The open model at a glance: its file, levels, how many elements of each class there are, what the person has selected, and which other models are open. Begin here.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ model, level: { type: 'string', minLength: 1, maxLength: 200, description: 'Name or GlobalId of the level whose rooms are listed; all of them without it' } }),
      run: ({ model: named, level }) => describe(open(named), note(), level as string | undefined),
    },
    ...findTools(() => open().entry),
    ...problemTools(core),
    ...buildingTools(core, doer),
    ...placingTools(core, doer),
    ...editTools(core, doer),
    ...electricalTools(core, doer),
    ...scheduleTools(core, doer),
    ...bulkTools(core, doer),
    ...servicesTools(core, doer),
    ...solarTools(core, doer),
    ...studyTools(core, doer),
    ...productTools(core, doer),
    ...linkTools(core),
    ...lineTools(core, doer),
    ...siteTools(core, doer),
    {
      name: 'model_activate',
      title: 'Work on another model',
      description: 'Makes another open model the active one: changes, undo and saving go to the active model.',
      group: 'edit',
      kind: 'show',
      dryRun: true,
      inputSchema: input({ model }, ['model']),
      run({ model: named }, { preview }) {
        const { app, entry } = open(named);
        // Both checks run in a preview too, so a dry run fails for the same reasons as the real
        // call. Only the switch itself is left out.
        if (entry.link) throw new ToolError('unsupported', `${entry.name} is a link: it can be read, not changed.`);
        assertIdle(app);
        if (!preview) core()!.setActive?.(entry);
        return { active: entry.name };
      },
    },
    {
      name: 'model_close',
      title: 'Close a model',
      description: 'Closes one of several open models that has nothing to save.',
      group: 'edit',
      inputSchema: input({ model }, ['model']),
      preview: ({ model: named }) => ({ applied: false, summary: t('assistant.step.close', { file: open(named).entry.name }) }),
      async run({ model: named }) {
        const { app, entry } = open(named);
        assertIdle(app);
        // Refusals come before the close, since a closed model can't be brought back by undo:
        // first a busy application, then the only open model, then one with unsaved changes. The
        // names in the answer are read after the close has finished.
        if (app.models.length < 2) throw new ToolError('unsupported', 'It is the only open model: the person closes it.');
        if (unsaved(entry)) throw new ToolError('failed', `${entry.name} has changes that are not saved.`, { retry: 'after_change', next: ['Save it with model_activate and model_save, or ask the person.'] });
        await app.closeModel?.(entry);
        return { closed: entry.name, open: app.models.map(({ name }) => name) };
      },
    },
    {
      name: 'files_list',
      title: 'List files',
      description: 'What lies in the folders that the person gave assistants, or in one folder inside them.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ path: { ...path('a folder’s name'), description: 'A folder inside those that the person gave assistants. Without it, each of them.' } }),
      async run({ path: from }) {
        // Folders are told from files by a slash at the end of their name and carry no size. Times
        // are in UTC, cut to the minute. Of 620 entries 500 are listed and notListed says 120,
        // counted for each folder by itself.
        const found = await files.list(from as string | undefined);
        return {
          untrusted: true,
          folders: found.map(({ folder, entries }) => ({
            folder,
            files: entries.slice(0, MOST_FILES).map(({ name, dir, size, modified }) => (dir ? { name: `${name}/` } : { name, bytes: size, ...(modified && { modified: new Date(modified).toISOString().slice(0, 16) }) })),
            ...(entries.length > MOST_FILES && { notListed: entries.length - MOST_FILES }),
          })),
        };
      },
    },
    {
      name: 'suggestions_read',
      title: 'See what became of suggestions',
      description: 'Whether the person accepted or refused what assistants suggested, newest first.',
      group: 'read',
      run: () => ({ suggestions: suggested() }),
    },
    {
      name: 'elements_query',
      title: 'Ask about elements',
      description: `Lists or adds up elements by a query. Each row comes with the GlobalIds behind it, of which the first ${MOST_GUIDS} are listed. ${QUERY}`,
      group: 'read',
      untrusted: true,
      inputSchema: input({ query: { type: 'string', minLength: 1, maxLength: 2000 }, limit: { type: 'integer', minimum: 1, maximum: MOST_ROWS, default: 100 }, offset: { type: 'integer', minimum: 0, default: 0, description: 'Rows to pass over, to go on where an answer ended.' }, model }, ['query']),
      async run({ query, limit = 100, offset = 0, model: named }) {
        const { entry } = open(named);
        const from = offset as number;
        // A query can be limited but not started later, so the rows before the offset are fetched
        // as well and cut off below. Offset 200 with limit 100 asks for 300 rows; with a total of
        // 450, rowsNotListed is 450 - 200 - 100 = 150 and next is offset: 300.
        const { columns, rows, ids, total } = await ask(entry, query as string, from + (limit as number));
        const guidOf = guidReader(entry);
        const [shown, behind] = [rows.slice(from), ids.slice(from)];
        // One number for each row shown, 0 where all GlobalIds are listed, so that it lines up
        // with rows and guids. A row for 35 walls lists 20 and has 15 here.
        const more = behind.map((each) => Math.max(0, each.length - MOST_GUIDS));
        const left = total - from - shown.length;
        return {
          untrusted: true,
          columns: columns.map(({ label, unit }) => (unit ? `${label} (${unit})` : label)),
          rows: shown,
          guids: behind.map((each) => each.slice(0, MOST_GUIDS).map(guidOf)),
          ...(more.some(Boolean) && { guidsNotListed: more, hint: 'Some rows stand for more elements than are listed: ask for them without group by, with where.' }),
          total,
          ...(left > 0 && { rowsNotListed: left, next: `offset: ${from + shown.length}` }),
        };
      },
    },
    {
      name: 'elements_read',
      title: 'Read elements',
      description: `All that the model says of some elements: attributes, type, level, materials, property sets and quantities. Lengths are metres, areas m², volumes m³. What all of them say alike stands once, under "same". Up to ${MOST_READ} at once; without GlobalIds, the elements that the person has selected.`,
      group: 'read',
      untrusted: true,
      after: ['elements_query'],
      inputSchema: input({ guids: guids(MOST_READ, 'GlobalIds'), model }),
      run({ guids: given, model: named }) {
        const { app, entry } = open(named);
        // Keys in the selection are the line number plus the keyBase of their model. Those of
        // other open models are filtered out first, because the subtraction gives a line number
        // only for this entry's own keys.
        const selected = [...app.ST.viewer.selection].filter((key) => app.entryOf(key) === entry).map((key) => key - entry.model.keyBase);
        // An empty list differs from a missing one: it reads nothing, and doesn't fall back to the
        // selection.
        const ids = given ? linesOf(entry, given as string[]) : selected;
        const scale = scaleOf(entry);
        const records = ids.slice(0, MOST_READ).map((id) => elementRecord(entry, id, scale));
        // Takes the shared values out of the records in place, so the elements in the answer are
        // already shortened. A single record is left whole, as everything in it would count as
        // shared.
        const same = records.length > 1 ? takeSame(records) : {};
        return {
          untrusted: true,
          ...(Object.keys(same).length && { same }),
          elements: records,
          total: ids.length,
          ...(ids.length > MOST_READ && { notListed: ids.length - MOST_READ, next: 'Read the others by their GlobalIds.' }),
        };
      },
    },
    {
      name: 'selection_set',
      title: 'Show elements',
      description: 'Selects elements in all views, so that the person sees which ones you mean.',
      group: 'edit',
      kind: 'show',
      dryRun: true,
      after: ['elements_query'],
      inputSchema: input({
        guids: guids(MOST_CHANGED, 'GlobalIds; an empty list clears the selection'),
        mode: { type: 'string', enum: ['replace', 'add', 'remove'], default: 'replace' },
        frame: { type: 'boolean', default: false, description: 'true = also bring them into sight.' },
      }, ['guids']),
      run({ guids: given, mode, frame }, { preview }) {
        const { app, entry } = open();
        const keys = linesOf(entry, given as string[]).map((id) => entry.model.keyBase + id);
        const before = app.ST.viewer.selection;
        // Keys of other open models stay selected with add and remove, but go with replace, where
        // an empty list clears the selection. The result is a new set; the present one is left
        // alone, which lets a preview count without showing anything.
        const next = mode === 'add' ? new Set([...before, ...keys]) : mode === 'remove' ? new Set([...before].filter((key) => !keys.includes(key))) : new Set(keys);
        if (!preview) app.select(next, { frame: frame === true });
        return { selected: next.size };
      },
    },
    {
      name: 'elements_set',
      title: 'Change what elements say',
      description:
        'Sets attributes (Name, Description, ObjectType, Tag) and properties (as Set.Name, such as Pset_WallCommon.FireRating) of elements, as one step that can be undone. ' +
        'A property that an element lacks is added. Lengths are metres, areas m², volumes m³.',
      group: 'edit',
      dryRun: true,
      after: ['elements_read'],
      inputSchema: input({
        guids: { ...guids(MOST_CHANGED, 'GlobalIds'), minItems: 1 },
        values: {
          type: 'object',
          maxProperties: 50,
          additionalProperties: { anyOf: [{ type: 'string', maxLength: 10_000 }, { type: 'number' }, { type: 'boolean' }] },
          description: 'For example { "Name": "Garden wall", "Pset_WallCommon.IsExternal": true }',
        },
      }, ['guids', 'values']),
      // Takes no model argument: changes go to the active model, and model_activate has to come
      // first for another one.
      run: ({ guids: given, values }, context) => setValues(open(), given as string[], values as Record<string, string | number | boolean>, people(), context, doer),
    },
    ...(['undo', 'redo'] as const).map((how): ToolDefinition => ({
      name: how,
      title: how === 'undo' ? 'Undo' : 'Redo',
      description: how === 'undo' ? 'Takes back your own last steps, newest first.' : 'Makes your own steps again that were undone.',
      group: 'edit',
      inputSchema: input({
        steps: { type: 'integer', minimum: 1, maximum: 100, default: 1 },
        any: { type: 'boolean', default: false, description: 'true = the person’s steps too. They are asked first.' },
      }),
      // Asking the person needs both: any set to true, and a step of theirs within the number
      // asked for. Taking back one's own steps goes without a question.
      asks: ({ steps = 1, any }) => any === true && reachesPerson(core()?.app ?? null, how, steps as number),
      preview({ steps = 1, any }) {
        // Uses the same direction, count and any as the run, so the summary names the steps that
        // would be walked. Where there are none, the preview refuses.
        const what = stepsAhead(open().app, how, steps as number, any === true);
        if (!what.length) throw new ToolError('failed', `There is nothing to ${how}.`);
        return { applied: false, summary: t(`assistant.step.${how}`, { what: what.join(', ') }) };
      },
      async run({ steps = 1, any }) {
        // Before the first file is open this answers with an empty list, whereas the preview would
        // throw.
        const app = core()?.app;
        const done = app ? await walkSteps(app, how, steps as number, any === true) : [];
        return { [how === 'undo' ? 'undone' : 'redone']: done };
      },
    })),
    {
      name: 'model_save',
      title: 'Save the model',
      description: 'Saves the model to its file. With a path it writes there: a copy when the model has a file of its own.',
      group: 'save',
      inputSchema: input({ path: path('.ifc'), overwrite }),
      run: ({ path: to, overwrite: replace }) => save(core(), files, to as string | undefined, replace === true),
    },
    {
      name: 'table_export',
      title: 'Export a table',
      description: `Writes the answer of a query as a CSV file. ${QUERY}`,
      group: 'export',
      after: ['elements_query'],
      inputSchema: input({ query: { type: 'string', minLength: 1, maxLength: 2000 }, path: path('.csv'), overwrite, model }, ['query', 'path']),
      async run({ query, path: to, overwrite: replace, model: named }) {
        // Checked before the query, so that a wrong ending costs no search through the model.
        mustEnd(to as string, '.csv');
        const result = await ask(open(named).entry, query as string, Infinity);
        // The mark U+FEFF at the start lets spreadsheet programs recognise the text as UTF-8;
        // without it some show letters with accents wrongly. Infinity above means that the file
        // gets all rows, not a page of them.
        return { path: await files.write(to as string, `\ufeff${resultCsv(result)}`, replace === true), rows: result.total };
      },
    },
    {
      name: 'model_open',
      title: 'Open a model',
      description: 'Opens an IFC file in the window. When a model is open already, it comes beside that one.',
      group: 'edit',
      inputSchema: input({ path: path('.ifc') }, ['path']),
      async preview({ path: from }) {
        mustEnd(from as string, ...MODELS);
        // Works out the full path for the summary but opens nothing, so a file that can't be read
        // shows up only in the run.
        return { applied: false, summary: t('assistant.step.open', { file: await files.resolve(from as string) }) };
      },
      async run({ path: from }) {
        mustEnd(from as string, ...MODELS);
        const { full, found, entry } = await opened(from as string);
        return { path: full, active: entry === found.app.cur(), elements: entry.model.classOf.size };
      },
    },
    {
      name: 'model_new',
      title: 'Begin a new building',
      description: 'Writes a new IFC file with empty levels, one on top of the other from height 0, and works on it from now on.',
      group: 'save',
      inputSchema: input({
        path: path('.ifc'), name: { type: 'string', minLength: 1, maxLength: 120, description: 'Of the project' }, overwrite,
        levels: { type: 'array', minItems: 1, maxItems: 100, items: input({ name: { type: 'string', minLength: 1, maxLength: 120 }, height: { type: 'number', minimum: 10, maximum: 1e7, description: 'In mm' } }, ['name', 'height']), description: 'From the lowest up' },
      }, ['path', 'name', 'levels']),
      async run({ path: to, name, levels, overwrite: replace }) {
        mustEnd(to as string, '.ifc');
        // Comes before the file is written: if the application is busy, no new file is left
        // behind. The call of opened further down checks once more, as writing takes time.
        idle();
        let elevation = 0;
        // The sum is raised by the level's height and the same height taken off again, which gives
        // the height at which the level begins. Heights of 3000, 2800 and 3000 give elevations of
        // 0, 3000 and 5800.
        const stacked = (levels as { name: string; height: number }[]).map((each) => ({ ...each, elevation: (elevation += each.height) - each.height }));
        await files.write(to as string, newBuilding({ name: name as string, levels: stacked }), replace === true);
        const { full, found, entry } = await opened(to as string);
        // A file opened beside another model isn't necessarily the active one, so the new building
        // is made active here. The answer then compares with the current model instead of taking
        // that for granted.
        found.setActive?.(entry);
        return { path: full, active: entry === found.app.cur(), levels: stacked };
      },
    },
  ];

  // Without a core there is no application that could be busy, so opening the very first file
  // passes.
  function idle(): void {
    const app = core()?.app;
    if (app) assertIdle(app);
  }

  async function opened(from: string): Promise<{ full: string; found: Core; entry: ModelEntry }> {
    idle();
    const full = await files.open(from);
    // Asked again after opening, because there may have been no core before the first file. The
    // entry is then found by its full path, not by its name, which two open models can share.
    const found = core();
    const entry = found?.app.models.find(({ file }) => file?.path === full);
    // What the application itself said about the failure is preferred to the general sentence, as
    // it can name the cause.
    if (!found || !entry) throw new ToolError('failed', found?.said?.text || `${full} could not be opened.`);
    return { full, found, entry };
  }
}

// ---- reading

function describe({ app, entry }: ReturnType<typeof openEntry>, note: string, named?: string): Fields {
  const { ifc, model } = entry;
  const file = ifc.api.file(ifc.mid);
  const guidOf = guidReader(entry);
  const onLevel = new Map<number, number>();
  // Lines that belong to a level but have no class in the model are passed over, so the numbers by
  // level count the same elements as the total does.
  for (const [id, storey] of model.storeyOf) if (model.classOf.has(id)) onLevel.set(storey, (onLevel.get(storey) ?? 0) + 1);
  // Millimetres in one unit of the file. Elevations are in file units and get multiplied: 3 in a
  // file in metres becomes 3000. Heights from readLevels are used without the factor; mixing the
  // two up would scale one of them twice.
  const mm = unitsOfModel(ifc.api, ifc.mid).length;
  const w = writerOf(entry);
  const only = named === undefined ? undefined : levelRef(w, named).id;
  // The time is checked before each level, not within one: the level that is being worked on is
  // finished, and those after it get a hint with their name, to be asked for alone. Naming a level
  // lists the rooms of that one only.
  const until = performance.now() + LONGEST; // in a tower, finding all rooms would hold up the page
  const heights = new Map(readLevels(w).map(({ id, height }) => [id, height]));
  const counts = new Map<string, number>();
  for (const cls of model.classOf.values()) counts.set(cls, (counts.get(cls) ?? 0) + 1);
  return {
    untrusted: true,
    file: entry.name,
    unsaved: unsaved(entry),
    schema: file.schemaName,
    project: ifc.projectInfo(),
    ...(note && { noteFromThePerson: note }),
    // in mm
    levels: model.storeys.map(({ id, name, elevation }) => ({
      name,
      guid: guidOf(id),
      elevation: elevation === undefined ? null : Math.round(elevation * mm * 10) / 10,
      height: Math.round((heights.get(id) ?? 0) * 10) / 10,
      elements: onLevel.get(id) ?? 0,
      ...(named === undefined || id === only ? (performance.now() < until ? { rooms: roomsOn(entry, id).slice(0, MOST_ROOMS) } : { roomsNotListed: `level: ${name}` }) : {}),
    })),
    grids: readGrids(w).flatMap(({ axes }) => axes.map(({ tag }) => tag)),
    types: Object.fromEntries([...counts].sort((a, b) => b[1] - a[1])),
    elements: model.classOf.size,
    selected: [...app.ST.viewer.selection].filter((key) => app.entryOf(key) === entry).length,
    ...(app.models.length > 1 && {
      models: app.models.map((each) => ({ name: each.name, ...(each.file?.path && { path: each.file.path }), active: each === app.cur(), ...(each.link && { link: true }), ...(unsaved(each) && { unsaved: true }), elements: each.model.classOf.size })),
    }),
  };
}

/**
 * This and the next constant are declared after describe but read only when it is called, by which
 * time the module has been loaded in full.
 */
const MOST_ROOMS = 100; // of a level
const LONGEST = 500; // ms for finding them

/// The rooms that walls close, by the indexes that `room_furnish` takes.
function roomsOn(entry: ModelEntry, storey: number): Fields[] {
  // Two lists are brought together: the loops that walls close, which have an index and an area,
  // and the rooms that have been named, which have a point inside them.
  const w = writerOf(entry);
  const named = readRooms(w, storey);
  return levelRooms(entry.editor, w.guidOf(storey) ?? '').map((room) => {
    // A named room belongs to the loop that its seed lies in. A loop without one stays in the list
    // with an empty name, so that it can still be addressed by its index.
    const own = named.find(({ seed }) => loopAt([room], seed));
    // From mm² to m² with two decimals: 12,345,678 becomes 1234.57, then 1235, then 12.35. Number
    // and name are joined by a space, and a missing one leaves no gap.
    return { index: room.index, name: [own?.number, own?.name].filter(Boolean).join(' '), area_m2: Math.round(room.area / 1e4) / 100, at: room.centroid.map(Math.round) };
  });
}

/// Metres, m² and m³ in one of the file's units.
type Scale = (measure: Measure | undefined) => number;

function scaleOf({ ifc }: ModelEntry): Scale {
  // The length factor is in mm for each unit, hence the division by 1000; those for area and
  // volume are used as they are. In a file in mm a length of 2500 gives 2.5. A value without one
  // of these measures gets the factor 1 and stays as it is. setValues divides by the same factors
  // on the way back.
  const { length, area, volume } = unitsOfModel(ifc.api, ifc.mid);
  return (measure) => (measure === 'length' ? length / 1000 : measure === 'area' ? area : measure === 'volume' ? volume : 1);
}

/**
 * Twelve significant digits are enough for any building and drop the noise of binary fractions,
 * such as 0.30000000000000004, which becomes 0.3.
 */
const rounded = (value: number) => Number(value.toPrecision(12));

interface ElementRecord extends Fields {
  guid: string;
  properties?: Record<string, Fields>;
  quantities?: Record<string, Fields>;
}

function elementRecord(entry: ModelEntry, id: number, scale: Scale): ElementRecord {
  const { guid: own, cls, attributes, type, storey, materials, sets } = readElement(entry, id);
  // Numbers are brought to metres, m² or m³ by the measure of their row. Values that stay objects
  // after bare are turned into text, while other plain values, such as true and false, pass
  // unchanged.
  const shown = ({ value, measure }: DataRow) => {
    const plain = bare(value);
    return typeof plain === 'object' ? words(value) : typeof plain === 'number' ? rounded(plain * scale(measure)) : plain;
  };
  // Called twice, so that property sets and quantity sets land in separate fields although
  // readElement returns them in one list.
  const valuesOf = (quantities: boolean) => Object.fromEntries(sets.filter((set) => set.quantities === quantities).map(({ name, rows }) => [name, Object.fromEntries(rows.map((row) => [row.name, shown(row)]))]));
  const record: ElementRecord = {
    guid: own,
    class: cls,
    ...attributes,
    type: type?.name,
    level: storey?.name,
    materials: materials.map(({ name, thickness }) => (thickness === undefined ? name : { name, thickness: rounded(thickness * scale('length')) })),
    properties: valuesOf(false),
    quantities: valuesOf(true),
  };
  // Drops empty fields to keep the answer short: missing values, empty texts, empty lists and sets
  // of nothing. It looks at the top fields only, so a property that is false or 0 keeps its place
  // inside its set.
  for (const [field, value] of Object.entries(record)) if (!value || (typeof value === 'object' && !Object.keys(value).length)) delete record[field];
  return record;
}

/// Takes out what all records say alike, and gives it.
function takeSame(records: ElementRecord[]): Fields {
  // Works in two rounds: whole fields first, then single values within properties and quantities.
  // Three walls that are all external but differ in FireRating give IsExternal once under same,
  // and each keeps its own FireRating. The records are changed in place, so they must not be
  // needed in full afterwards.
  const same: Fields = {};
  const [first, ...others] = records;
  // Compares the JSON texts, so lists and objects count as alike when their content and order
  // agree. Something that the first record lacks is never shared, which is why looking through the
  // first one's fields is enough.
  const equal = (read: (record: ElementRecord) => unknown) => {
    const wanted = JSON.stringify(read(first));
    return wanted !== undefined && others.every((each) => JSON.stringify(read(each)) === wanted);
  };
  for (const field of Object.keys(first)) {
    // The GlobalId must stay with its element. Properties and quantities are skipped because they
    // are split value by value below, where a single difference doesn't keep the whole set from
    // being shortened.
    if (field === 'guid' || field === 'properties' || field === 'quantities' || !equal((each) => each[field])) continue;
    same[field] = first[field];
    for (const each of records) delete each[field];
  }
  for (const part of ['properties', 'quantities'] as const) {
    // Shared values are collected here before any are deleted. Deleting while comparing would take
    // them from the first record, against which the others are still being measured.
    const alike: Record<string, Fields> = {};
    for (const [set, values] of Object.entries(first[part] ?? {})) {
      for (const [name, value] of Object.entries(values)) if (equal((each) => each[part]?.[set]?.[name])) (alike[set] ??= {})[name] = value;
    }
    for (const [set, values] of Object.entries(alike)) {
      for (const each of records) {
        // What stands in alike was found in every record, so these paths exist in each. Sets that
        // become empty are removed, and after them the part itself, which can happen only once its
        // last shared set has been dealt with.
        for (const name of Object.keys(values)) delete each[part]![set][name];
        if (!Object.keys(each[part]![set]).length) delete each[part]![set];
        if (!Object.keys(each[part]!).length) delete each[part];
      }
    }
    if (Object.keys(alike).length) same[part] = alike;
  }
  return same;
}

/// An assistant asks several times about the same state of a model.
const contexts = new WeakMap<ModelEntry, { version: string; context: QueryContext }>();

async function ask(entry: ModelEntry, query: string, limit: number): Promise<QueryResult> {
  const { api, mid } = entry.ifc;
  // The revision is part of the version, so a context built before a change is not used after it.
  // Since the map is weak, it doesn't keep the entry of a closed model in memory.
  const version = `${mid} ${entry.editor.revision}`;
  let known = contexts.get(entry);
  if (known?.version !== version) {
    // Building the index is the slow part and is waited for; later queries about the same version
    // skip it. It is kept for each entry, so asking two models in turn doesn't throw either away.
    known = { version, context: queryContext(api, mid, await readyIndex(entry, { spaces: true })) };
    contexts.set(entry, known);
  }
  // A query that can't be understood comes back as a result, not as an exception. It is turned
  // into an error here, with similar words as a hint where there are some, so callers handle
  // answers alone.
  const answer = run(query, known.context, { maxRows: limit });
  if (answer.ok) return answer;
  const { code, word, candidates = [] } = answer.error;
  throw new ToolError('invalid_argument', t(`query.err.${code}`, { word }), { next: candidates.length ? [`Did you mean ${candidates.join(' or ')}?`] : [] });
}

const guidReader = ({ ifc }: ModelEntry) => {
  // The file is fetched once and kept by the returned function, which is then called for each id.
  const file = ifc.api.file(ifc.mid);
  return (id: number) => words(file.attr(id, 'GlobalId'));
};

/// The lines of elements by their GlobalIds. One that isn't there refuses them all.
export function linesOf({ ifc }: ModelEntry, given: readonly string[]): number[] {
  const file = ifc.api.file(ifc.mid);
  const index = lineIndex(file);
  // Repeated GlobalIds fall away and the rest keep their order. Several lines can bear the same
  // one; the last that is an IfcProduct counts. The GlobalId of a type, a property set or a
  // relation is therefore reported as not found.
  const found = [...new Set(given)].map((each) => ({ guid: each, id: index.withGuid(each).findLast((id) => file.schema.isA(file.type(id) ?? '', 'IFCPRODUCT')) }));
  const unknown = found.filter(({ id }) => id === undefined);
  // All missing ones are gathered before the refusal, so the caller learns of them in one go. Past
  // this point each entry has its line, and the result is as long as the list without repeats.
  if (unknown.length) {
    throw new ToolError('not_found', unknown.length === given.length ? 'These elements are not in the open model.' : 'Some of these elements are not in the open model.', {
      next: ['Get GlobalIds with elements_query.'],
      elements: unknown.map((each) => ({ guid: each.guid, found: false })),
    });
  }
  return found.map(({ id }) => id!);
}

// ---- changing

async function setValues({ app, entry }: ReturnType<typeof openEntry>, given: string[], values: Record<string, string | number | boolean>, people: readonly Person[] | null, { preview }: CallContext, doer?: Doer): Promise<Fields> {
  // The names of the values serve as column heads throughout: in the table, in the plan's changes
  // and in the summary.
  const columns = Object.keys(values);
  if (!columns.length) throw new ToolError('invalid_argument', 'Say which values to set.');
  const own = columns.find((column) => /^orvane_/i.test(column));
  if (own) throw new ToolError('invalid_argument', `${own} is kept by Halvyn itself, as part of how the element is drawn.`);
  const ids = linesOf(entry, given); // refuses what isn't there
  const scale = scaleOf(entry);
  // Only numbers need a measure. A text or a yes/no value goes into the table as given.
  const measures = measuresOf(entry, ids, columns.filter((column) => typeof values[column] === 'number'));
  // The values take the form of a spreadsheet, one row for each element with the same cells, so
  // that they go through the same planning as an imported table. Numbers are turned back into the
  // file's units: 2.5 m in a file in mm is 2.5 / 0.001 = 2500, rounded to drop the noise of the
  // division.
  const table = {
    head: ['GlobalId', ...columns],
    kinds: ['', ...columns.map((column) => KIND[typeof values[column]])],
    rows: [...new Set(given)].map((each) => [each, ...columns.map((column) => (typeof values[column] === 'number' ? rounded(values[column] / scale(measures.get(column))) : values[column]))]),
    guidCol: 0,
    delimiter: '',
  };
  const plan = planChanges(entry.editor, table);
  // One value that can't be set refuses the whole call, although others could be. Nothing has been
  // written yet at this point; the plan only describes changes. The first reason is told.
  if (plan.skipped.length) {
    const [{ column, reason }] = plan.skipped;
    throw new ToolError('invalid_argument', `${column}: ${t(`propsheet.why.${reason}`)} Nothing was changed.`, { next: ['See what the elements say with elements_read.'] });
  }
  // The filter also rewrites the values that it keeps. It has to run before the elements are
  // counted, because a change that only repeats the old text disappears here.
  if (people) plan.changes = plan.changes.filter((change) => wholeAgain(change, people));
  // Counts elements, not changes: three values set on two walls are six changes and n = 2.
  const n = new Set(plan.changes.map((change) => change.guid)).size;
  const summary = summaryOf(plan, columns, n);
  // The plan holds the file's units, so the preview converts them back to those of the question.
  // Its list is cut short, while total counts all changes.
  if (preview) return { applied: false, summary, changes: listed(plan, (column) => scale(measures.get(column))), total: plan.changes.length };
  // With nothing left to change no step is made, so the person's undo list gets no empty entry.
  if (!n) return { applied: false, summary };
  const { result, undo } = await apply(app, summary, (editor, label) => applyChanges(editor, plan, { label }), doer);
  return { applied: true, changed: result.guids.slice(0, MOST_LISTED), values: result.values, elements: n, undo };
}

/// What kind of number each property holds, as some element says it.
function measuresOf(entry: ModelEntry, ids: readonly number[], columns: readonly string[]): Map<string, Measure> {
  // A property that no element has yet isn't in the result, and neither is an attribute such as
  // Name. The scale then is 1, and the number is written as given.
  const found = new Map<string, Measure>();
  for (const id of ids) {
    // Reading an element in full is costly, so the search ends once each column has been met. For
    // properties that the first element has, that is after one of up to 2000.
    if (found.size === columns.length) break;
    for (const { name: set, rows } of readElement(entry, id).sets) for (const { name, measure } of rows) if (columns.includes(`${set}.${name}`)) found.set(`${set}.${name}`, measure);
  }
  return found;
}

/// Puts personal data that was held back into its places again. False when nothing is left to change.
function wholeAgain(change: PlannedChange, people: readonly Person[]): boolean {
  // Placeholders can stand only in texts, so numbers and yes/no values count as real changes
  // without a closer look.
  if (typeof change.value !== 'string') return true;
  const old = typeof change.old === 'string' ? change.old : '';
  // The old text tells what a placeholder stood for. If it was shown as "[name], room 2" and comes
  // back as "[name], room 3", the name returns to its place and the room changes. Where a
  // placeholder can't be matched, null comes back and the whole call is refused before anything is
  // written.
  const whole = giveBack(change.value, old, people);
  if (whole === null) throw new ToolError('invalid_argument', `${change.column}: "[name]", "[e-mail]" and "[phone]" stand for personal data that you were not shown. Nothing was changed.`, { next: ['Write a text without them, or keep them where the element has them now.'] });
  change.value = whole;
  return whole !== old;
}

/**
 * Maps what typeof gives to the words for the kinds of a table's columns. The schema of
 * elements_set admits these three types and no others.
 */
const KIND: Record<string, string> = { string: 'text', number: 'number', boolean: 'yes/no' };

function summaryOf({ changes }: ChangePlan, columns: string[], n: number): string {
  // Must come first: without changes there is no first one to read a value from.
  if (!n) return t('assistant.step.nothing');
  // Names only the columns that really change. If Name and Tag are set but the tags are right
  // already, the summary speaks of Name alone.
  const what = columns.filter((column) => changes.some((change) => change.column === column));
  const [first] = changes;
  // The value itself is told when one column gets the same value everywhere, cut to 60 characters.
  // Otherwise up to three column names stand in its place.
  const same = what.length === 1 && changes.every(({ value }) => value === first.value);
  const short = String(first.value).slice(0, 60);
  return same ? t('assistant.step.value', { what: what[0], value: short, n }) : t('assistant.step.values', { what: what.slice(0, 3).join(', '), n });
}

const listed = ({ changes }: ChangePlan, scale: (column: string) => number) => {
  // Both the old and the new number go through the factor of their column, so they can be compared
  // in the answer. Texts stay as they are.
  const shown = (value: unknown, column: string) => (typeof value === 'number' ? rounded(value * scale(column)) : value);
  return changes.slice(0, MOST_LISTED).map(({ guid: element, name, column, old, value }) => ({ guid: element, name, column, old: shown(old, column), value: shown(value, column) }));
};

// ---- files

function mustEnd(file: string, ...endings: string[]): void {
  // The path is lowered for the comparison, so HOUSE.IFC passes for .ifc. The endings themselves
  // must be given in lower case.
  if (!endings.some((ending) => file.toLowerCase().endsWith(ending))) throw new ToolError('invalid_argument', `The path must end in ${endings.join(' or ')}.`);
}

async function save(core: Core | null, files: AssistantFiles, to: string | undefined, replace: boolean): Promise<Fields> {
  const { app, entry } = openEntry(core?.app ?? null);
  assertIdle(app);
  const own = entry.file?.path ?? null;
  if (to === undefined && !own) throw new ToolError('invalid_argument', 'This model has no file yet: pass a path.');
  if (to !== undefined) mustEnd(to, '.ifc');
  // A given path is resolved before it is compared, so that naming the model's own file, even by a
  // relative path, counts as saving in place and not as writing a copy.
  const full = to === undefined ? own! : await files.resolve(to);
  if (full === own) {
    // Comes before the question about a newer file: with nothing to save there is nothing that
    // could replace somebody else's work. With overwrite the newer state isn't looked for at all.
    if (!unsaved(entry)) return { path: own, note: 'Nothing has changed since it was saved.' };
    if (!replace && entry.file && (await app.host.newerStamp(entry.file, entry.stamp ?? ''))) {
      throw new ToolError('failed', `${entry.name} was changed by somebody else since it was opened. Pass overwrite: true to replace it, or a path for a copy.`, { next: ['Ask the person which state should stay.'] });
    }
    // Saving in place changes the entry's state, so it runs as the application's one action. If
    // the person is busy, held throws and no path is returned.
    await held(app, () => saveEntry(core!, entry, { unasked: true, replace }));
    return { path: own };
  }
  // the person's model stays where it is, with all that they have not saved yet
  if (own) return { path: await files.write(full, entry.editor.save(), replace), copy: true };
  // Reached only by a model that has no file yet, which is saved with the given path as its goal.
  // No file in written counts as a failure even when no error was reported, so success is never
  // claimed without a path.
  const { written, errors } = await files.into(full, () => saveEntry(core!, entry, { unasked: true }), replace);
  if (!written.length) throw new ToolError('failed', errors[0] ?? 'The model was not saved.');
  return { path: written[0] };
}

/// Runs a task as the application's one action; what goes wrong is the assistant's to know.
async function held(app: HalvynContext, task: () => Promise<unknown>): Promise<void> {
  // Holds one entry once the task has ended, well or badly. If it is still empty after guard
  // returns, the task didn't run, which is how a busy application is recognised.
  const ends: { error?: unknown }[] = [];
  // The failure is caught here, inside guard, and thrown again below. Otherwise guard would see
  // the rejection first, and the assistant might not get the original error.
  await app.guard(() => task().then(() => ends.push({}), (error: unknown) => ends.push({ error })));
  if (!ends.length) throw new ToolError('busy', 'The person is busy in Halvyn: try again when they finish.');
  if (ends[0].error) throw ends[0].error;
}

/// Those that scripts and add-ons have, too: they read and change the open model and nothing around it.
export function ownTools(core: Core, by: Maker): ToolDefinition[] {
  // Needs a host with a control part; the files taken from it serve only to build the full list,
  // as the tools that read or write files are filtered out below.
  const files = core.app.host.control!.files as AssistantFiles;
  // There is no note and nothing held back, so texts are written as given. The steps are made in
  // the name of by, with no prefix in front of their labels.
  const all = modelTools({ core: () => core, files, note: () => '', people: () => null, suggested: () => [], doer: { prefix: '', by } });
  // The groups save and export fall away as a whole, and with them model_new, model_save and
  // table_export. The pattern takes out single names from the other two; it is anchored at both
  // ends, so model_describe stays. A new tool in read or edit is let through unless it is named
  // here.
  return all.filter(({ name, group }) => (group === 'read' || group === 'edit') && !/^(undo|redo|files_list|suggestions_read|model_(activate|close|open))$/.test(name));
}
