/// Tells the elements that the suite's applications drew from those that another program wrote: theirs carry
/// the property sets that the drawing tools write.

import { runThrough } from '../../../base/slices';
import type { IfcAPI } from '../../ifc/api';
import type { IfcFile } from '../../ifc/model';
import { lineIndex } from '../../write/line-index';
import { attributes } from '../index/attributes';
import { indexText, refsOf } from '../index/values';

const PREFIX = 'Orvane_';
const DOME = 'Orvane_Dome';

/// Sets that say something about any element, whoever drew it.
const MARKS = new Set(['Pin', 'ElementNumber', 'ElementGroup', 'DesignOption', 'Cutter', 'CutPriority', 'ReportAs', 'Phase', 'LoadBearing', 'Properties', 'Tags', 'Purchase', 'Verification', 'Development'].map((name) => PREFIX + name));

/// The line numbers of the suite's own elements.
export function orvaneIds(api: IfcAPI, mid: number): ReadonlySet<number> {
  const file = api.file(mid);
  return lineIndex(file).derive('elements of the suite', ['IFCPROPERTYSET', 'IFCRELDEFINESBYPROPERTIES'], () => runThrough(findOwn(file)));
}

/// The same search in steps, for files whose size would hold up the page.
export function* findOwn(file: IfcFile): Generator<void, ReadonlySet<number>> {
  const sets = new Map<number, string>();
  for (const id of file.ofType('IFCPROPERTYSET')) {
    yield;
    if (!mayName(file, id)) continue;
    const name = indexText(attributes(file, id)('Name')) ?? '';
    if (name.startsWith(PREFIX) && !MARKS.has(name)) sets.set(id, name);
  }
  const own = new Set<number>();
  if (!sets.size) return own;
  const domes = new Set<number>();
  for (const relation of file.ofType('IFCRELDEFINESBYPROPERTIES')) {
    yield;
    const value = attributes(file, relation);
    const names = refsOf(value('RelatingPropertyDefinition')).flatMap((set) => sets.get(set) ?? []);
    for (const name of names) for (const id of refsOf(value('RelatedObjects'))) (name === DOME ? domes : own).add(id);
  }
  // a dome's doors and windows carry no set of their kind, so that no drawn schedule lists them
  const filling = (id: number) => ['IFCDOOR', 'IFCWINDOW'].some((cls) => file.schema.isA(file.type(id) ?? '', cls));
  for (const id of domes) if (!filling(id)) own.add(id);
  return own;
}

const FIRST = PREFIX.charCodeAt(0);

/// Whether a set's bytes hold the prefix at all. Most sets of a file don't, and needn't be parsed.
function mayName(file: IfcFile, id: number): boolean {
  if (file.edits.has(id)) return true;
  const { bytes, ix } = file;
  const record = file.record(id);
  for (let at = ix.starts[record], end = ix.ends[record] - PREFIX.length; at < end; at++) {
    // a text may also be written in codes, which begin with a backslash
    if (bytes[at] === 92) return true;
    if (bytes[at] !== FIRST) continue;
    let same = 1;
    while (same < PREFIX.length && bytes[at + same] === PREFIX.charCodeAt(same)) same++;
    if (same === PREFIX.length) return true;
  }
  return false;
}
