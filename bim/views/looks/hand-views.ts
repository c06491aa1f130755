/// Which views of a project are drawn by hand. What doesn't read counts as nothing there, so the context is always whole.

import { readLevels } from '../../model/levels';
import type { ModelWriter } from '../../write/writer';
import { parseViewKey } from '../keys';
import { readCallouts } from '../records/callouts';
import { annotationKey, readCopies } from '../records/copies';
import type { Hand } from '../records/hands';
import { readPlanViews } from '../records/plan-views';
import { readTemplates } from '../records/templates';
import { readViewHands, type HandContext } from './pens';

export interface ProjectHands extends HandContext {
  isCallout(key: string): boolean;
  any: boolean; // some view or template has a hand
}

/**
 * Reads everything once and answers from that, so a context does not follow later changes to the
 * model; make a new one after a write.
 */
export function handContext(w: ModelWriter): ProjectHands {
  // Each reader has its own guard, so one that throws empties its own part and leaves the others.
  const read = <T>(reader: () => T, missing: T): T => {
    try {
      return reader();
    } catch {
      return missing;
    }
  };
  const hands = read(() => readViewHands(w), new Map<string, Hand>());
  const [callouts, templates, copies] = [read(() => readCallouts(w), []), read(() => readTemplates(w), []), read(() => readCopies(w), [])];
  const levels = read(() => readLevels(w), []);
  const plans = read(() => readPlanViews(w, 'plan', levels), new Map());
  const copyOf = (key: string) => copies.find(({ id }) => `callout:${id}` === key);
  return {
    hands, callouts, templates,
    // A copy answers with the key that `annotationKey` finds for it, any other view with its own.
    alias: (key) => (copyOf(key) ? annotationKey(copies, parseViewKey(key)!.ref) : key),
    templateOf(key) {
      const range = copyOf(key)?.range;
      // A copy with a range goes by that alone: without a template there the answer is empty, and
      // no plan is asked.
      if (range) return 'template' in range ? range.template : '';
      const view = parseViewKey(key);
      // The key of a plan names its level by GUID, but the plan records are looked up by the
      // level's id, hence the way through the levels.
      const level = view?.kind === 'plan' ? levels.find(({ guid }) => guid === view.ref) : undefined;
      return (level && plans.get(level.id)?.template) ?? '';
    },
    isCallout: (key) => callouts.some(({ id }) => `callout:${id}` === key),
    any: hands.size > 0 || templates.some(({ hand }) => !!hand),
  };
}
