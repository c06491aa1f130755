/// What was read from an element, kept until one of the lines that it was read from is written again. An edit asks for
/// all rooms of a storey several times, and nearly all are as they were.

import { perFile, readingOf, Readings, type Reading } from './readings';
import type { ModelWriter } from './writer';

/// `lines` gives the lines that an element's answer hangs on; what gives none is read anew each time.
export function kept<T>(read: (w: ModelWriter, id: number) => T, lines: (w: ModelWriter, id: number) => Reading | null): (w: ModelWriter, id: number) => T {
  const known = perFile((file) => new Readings<{ answer: T }>(file));
  return (w, id) => {
    const answers = known(w.file);
    const old = answers.get(id);
    if (old) return old.answer;
    const answer = read(w, id);
    const reading = lines(w, id);
    if (reading) answers.set(id, { answer }, reading);
    else answers.delete(id);
    return answer;
  };
}

/// An element's own line with one of its property sets.
export function setLines(w: ModelWriter, id: number, name: string): Reading | null {
  const set = w.defs(id).findLast(({ def }) => w.psetName(def) === name);
  return set ? readingOf(w, [set.def], 1, [id, set.rel]) : null;
}

/// An element's line with its shape, down to the corners of its outline.
export const shapeLines = (w: ModelWriter, id: number): Reading => {
  const shape = w.read.r(id, 'Representation');
  return readingOf(w, shape === undefined ? [] : [shape, ...w.bodyItemsOf(id)], 3, [id]);
};
