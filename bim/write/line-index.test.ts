/*
 * Checks the line index against files small enough to reason about and against itself. The
 * broadest test edits a model at length and compares the index that followed along with one built
 * anew from the saved bytes. The others pin down single promises: what counts as a reference, how
 * differently written texts are found, that building gives way in between, and how far back the
 * log of changes reaches.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { IfcFile } from '../ifc/model';
import { IfcEditor } from '../model/editor';
import { randomEdit } from '../model/random-edits';
import { lineIndex, prepareLineIndex } from './line-index';
import { setLine } from './lines';
import { guid, HOUSE, ifcText, openIfc } from './sample-model';

/// What an index knows, in a form that can be compared.
function answers(file: IfcFile) {
  const index = lineIndex(file);
  const ids = file.ids().sort((a, b) => a - b);
  // Copied before sorting, so that the index's own lists keep their order. Sorting is needed
  // because the index lists untouched lines before written ones, while a file read anew has no
  // written ones.
  const sorted = (list: readonly number[] = []) => [...list].sort((a, b) => a - b);
  return {
    users: ids.map((id) => [id, index.users(id)]),
    guids: ids.flatMap((id) => {
      const text = file.attr(id, 'GlobalId');
      return typeof text === 'string' ? [[text, index.withGuid(text)]] : [];
    }),
    walls: sorted(index.ofType('IFCWALL')),
    sets: sorted(index.withText('IFCPROPERTYSET', 'Name', 'Own')),
    defines: [...file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects')].map(([id, list]) => [id, sorted(list)]).sort(),
    refs: ids.map((id) => [id, sorted(file.refIndex().get(id))]),
  };
}

test('after any edits and undos the indexes answer as new ones would', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const file = api.file(mid);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const check = () => expect(answers(file)).toEqual(answers(new IfcFile(file.save())));
  // Asking before the first edit builds the scanned parts and registers the name lookup, so the
  // later answers depend on following each write.
  check();
  for (let i = 0; i < 120; i++) {
    try {
      editor.modelChange(randomEdit(i));
    } catch {
      // refused on purpose
    }
    if (i % 7 === 0) editor.undo();
    // Multiples of 21 are multiples of 7 too, so each redo comes straight after an undo.
    if (i % 21 === 0) editor.redo();
    if (i % 10 === 0) check();
  }
  while (editor.undo());
  check();
});

test('references count where they stand as such, not in texts, comments and binaries', async () => {
  const { api, mid } = await openIfc(`
    #1=IFCPERSON('#2','it''s #2',$,$,$,$,$,$);
    #2=IFCCARTESIANPOINT((0.,0.));
    #3=IFCVERTEXPOINT(/* #1 */#2);
    #900000000=IFCPOLYLINE((#2,#2));`);
  const index = lineIndex(api.file(mid));
  expect([index.users(1), index.users(2)]).toEqual([[], [3, 900000000]]);
});

test('GlobalIds are found however they are written, twice when they stand twice', () => {
  const text = ifcText(
    `#1=IFCWALL('${guid('a')}',$,$,$,$,$,$,$,$);
     #2=IFCWALL( '${guid('a')}',$,$,$,$,$,$,$,$);
     #3=IFCWALL('\\X2\\00E4\\X0\\',$,$,$,$,$,$,$,$);
     #4=IFCWALL($,$,$,$,$,$,$,$,$);`,
    'IFC4',
  );
  const index = lineIndex(new IfcFile(new TextEncoder().encode(text)));
  // The second wall has a space before its quote and the third an escape for ä; neither passes as
  // plain bytes, so both reach the lookup through the parser.
  expect([index.withGuid(guid('a')), index.withGuid('ä'), index.withGuid('')]).toEqual([[1, 2], [3], []]);
});

test('the index of a large file is built while the page stays answerable', async () => {
  const points = Array.from({ length: 30_000 }, (_, i) => `#${i + 2}=IFCVERTEXPOINT(#1);`).join('\n');
  const { api, mid } = await openIfc(`#1=IFCCARTESIANPOINT((0.,0.));\n${points}`);
  let turns = 0;
  await prepareLineIndex(api.file(mid), async () => turns++, 0);
  // Each walk over the 30,001 records yields once per 1,024 of them, 29 times in all, and the
  // references alone take two walks.
  expect(turns).toBeGreaterThan(20);
  expect(lineIndex(api.file(mid)).users(1)).toHaveLength(30_000);
});

test('it tells which lines were written since a version, until that is too long ago', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const file = api.file(mid);
  const index = lineIndex(file);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const [wall, other] = file.ofType('IFCWALL', true);
  const before = file.version;
  editor.setAttribute(wall, 'Name', 'One');
  const between = file.version;
  editor.setAttribute(other, 'Name', 'Two');
  // Only writes after the given version count, so the version taken between the two edits leaves
  // out the first wall.
  expect([before, between, file.version].map((version) => [...index.changedSince(version)!].sort((a, b) => a - b))).toEqual([[wall, other], [other], []]);
  const undone = file.version;
  editor.undo();
  expect([...index.changedSince(undone)!]).toEqual([other]);

  // The index is not told of this removal. It notices the changed version at the next question,
  // empties its log and can no longer answer for earlier versions.
  file.remove(other); // by another road
  expect(index.changedSince(undone)).toBeNull();
  const late = file.version;
  // Enough to pass the 40,000 entries at which the log is cut back to its newest 20,000. The
  // version in `late` then lies before what is remembered, while the last ten are still known.
  for (let i = 0; i < 50_000; i++) setLine(file, wall, 'IFCWALL', [...file.params(wall)!]);
  expect(index.changedSince(late)).toBeNull();
  expect([...index.changedSince(file.version - 10)!]).toEqual([wall]);
});

test('lines are found by a text however it and what stands before it are written', async () => {
  // Far beyond the 1,000 characters that are put together from bytes in one call, so this name has
  // to come from the parser.
  const long = 'x'.repeat(200_000);
  const { api, mid } = await openIfc(`
    #1=IFCPROPERTYSET('it''s, (1)',#9, 'Own',$,());
    #2=IFCPROPERTYSET($,/* , */$,'Own',$,());
    #3=IFCPROPERTYSET($,$,'\\X2\\00E4\\X0\\',$,());
    #4=IFCPROPERTYSET($,$,$,'Own',());
    #5=IFCPROPERTYSET($,$,'${long}',$,());
    #6=IFCPROPERTYSET($,$,'it''s',$,());`);
  const named = (text: string) => lineIndex(api.file(mid)).withText('IFCPROPERTYSET', 'Name', text);
  // In the first set a comma and a bracket inside a text must not shift the count of attributes,
  // and in the second a comma inside a comment. The fourth has 'Own' one place after Name and so
  // must stay out.
  expect([named('Own'), named('ä'), named(long), named("it's"), named('')]).toEqual([[1, 2], [3], [5], [6], []]);
});
