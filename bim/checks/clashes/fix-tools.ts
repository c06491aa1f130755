/// What outside assistants may do while the person looks through fixes: read what one discipline has to settle, and
/// propose changes of their own. These are tried like the built-in ones, and only the person accepts any.

import { addProposal, askAssistants, brief, DISCIPLINES } from '../../../engines/clashfix';
import type { JsonSchema } from '../../../base/json-schema';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { Review } from './fix';

const MOST_POINTS = 40; // of a run's path
const FAR = 100_000; // mm
const length: JsonSchema = { type: 'number', minimum: -FAR, maximum: FAR, description: 'mm' };
/**
 * Unknown properties are refused by the schema, so a field must be listed here before an assistant
 * can send it.
 */
const input = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({ type: 'object', properties, required, additionalProperties: false });
const discipline: JsonSchema = { type: 'string', enum: DISCIPLINES.map(({ id }) => id) };
/**
 * One flat shape serves all six operations. Only `op` and `element` are required, so a crossover
 * without its `leg` still fits this schema; what each operation needs has to be checked where it
 * is tried.
 */
const action = input(
  {
    op: { type: 'string', enum: ['shift', 'crossover', 'resize', 'move_column', 'move_wall', 'opening'] },
    element: { type: 'string' },
    by: { type: 'array', items: length, minItems: 3, maxItems: 3, description: 'For shift, move_column and move_wall.' },
    leg: { type: 'integer', minimum: 0, description: 'For crossover: which leg of the path, from 0.' },
    from: length, to: length, dz: length, w: length, h: length,
    around: { type: 'string', description: 'For opening: the element that goes through.' },
    gap: length,
  },
  ['op', 'element'],
);

type Reviewed = Pick<Review, 'model' | 'result'>;

/**
 * `current` is asked again on each run, so the tools can be registered once and follow the review
 * as it opens and closes. `changed` is called after proposals went into the real list.
 */
export function fixTools(current: () => Reviewed | null, changed: () => void): ToolDefinition[] {
  // Gives the review or throws, so both tools stop here when nothing is open.
  const open = (): Reviewed => current() ?? (() => {
    throw new ToolError('not_open', 'The person is not looking through fixes now.');
  })();
  // A path of 40 points goes out whole. One of 41 is cut to 40 and marked with `pathCut`, so the
  // assistant knows that there is more. The cut is made on a copy, not on the model's element.
  const shown = <T extends { path: readonly unknown[] | null }>(element: T) => (element.path && element.path.length > MOST_POINTS ? { ...element, path: element.path.slice(0, MOST_POINTS), pathCut: true } : element);
  return [
    {
      name: 'clash_fix_brief',
      title: 'See the clashes of a discipline',
      description: 'The clashes that touch elements of one discipline, with what it may change and how far. Lengths are millimetres, z is up.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ discipline }, ['discipline']),
      run({ discipline: id }) {
        const { model, result } = open();
        const told = brief(model, result, String(id));
        // The spread comes first so that the shortened clashes replace the full ones.
        return { untrusted: true, ...told, clashes: told.clashes.map(({ mine, other, ...clash }) => ({ ...clash, mine: mine.map(shown), other: other.map(shown) })) };
      },
    },
    {
      name: 'clash_fix_propose',
      title: 'Propose fixes',
      description: 'Proposes changes of a discipline’s own elements that settle clashes. Each is tried on a copy; the person sees those that work and decides.',
      group: 'edit',
      kind: 'show',
      dryRun: true,
      inputSchema: input({ discipline, proposals: { type: 'array', minItems: 1, maxItems: 50, items: input({ clash: { type: 'string' }, why: { type: 'string', maxLength: 400 }, actions: { type: 'array', minItems: 1, maxItems: 6, items: action } }, ['clash', 'actions']) } }, ['discipline', 'proposals']),
      // As this is async, a closed review shows as a rejected promise, where the brief above
      // throws at once.
      async run({ discipline: id, proposals }, { preview, client }) {
        const { model, result } = open();
        // a preview leaves the person's list alone
        const into = preview ? { ...result, items: result.items.map((item) => ({ ...item, proposals: [...item.proposals], refused: [...item.refused] })) } : result;
        // The proposals are already here, so the callback just hands them over. The discipline
        // named in the call is the only one asked.
        const given = await askAssistants(model, into, () => proposals, { disciplines: [String(id)] });
        // Each proposal is judged and added to `into`, the copy or the real list. `client` is set
        // after the spread, so the name comes from the call's context and not from the proposal.
        const judged = given.map(({ title: _, ...each }) => addProposal(into, model, { ...each, client: client ?? null }));
        if (!preview) changed();
        // `refused` is left out when there is nothing to tell, instead of being sent empty.
        return { proposals: judged.map(({ clash, ok, resolved, newClashes, breaks, cost, refused }) => ({ clash, ok, resolved, newClashes, breaks, cost, ...(refused && { refused }) })), note: 'Nothing changes before the person accepts it.' };
      },
    },
  ];
}
