/// Taking lines that go out of the lines that name them.

import type { IfcFile } from '../ifc/model';
import type { StepValue } from '../ifc/types';
import { lineIndex } from './line-index';
import { removeLine, setLine } from './lines';

/// Lines that list others without owning them. One that lists nothing any more goes.
export const LISTERS = new Set(['IFCPRESENTATIONLAYERASSIGNMENT', 'IFCPRESENTATIONLAYERWITHSTYLE', 'IFCSHAPEASPECT']);

/// A list loses the lines that go, a single reference is emptied; a relationship that named one alone, or
/// nothing else, goes too. `keep` is told of every line before it changes. It gives the lines that went.
export function release(file: IfcFile, gone: ReadonlySet<number>, keep: (id: number) => void): number[] {
  const index = lineIndex(file);
  const users = new Set<number>();
  for (const id of gone) for (const user of index.users(id)) if (!gone.has(user)) users.add(user);

  const killed: number[] = [];
  for (const user of users) {
    const type = file.type(user);
    const params = file.readable(user);
    if (!type || !params) continue;
    const left = params.map((value) => without(value, gone));
    const emptied = left.some((value, i) => value === null && params[i] !== null);
    keep(user);
    if (emptied && (LISTERS.has(type) || file.schema.isA(type, 'IFCRELATIONSHIP'))) {
      removeLine(file, user);
      killed.push(user);
    } else {
      setLine(file, user, type, left);
    }
  }
  return killed;
}

/// An attribute without the lines that go; null when nothing is left of it.
function without(value: StepValue, gone: ReadonlySet<number>): StepValue {
  if (!Array.isArray(value)) return names(value, gone) ? null : value;
  const rest = value.filter((member) => !names(member, gone));
  return rest.length || !value.length ? rest : null;
}

function names(value: StepValue, ids: ReadonlySet<number>): boolean {
  return typeof value === 'object' && value !== null && 'ref' in value && ids.has(value.ref);
}
