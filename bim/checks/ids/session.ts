/// The IDS of the active model and what the open models come to by it. It follows the model: what stands in the file
/// counts, also after an undo, and every change is checked again.

import { runInSlices } from '../../../base/slices';
import { readIds, type IdsDocument } from '../../../formats/ids/ids';
import type { GivenProblem } from '../../../shell/problems/problems';
import { commit } from '../../core/commit';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { nextTurn } from '../../ifc/api';
import { IdsChecker, type FailedFacet, type Failure, type IdsResult, type SpecResult } from './check';
import { digest, getText, idsRefOp, putText, readIdsRef, type IdsRef } from './record';

export interface ModelFailure extends Failure {
  entry: ModelEntry;
  /**
   * The model's keyBase plus the element's id, so that equal ids in two open models stay apart.
   */
  key: number;
}
export interface ModelsSpec extends SpecResult {
  failures: ModelFailure[];
}
export interface ModelsResult {
  specs: ModelsSpec[];
  counts: IdsResult['counts'];
}

const EMBED = 'halvyn.ids.embed';
const MOST_PROBLEMS = 1000;

export type IdsSession = ReturnType<typeof idsSession>;

export function idsSession(app: HalvynContext) {
  const { t } = app;
  let document: IdsDocument | null = null;
  let record: IdsRef | null = null;
  let text = '';
  let missing: IdsRef | null = null; // its text is neither in the model nor here
  let result: ModelsResult | null = null;
  // A count and not a flag: if two rechecks overlap, the first to finish must not end the busy
  // state of the other.
  let busy = 0;
  let seen = ''; // digest that the model had when it was last looked at
  // Raised whenever another IDS is taken up, so that a slower follow can tell after its waits that
  // it has been overtaken.
  let generation = 0;
  let checkers = new Map<ModelEntry, IdsChecker>();
  const listeners = new Set<() => void>();
  const changed = () => listeners.forEach((listener) => listener());

  // Document, record and text change together here. The result and the checkers belong to the old
  // document and go with it.
  const use = (next: { document: IdsDocument; record: IdsRef; text: string } | null) => {
    document = next?.document ?? null;
    record = next?.record ?? null;
    text = next?.text ?? '';
    result = null;
    checkers = new Map();
  };

  // ---- checking

  const check = async (): Promise<ModelsResult | null> => {
    // The document may be replaced while the slices run. The one asked for is held here and
    // compared after each model; if it differs, the half-made result is dropped and null returned.
    const asked = document;
    if (!asked) return null;
    // Each specification starts as skipped and stays so unless at least one model's checker did
    // not skip it.
    const specs = asked.specifications.map(({ index, name, identifier }): ModelsSpec => ({ index, name, identifier, status: 'skipped', applicable: 0, failures: [] }));
    for (const entry of [...app.models]) {
      const file = entry.ifc.api.file(entry.ifc.mid);
      let checker = checkers.get(entry);
      // A checker is kept from run to run so that it can reuse its earlier judgements, but only
      // for the same file object; another one needs a new checker.
      if (checker?.file !== file) checkers.set(entry, (checker = new IdsChecker(file, asked)));
      const own = await runInSlices(checker.run(), nextTurn);
      if (document !== asked) return null;
      own.specs.forEach(({ status, applicable, failures }, at) => {
        const spec = specs[at];
        if (status === 'skipped') return;
        // Only provisional. A model's own pass or fail is not taken over, because whether enough
        // elements exist is decided over all models together.
        spec.status = 'pass';
        spec.applicable += applicable;
        for (const failure of failures) spec.failures.push({ ...failure, entry, key: entry.model.keyBase + failure.id });
      });
    }
    for (const entry of checkers.keys()) if (!app.models.includes(entry)) checkers.delete(entry);
    // Fails for any failure, or when a required specification applies to nothing in any model.
    // With 0 roofs in one model and 3 faultless ones in another, applicable is 3 and it passes,
    // though the first model alone would fail.
    for (const spec of specs) if (spec.status === 'pass' && (spec.failures.length || (!spec.applicable && asked.specifications[spec.index].cardinality === 'required'))) spec.status = 'fail';
    const having = (status: SpecResult['status']) => specs.filter((spec) => spec.status === status).length;
    // Counts elements, not failures: a wall that fails two specifications has one key and counts
    // once.
    const elements = new Set(specs.flatMap(({ failures }) => failures.map(({ key }) => key))).size;
    return { specs, counts: { specs: specs.length, pass: having('pass'), fail: having('fail'), skipped: having('skipped'), elements } };
  };

  const why = ({ code, found, text: asked }: FailedFacet) => t('ids.fails', { asked, why: t(`ids.code.${code}`, { found: found.join(', ') }) });
  const problems = (): GivenProblem[] => {
    // Without its text nothing can be checked, so this one warning stands in place of all results.
    if (missing) return [{ id: 'missing', code: 'ids.missing', severity: 'warning', text: t('ids.missing', { name: missing.name || missing.title }) }];
    const all = (result?.specs ?? []).flatMap(({ index, name, identifier, failures, status }): GivenProblem[] => {
      const called = name || identifier || `#${index + 1}`;
      if (status === 'fail' && !failures.length) return [{ id: `${index}`, code: 'ids.none', severity: 'warning', text: t('ids.none', { name: called }) }];
      // The id is built from the specification and the element's guid, or its key where the guid
      // is empty, and so stays the same from run to run for the same failure.
      return failures.map(({ guid, key, facets }) => ({ id: `${index}:${guid || key}`, code: 'ids.fail', severity: 'warning', text: `${called}: ${facets.map(why).join(' · ')}`, about: [{ kind: 'element', id: guid, label: app.nameOf(key) }] }));
    });
    // With 1200 problems the first 1000 are listed, followed by a note that says 200 more.
    return all.length > MOST_PROBLEMS ? [...all.slice(0, MOST_PROBLEMS), { id: 'more', code: 'ids.more', severity: 'note', text: t('ids.more', { n: all.length - MOST_PROBLEMS }) }] : all;
  };
  const source = app.problems.source({
    id: 'halvyn.ids',
    kind: 'check',
    label: t('ids.source'),
    debounceMs: 120,
    budgetMs: 150,
    async run() {
      if (!missing && document) {
        const next = await check();
        // Null means that the document changed during the check; the older result is left alone
        // and listeners are not called.
        if (!next) return null;
        result = next;
        changed();
      }
      return problems();
    },
    summary: () => (result ? t('ids.summary', { pass: result.counts.pass, n: result.counts.specs }) : ''),
  });
  const recheck = async () => {
    busy++;
    changed();
    try {
      await source.recheck();
      if (result && document) app.status(t('ids.done', { title: document.info.title || record?.name || '', pass: result.counts.pass, n: result.counts.specs }), false, true);
    } finally {
      busy--;
      changed();
    }
  };

  // ---- the model's IDS

  const embeds = () => localStorage.getItem(EMBED) === 'yes';
  const remember = async (ref: IdsRef | null): Promise<boolean> => {
    const entry = app.cur();
    // A linked model is not written to. False tells the caller that the record did not get into
    // the model.
    if (!entry || entry.link) return false;
    const { problem } = await commit(app, idsRefOp(ref), { label: t('ids.title'), verb: ref ? 'ids.verb.set' : 'ids.verb.removed' });
    if (problem) app.status(problem, true);
    return !problem;
  };
  /// Makes a text the model's IDS and checks by it. It throws for what is none.
  const load = async (given: string, name: string) => {
    // Comes first because it throws for a text that is no IDS, at a point where nothing has been
    // changed yet.
    const next = readIds(given);
    const hash = digest(given);
    const ref: IdsRef = { name, hash, title: next.info.title, version: next.info.version };
    await putText(given);
    // Makes a follow that is still waiting for a text give up, or it would put its older IDS over
    // this one.
    generation++;
    missing = null;
    const before = seen;
    // Set before the model is written, so that a follow set off by that edit finds the digest
    // already known and doesn't load the text again. If writing fails, the old digest is put back:
    // the model still carries that one, and follow then leaves the loaded document in place.
    seen = hash;
    use({ document: next, record: ref, text: given });
    // a model that can't be written is checked all the same
    if (!(await remember({ ...ref, ...(embeds() && { text: given }) }))) seen = before;
    await recheck();
  };
  const remove = async () => {
    if (!(await remember(null))) return;
    await follow();
  };

  // Brings the session in line with the record in the active model. Only a digest other than the
  // last one seen leads to a new document; otherwise the present one is just checked again, since
  // an edit may have changed the outcome.
  const follow = async () => {
    const entry = app.cur();
    let ref: IdsRef | null = null;
    try {
      ref = entry && readIdsRef(writerOf(entry));
    } catch {
      // a model that is being closed
    }
    const hash = ref?.hash ?? '';
    if (hash !== seen) {
      seen = hash;
      const mine = ++generation;
      let found: string | null = null;
      if (ref) {
        // the digest that a file claims may not be that of its text
        if (ref.text) await putText(ref.text);
        found = ref.text ?? (await getText(ref.hash));
        if (mine !== generation) return;
      }
      missing = ref && found === null ? ref : null;
      // Emptied first, so that a text that can't be read leaves no document behind, only the
      // missing record.
      use(null);
      if (ref && found !== null) {
        try {
          use({ document: readIds(found), record: ref, text: found });
        } catch (error) {
          missing = ref;
          app.status(t('ids.err.read', { msg: wordsOf(error) }), true);
        }
      }
      if (!ref) source.clear();
    }
    if (document || missing) source.invalidate();
    changed();
  };
  app.on('edit', () => void follow());
  app.on('active', () => void follow());
  app.on('models', () => {
    if (document) source.invalidate();
  });
  void follow();

  // Getters, because these variables are assigned anew over time; plain properties would keep the
  // values from the start.
  return {
    get document() {
      return document;
    },
    get record() {
      return record;
    },
    get text() {
      return text;
    },
    get missing() {
      return missing;
    },
    get result() {
      return result;
    },
    get busy() {
      return busy > 0;
    },
    get embeds() {
      return embeds();
    },
    /// Also writes or clears the text that the model has now.
    async embed(on: boolean) {
      localStorage.setItem(EMBED, on ? 'yes' : 'no');
      // Undefined when switched off, which idsRefOp writes as an empty text and so clears the one
      // in the model.
      if (record) await remember({ ...record, text: on ? text : undefined });
    },
    load, remove, recheck,
    onChange(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
