/// Clash results and rule sets in the model: two property sets on its project. What a newer version or a damaged
/// file left there reads as nothing, and isn't written over.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { listOf, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { cleanResult, type Hit, type Result } from './results';
import { cleanRuleSets, type RuleSet } from './rules';

/**
 * Keeps results and rule sets as JSON text in properties of the first project, each set with a
 * format mark beside it. Hits are packed into rows without field names and rebuilt from the column
 * list stored with them. Reading goes by the mark and passes what it parses through the cleaners.
 * Saving packs and measures first, then, inside the operation, checks every set it is about to
 * write before it writes one.
 */
const RESULTS = { set: 'Orvane_ClashResults', format: 'orvane-clash-results 1', property: 'Result' };
const RULES = { set: 'Orvane_ClashRules', format: 'orvane-clash-rules 1', property: 'Sets' };
const MOST = 4_000_000; // characters of a packed result

/// A hit as a row; its id follows from the first two.
const COLUMNS = ['ga', 'gb', 'na', 'nb', 'ca', 'cb', 'level', 'pt', 'depth', 'kind', 'state', 'since', 'approved', 'by', 'at', 'note', 'was', 'resolvedAt', 'set'] as const;

/**
 * Nulls at the end of a row are dropped, those in between stay to hold their place. A hit with
 * nothing after `state` takes 11 values instead of 19.
 */
export function pack(result: Result): string {
  const row = (hit: Hit) => {
    const values: unknown[] = COLUMNS.map((name) => hit[name] ?? null);
    while (values.at(-1) === null) values.pop();
    return values;
  };
  return JSON.stringify({ ...result, columns: COLUMNS, hits: result.hits.map(row), resolved: result.resolved.map(row) });
}

export function unpack(text: string): Result | null {
  const given = parsed(text);
  if (typeof given !== 'object' || given === null) return null;
  const { columns, hits, resolved, ...rest } = recordOf(given);
  const names = listOf(columns).map(String);
  // Values are matched to the column names stored in the text, not to COLUMNS, so text packed with
  // another column order still reads correctly. Nulls and values beyond the last name leave no
  // field behind. The id is put together last, from `ga` and `gb`, and wins over a stored one.
  const records = (rows: unknown) =>
    listOf(rows).map((row) => {
      const hit = Object.fromEntries(listOf(row).flatMap((value, at) => (value === null || !names[at] ? [] : [[names[at], value]])));
      return { ...hit, id: `${hit.ga}|${hit.gb}` };
    });
  return cleanResult({ ...rest, hits: records(hits), resolved: records(resolved) });
}

type Stored = Record<string, unknown> | null;

function stored(w: ModelWriter, { set }: { set: string }): Stored {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? null : w.readPset(project, set);
}

const textOf = (values: Stored, name: string): string => (typeof values?.[name] === 'string' ? values[name] : '');

/// All that is kept, as text: whether it changed is told by comparing.
export const storedText = (w: ModelWriter): string => {
  const [results, rules] = [stored(w, RESULTS), stored(w, RULES)];
  return [textOf(results, 'Result'), textOf(rules, 'Sets'), textOf(rules, 'Active')].join('\n');
};

export function readResult(w: ModelWriter): Result | null {
  const values = stored(w, RESULTS);
  // The mark has to match exactly before the text is parsed at all.
  return textOf(values, 'Format') === RESULTS.format ? unpack(textOf(values, 'Result')) : null;
}

export function readRules(w: ModelWriter): { sets: RuleSet[]; active: string } {
  const values = stored(w, RULES);
  // Only the sets depend on the format mark; the active name is read whatever the mark says.
  return { sets: textOf(values, 'Format') === RULES.format ? cleanRuleSets(parsed(textOf(values, 'Sets'))) : [], active: textOf(values, 'Active') };
}

export interface Saved {
  result?: Result;
  rules?: readonly RuleSet[];
  active?: string; // empty for none
}

export function saveOp({ result, rules, active }: Saved) {
  const packed = result && pack(result);
  // Measured before an operation exists, so a result that is too long never gets as far as the
  // model.
  if (packed && packed.length > MOST) return refuse('clash.save.toobig');
  const sets = rules && JSON.stringify(cleanRuleSets(rules));
  return op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('views.err.noproject');
    // Both places are looked at before either is written, so foreign content in one can't leave a
    // save half done. A place that this save doesn't touch isn't checked, and one without text
    // passes.
    for (const [place, wanted] of [[RESULTS, packed !== undefined], [RULES, sets !== undefined || active !== undefined]] as const) {
      const values = wanted ? stored(w, place) : null;
      const [text, format] = [textOf(values, place.property), textOf(values, 'Format')];
      if (text && (format !== place.format || parsed(text) === undefined)) refuse('clash.save.foreign');
    }
    if (packed !== undefined) w.upsertPset(project, RESULTS.set, [['Format', 'IFCLABEL', RESULTS.format], ['Result', 'IFCTEXT', packed]]);
    // Sets and active name can be saved apart. The tests are against undefined, so an empty name
    // is still written and clears the choice.
    if (sets !== undefined || active !== undefined) {
      w.upsertPset(project, RULES.set, [
        ['Format', 'IFCLABEL', RULES.format],
        ...(sets === undefined ? [] : [['Sets', 'IFCTEXT', sets] as const]),
        ...(active === undefined ? [] : [['Active', 'IFCLABEL', active] as const]),
      ]);
    }
    return { id: project, ids: [] };
  });
}
