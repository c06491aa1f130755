/// The first tools of Halvyn for outside assistants: reading the open model, pointing at elements, changing
/// what they say of themselves, and bringing the result into files.
///
/// Values are in the file's own units, in answers as in changes, so that what was read can be written back.

import type { JsonSchema } from '../../../base/json-schema';
import { type CallContext, type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { t } from '../../../shell/texts/i18n';
import { readyIndex } from '../../inspect/index/entry-index';
import { queryContext } from '../../inspect/query/context';
import { type QueryContext, resultCsv, run, type QueryResult } from '../../inspect/query/run';
import { applyChanges, type ChangePlan, planChanges } from '../../tables/spreadsheets/changes';
import { lineIndex } from '../../write/line-index';
import type { Core } from '../context';
import { bare, readElement, words } from '../../core/element-data';
import { unitsOfModel } from '../../model/length-unit';
import { saveEntry, unsaved } from '../saving';
import type { HalvynContext, ModelEntry } from '../../core/state';
import type { AssistantFiles } from '../../core/assistant/files';
import { apply, assertIdle, openEntry, stepsAhead, walkSteps } from './steps';

export interface ToolParts {
  core(): Core | null; // none until the first file is open
  files: AssistantFiles;
  /// What the person wrote for assistants about the open file.
  note(): string;
}

const MODELS = ['.ifc', '.ifczip', '.ifcxml', '.ifcx'];
const MOST_READ = 50; // elements at once
const MOST_ROWS = 1000;
const MOST_CHANGED = 2000; // elements at once
const MOST_LISTED = 50; // changes in a preview

const input = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({ type: 'object', properties, required, additionalProperties: false });
const guid: JsonSchema = { type: 'string', minLength: 1, maxLength: 64 };
const guids = (maxItems: number, description: string): JsonSchema => ({ type: 'array', items: guid, maxItems, description });
const path = (ending: string): JsonSchema => ({ type: 'string', minLength: 1, maxLength: 4096, description: `A file that ends in ${ending}, inside the folders that the person gave assistants. A relative path begins in the first of them.` });
const overwrite: JsonSchema = { type: 'boolean', default: false, description: 'true = replace a file that is there already.' };

const QUERY =
  'One line, for example: select name, type, level from doors where width > 0.9 and not has FireRating · ' +
  'select level, count, sum area from walls group by level order by level · select name, wall.name from doors join walls on host. ' +
  'Properties go by their name or as Set.Name. Lengths are metres, areas m², volumes m³.';

export function modelTools({ core, files, note }: ToolParts): ToolDefinition[] {
  const open = () => openEntry(core()?.app ?? null);
  return [
    {
      name: 'model_describe',
      title: 'Describe the model',
      description: 'The open model at a glance: its file, levels, how many elements of each class there are, and what the person has selected. Begin here.',
      group: 'read',
      untrusted: true,
      run: () => describe(open().app, note()),
    },
    {
      name: 'elements_query',
      title: 'Ask about elements',
      description: `Lists or adds up elements by a query. Each row comes with the GlobalIds behind it. ${QUERY}`,
      group: 'read',
      untrusted: true,
      inputSchema: input({ query: { type: 'string', minLength: 1, maxLength: 2000 }, limit: { type: 'integer', minimum: 1, maximum: MOST_ROWS, default: 100 } }, ['query']),
      async run({ query, limit = 100 }) {
        const { entry } = open();
        const { columns, rows, ids, total } = await ask(entry, query as string, limit as number);
        const guidOf = guidReader(entry);
        return {
          untrusted: true,
          columns: columns.map(({ label, unit }) => (unit ? `${label} (${unit})` : label)),
          rows,
          guids: ids.map((each) => each.slice(0, 20).map(guidOf)),
          total,
          ...(total > rows.length && { truncated: total - rows.length }),
        };
      },
    },
    {
      name: 'elements_read',
      title: 'Read elements',
      description: 'All that the model says of some elements: attributes, type, level, materials, property sets and quantities, in the file’s own units. Without GlobalIds, of the elements that the person has selected.',
      group: 'read',
      untrusted: true,
      after: ['elements_query'],
      inputSchema: input({ guids: guids(MOST_READ, 'GlobalIds') }),
      run({ guids: given }) {
        const { app, entry } = open();
        const selected = [...app.ST.viewer.selection].filter((key) => app.entryOf(key) === entry).map((key) => key - entry.model.keyBase);
        const ids = given ? linesOf(entry, given as string[]) : selected;
        const { api, mid } = entry.ifc;
        const { length, area, volume } = unitsOfModel(api, mid);
        return {
          untrusted: true,
          units: { length: `${length} mm`, area: `${area} m²`, volume: `${volume} m³` },
          elements: ids.slice(0, MOST_READ).map((id) => elementRecord(entry, id)),
          total: ids.length,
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
        'A property that an element lacks is added. Values are in the file’s own units.',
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
      run: ({ guids: given, values }, context) => setValues(open(), given as string[], values as Record<string, string | number | boolean>, context),
    },
    ...(['undo', 'redo'] as const).map((how): ToolDefinition => ({
      name: how,
      title: how === 'undo' ? 'Undo' : 'Redo',
      description: how === 'undo' ? 'Takes back your own last steps, newest first.' : 'Makes your own steps again that were undone.',
      group: 'edit',
      inputSchema: input({
        steps: { type: 'integer', minimum: 1, maximum: 100, default: 1 },
        any: { type: 'boolean', default: false, description: 'true = the person’s steps too. Ask them first.' },
      }),
      preview({ steps = 1, any }) {
        const what = stepsAhead(open().app, how, steps as number, any === true);
        if (!what.length) throw new ToolError('failed', `There is nothing to ${how}.`);
        return { applied: false, summary: t(`assistant.step.${how}`, { what: what.join(', ') }) };
      },
      async run({ steps = 1, any }) {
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
      inputSchema: input({ query: { type: 'string', minLength: 1, maxLength: 2000 }, path: path('.csv'), overwrite }, ['query', 'path']),
      async run({ query, path: to, overwrite: replace }) {
        mustEnd(to as string, '.csv');
        const result = await ask(open().entry, query as string, Infinity);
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
        return { applied: false, summary: t('assistant.step.open', { file: await files.resolve(from as string) }) };
      },
      async run({ path: from }) {
        mustEnd(from as string, ...MODELS);
        const before = core()?.app;
        if (before) assertIdle(before);
        const full = await files.open(from as string);
        const found = core();
        const entry = found?.app.models.find(({ file }) => file?.path === full);
        if (!found || !entry) throw new ToolError('failed', found?.said?.text || `${full} could not be opened.`);
        return { path: full, active: entry === found.app.cur(), elements: entry.model.classOf.size };
      },
    },
  ];
}

// ---- reading

function describe(app: HalvynContext, note: string): Fields {
  const { entry } = openEntry(app);
  const { ifc, model } = entry;
  const file = ifc.api.file(ifc.mid);
  const guidOf = guidReader(entry);
  const onLevel = new Map<number, number>();
  for (const [id, storey] of model.storeyOf) if (model.classOf.has(id)) onLevel.set(storey, (onLevel.get(storey) ?? 0) + 1);
  const mm = unitsOfModel(ifc.api, ifc.mid).length;
  const counts = new Map<string, number>();
  for (const cls of model.classOf.values()) counts.set(cls, (counts.get(cls) ?? 0) + 1);
  return {
    untrusted: true,
    file: entry.name,
    unsaved: unsaved(entry),
    schema: file.schemaName,
    project: ifc.projectInfo(),
    ...(note && { noteFromThePerson: note }),
    levels: model.storeys.map(({ id, name, elevation }) => ({
      name,
      guid: guidOf(id),
      elevation: elevation === undefined ? null : Math.round(elevation * mm * 10) / 10, // mm
      elements: onLevel.get(id) ?? 0,
    })),
    types: Object.fromEntries([...counts].sort((a, b) => b[1] - a[1])),
    elements: model.classOf.size,
    selected: app.ST.viewer.selection.size,
    ...(app.models.length > 1 && { alsoOpen: app.models.filter((other) => other !== entry).map(({ name }) => name) }),
  };
}

function elementRecord(entry: ModelEntry, id: number): Fields {
  const { guid: own, cls, attributes, type, storey, materials, sets } = readElement(entry, id);
  const valuesOf = (quantities: boolean) =>
    Object.fromEntries(
      sets.filter((set) => set.quantities === quantities).map(({ name, rows }) => [name, Object.fromEntries(rows.map((row) => [row.name, typeof bare(row.value) === 'object' ? words(row.value) : bare(row.value)]))]),
    );
  return { guid: own, class: cls, ...attributes, type: type?.name ?? null, level: storey?.name ?? null, materials, properties: valuesOf(false), quantities: valuesOf(true) };
}

/// An assistant asks several times about the same state of a model.
const contexts = new WeakMap<ModelEntry, { version: string; context: QueryContext }>();

async function ask(entry: ModelEntry, query: string, limit: number): Promise<QueryResult> {
  const { api, mid } = entry.ifc;
  const version = `${mid} ${entry.editor.revision}`;
  let known = contexts.get(entry);
  if (known?.version !== version) {
    known = { version, context: queryContext(api, mid, await readyIndex(entry, { spaces: true })) };
    contexts.set(entry, known);
  }
  const answer = run(query, known.context, { maxRows: limit });
  if (answer.ok) return answer;
  const { code, word, candidates = [] } = answer.error;
  throw new ToolError('invalid_argument', t(`query.err.${code}`, { word }), { next: candidates.length ? [`Did you mean ${candidates.join(' or ')}?`] : [] });
}

const guidReader = ({ ifc }: ModelEntry) => {
  const file = ifc.api.file(ifc.mid);
  return (id: number) => words(file.attr(id, 'GlobalId'));
};

/// The lines of elements by their GlobalIds. One that isn't there refuses them all.
export function linesOf({ ifc }: ModelEntry, given: readonly string[]): number[] {
  const file = ifc.api.file(ifc.mid);
  const index = lineIndex(file);
  const found = [...new Set(given)].map((each) => ({ guid: each, id: index.withGuid(each).findLast((id) => file.schema.isA(file.type(id) ?? '', 'IFCPRODUCT')) }));
  const unknown = found.filter(({ id }) => id === undefined);
  if (unknown.length) {
    throw new ToolError('not_found', unknown.length === given.length ? 'These elements are not in the open model.' : 'Some of these elements are not in the open model.', {
      next: ['Get GlobalIds with elements_query.'],
      elements: unknown.map((each) => ({ guid: each.guid, found: false })),
    });
  }
  return found.map(({ id }) => id!);
}

// ---- changing

async function setValues({ app, entry }: ReturnType<typeof openEntry>, given: string[], values: Record<string, string | number | boolean>, { preview }: CallContext): Promise<Fields> {
  const columns = Object.keys(values);
  if (!columns.length) throw new ToolError('invalid_argument', 'Say which values to set.');
  const own = columns.find((column) => /^orvane_/i.test(column));
  if (own) throw new ToolError('invalid_argument', `${own} is kept by Halvyn itself, as part of how the element is drawn.`);
  linesOf(entry, given); // refuses what isn't there
  const table = {
    head: ['GlobalId', ...columns],
    kinds: ['', ...columns.map((column) => KIND[typeof values[column]])],
    rows: [...new Set(given)].map((each) => [each, ...columns.map((column) => values[column])]),
    guidCol: 0,
    delimiter: '',
  };
  const plan = planChanges(entry.editor, table);
  if (plan.skipped.length) {
    const [{ column, reason }] = plan.skipped;
    throw new ToolError('invalid_argument', `${column}: ${t(`propsheet.why.${reason}`)} Nothing was changed.`, { next: ['See what the elements say with elements_read.'] });
  }
  const n = new Set(plan.changes.map((change) => change.guid)).size;
  const summary = summaryOf(plan, columns, n);
  if (preview) return { applied: false, summary, changes: listed(plan), total: plan.changes.length };
  if (!n) return { applied: false, summary };
  const { result, undo } = await apply(app, summary, (editor, label) => applyChanges(editor, plan, { label }));
  return { applied: true, changed: result.guids.slice(0, MOST_LISTED), values: result.values, elements: n, undo };
}

const KIND: Record<string, string> = { string: 'text', number: 'number', boolean: 'yes/no' };

function summaryOf({ changes }: ChangePlan, columns: string[], n: number): string {
  if (!n) return t('assistant.step.nothing');
  const what = columns.filter((column) => changes.some((change) => change.column === column));
  const [first] = changes;
  const same = what.length === 1 && changes.every(({ value }) => value === first.value);
  const short = String(first.value).slice(0, 60);
  return same ? t('assistant.step.value', { what: what[0], value: short, n }) : t('assistant.step.values', { what: what.slice(0, 3).join(', '), n });
}

const listed = ({ changes }: ChangePlan) => changes.slice(0, MOST_LISTED).map(({ guid: element, name, column, old, value }) => ({ guid: element, name, column, old, value }));

// ---- files

function mustEnd(file: string, ...endings: string[]): void {
  if (!endings.some((ending) => file.toLowerCase().endsWith(ending))) throw new ToolError('invalid_argument', `The path must end in ${endings.join(' or ')}.`);
}

async function save(core: Core | null, files: AssistantFiles, to: string | undefined, replace: boolean): Promise<Fields> {
  const { app, entry } = openEntry(core?.app ?? null);
  assertIdle(app);
  const own = entry.file?.path ?? null;
  if (to === undefined) {
    if (!own) throw new ToolError('invalid_argument', 'This model has no file yet: pass a path.');
    if (!unsaved(entry)) return { path: own, note: 'Nothing has changed since it was saved.' };
    await held(app, () => saveEntry(core!, entry));
    return { path: own };
  }
  mustEnd(to, '.ifc');
  const full = await files.resolve(to);
  // the person's model stays where it is, with all that they have not saved yet
  if (own && full !== own) return { path: await files.write(full, entry.editor.save(), replace), copy: true };
  const { written, errors } = await files.into(full, () => saveEntry(core!, entry), replace || full === own);
  if (!written.length) throw new ToolError('failed', errors[0] ?? 'The model was not saved.');
  return { path: written[0] };
}

/// Runs a task as the application's one action; what goes wrong is the assistant's to know.
async function held(app: HalvynContext, task: () => Promise<unknown>): Promise<void> {
  const ends: { error?: unknown }[] = [];
  await app.guard(() => task().then(() => ends.push({}), (error: unknown) => ends.push({ error })));
  if (!ends.length) throw new ToolError('busy', 'The person is busy in Halvyn: try again when they finish.');
  if (ends[0].error) throw ends[0].error;
}
