/// What an outside assistant may do about classification: see what has no code, and propose some. Only the person gives
/// codes.

import type { JsonSchema } from '../../../base/json-schema';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { SYSTEM_IDS } from './classify';
import { readProjectClassification } from './classify-model';
import { candidatesFor, openProposals, readProposals, storeProposals, validate, type Proposal } from './proposals';
import { codeTables } from './tables';

/**
 * The first number is the page size when the caller names none. The second caps both the page size
 * and the number of proposals in one call.
 */
const PAGE = { start: 50, most: 500 };
const GUIDE = 'Nothing is a code until the person accepts it in Classification › Proposed. The model and its undo list did not change.';

/**
 * This text only tells the caller of the default. It is `open` below that picks the first system,
 * or refuses when the project uses none.
 */
const system: JsonSchema = { type: 'string', enum: [...SYSTEM_IDS], description: 'Default: the first system the project uses.' };
const limit: JsonSchema = { type: 'integer', minimum: 1, maximum: PAGE.most, default: PAGE.start };
/**
 * Closed on purpose at each level it is used for, so a misspelt property fails the schema, inside
 * a single proposal too.
 */
const input = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({ type: 'object', properties, required, additionalProperties: false });

/**
 * The definitions are built once, but each run asks `app.cur()` anew, so they hold no model and
 * follow the person from one model to another.
 */
export function classifyTools(app: HalvynContext): ToolDefinition[] {
  // Finds the model and the system that a call is about, or ends the call with a ToolError. The
  // list of proposals doesn't use it, because there a call without a system means all systems.
  const open = (named: unknown): { entry: ModelEntry; id: string } => {
    const entry = app.cur();
    if (!entry) throw new ToolError('not_open', 'No model is open.');
    const id = typeof named === 'string' ? named : readProjectClassification(writerOf(entry)).systems[0];
    if (!id) throw new ToolError('invalid_argument', 'The project uses no classification system: name one.');
    return { entry, id };
  };
  // A proposal as the assistant sees it: `guid` goes out as `id`, the same name that the inputs
  // use. An empty list of declined codes leaves no key at all, since spreading 0 adds nothing.
  const told = ({ guid, state, declined, ...item }: Proposal) => ({ id: guid, ...item, state, ...(declined.length && { declinedCodes: declined }) });
  // Meant to be spread into a result, so it is an empty object when the system has a table.
  // Without a table `validate` refuses each code, and this note tells why.
  const noTable = (id: string) => (codeTables().has(id) ? {} : { note: `No code table for ${id} is loaded in the app, so no codes are suggested and none can be proposed until the person loads one.` });
  return [
    {
      name: 'classify_candidates',
      title: 'See what needs a code',
      description: 'Elements that have no code in a classification system and none proposed, page by page. With `words`, also codes of the table that fit them.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ system, elements: { type: 'array', items: { type: 'string' }, maxItems: 5000, description: 'GlobalIds to look at; all elements without it.' }, words: { type: 'string', maxLength: 200 }, limit, after: { type: 'integer', minimum: 0, default: 0 } }),
      run({ system: named, elements, words, limit: most, after }) {
        const { entry, id } = open(named);
        const w = writerOf(entry);
        // A GlobalId that names no product drops out silently here, so the total counts only what
        // was found. Without a list, the elements are all those that the model holds a class for.
        const ids = Array.isArray(elements) ? elements.flatMap((guid) => w.productByGuid(String(guid)) ?? []) : [...entry.model.classOf.keys()];
        // Text that is blank gives an empty list of codes, while leaving `words` out gives no
        // `codes` key. The search stops at its own limit of 30, whatever page size was asked for.
        const codes = typeof words === 'string' ? codeTables().search(id, words).map(({ code, title }) => ({ code, title })) : undefined;
        // With 120 elements left and the default page, `after` 0 gives `next` 50, then 100. The
        // third page has no `next`, since 100 + 50 is not below 120.
        return { untrusted: true, system: id, ...candidatesFor(w, { system: id, elements: ids, limit: Number(most ?? PAGE.start), after: Number(after) || 0 }), ...(codes && { codes }), ...noTable(id) };
      },
    },
    {
      name: 'classify_propose',
      title: 'Propose codes',
      description: 'Proposes codes for elements, each with its reason. The person accepts or declines them.',
      group: 'edit',
      kind: 'show',
      dryRun: true,
      inputSchema: input({ system, proposals: { type: 'array', minItems: 1, maxItems: PAGE.most, items: input({ id: { type: 'string', description: 'GlobalId' }, code: { type: 'string' }, reason: { type: 'string', maxLength: 200 } }, ['id', 'code']) } }, ['proposals']),
      run({ system: named, proposals }, { preview, client }) {
        const { entry, id } = open(named);
        // Proposals are judged one by one, so a bad one doesn't hold back the others. The codes
        // and titles that come out are those of the table, not as the caller spelt them.
        const { ok, refused } = validate(writerOf(entry), proposals as unknown[], { system: id, tables: codeTables(), by: client ?? 'assistant', at: new Date().toISOString() });
        const taken = ok.map(({ guid, code, title, replaces }) => ({ id: guid, code, title, ...(replaces && { replaced: replaces }) }));
        // A preview has to return before the run below, which is the first thing here that writes.
        if (preview) return { preview: true, system: id, taken, refused, note: 'Nothing was stored.', ...(ok.length ? {} : noTable(id)) };
        let waiting = 0;
        // The callback gives back nothing, so the count leaves it through `waiting`. When all were
        // refused there is nothing to write, and the count is just read.
        if (ok.length) writerOf(entry).run((w) => void (waiting = storeProposals(w, ok)));
        else waiting = openProposals(writerOf(entry)).length;
        if (ok.length) app.status(app.t('classify.proposed.new', { n: waiting }), false, true);
        app.properties.refresh();
        return { system: id, taken, refused, open: waiting, note: GUIDE, ...(ok.length ? {} : noTable(id)) };
      },
    },
    {
      name: 'classify_proposals_list',
      title: 'See the proposed codes',
      description: 'The proposals that wait for the person, and those that were declined.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ system, state: { type: 'string', enum: ['open', 'declined'] }, limit }),
      // Reads the current model itself instead of calling `open`, so that a project with no system
      // can still be listed.
      run({ system: named, state, limit: most }) {
        const entry = app.cur();
        if (!entry) throw new ToolError('not_open', 'No model is open.');
        const w = writerOf(entry);
        const items = readProposals(w);
        // The set compares objects, not keys. It must therefore be made from the same `items`
        // array: a second reading would give equal but different objects, and nothing would count
        // as waiting.
        const waiting = new Set(openProposals(w, undefined, items));
        // Without a state both kinds are listed. An open proposal whose element has got a code
        // meanwhile, or is gone, is in neither, though it is still stored.
        const picked = items.filter((item) => (named === undefined || item.system === named) && (item.state === 'declined' ? state !== 'open' : state !== 'declined' && waiting.has(item)));
        const having = (each: Proposal['state']) => picked.filter((item) => item.state === each).length;
        // The counts are taken before the cut: of 80 proposals, the default page lists 50 and
        // still says 80.
        return { untrusted: true, total: picked.length, open: having('open'), declined: having('declined'), proposals: picked.slice(0, Number(most ?? PAGE.start)).map(told) };
      },
    },
  ];
}
