import { describe, expect, it } from 'vitest';
import { keepFile } from '../core/kept-files';
import { undoJournal } from '../write/journal';
import { HOUSE, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { addHandoverOp, cleanDoc, docLocation, editHandoverOp, handoverCsv, handoverPackage, handoverRows, missingKinds, readHandover, removeHandoverOp, type HandoverDoc } from './handover';

const doc = (more: Partial<HandoverDoc> = {}): Partial<HandoverDoc> => ({ kind: 'warranty', title: 'Roof', date: '2026-03-07', issuer: 'Lind & Co', reference: 'W-7', location: 'https://lind.example/roof.pdf?v=2', ...more });
const file = (content: string, name = 'report.pdf') => {
  const bytes = new TextEncoder().encode(content);
  return { name, bytes: bytes.length, sha256: keepFile(bytes) };
};
const words = { kind: (kind: string) => kind, head: ['Kind'], yes: 'yes', no: 'no' };

describe.each(['IFC4', 'IFC2X3'])('handover documents in %s', (schema) => {
  const open = async () => {
    const model = await openIfc(HOUSE, schema);
    return { model, w: new ModelWriter(null, model.api, model.mid), editor: { W: null, ...model } };
  };

  it('are read as they were written, changed under their own id, and leave the project when they go', async () => {
    const { model, w, editor } = await open();
    const before = savedText(model);
    const { rel, journal } = addHandoverOp(doc())(editor);
    expect(readHandover(w)).toEqual([{ ...doc(), rel, file: null }]);
    editHandoverOp(rel, doc({ kind: 'manual', date: '', title: '' }))(editor);
    expect(readHandover(w)).toMatchObject([{ rel, kind: 'manual', title: 'roof.pdf', date: '' }]);
    expect(w.index.ofType('IFCDOCUMENTINFORMATION')).toHaveLength(1);
    removeHandoverOp(rel)(editor);
    expect([readHandover(w).length, w.index.ofType('IFCPROJECT').length, w.index.ofType('IFCDOCUMENTINFORMATION').length]).toEqual([0, 1, 0]);
    const again = await open();
    undoJournal(again.model.api, again.model.mid, addHandoverOp(doc())(again.editor).journal);
    expect(savedText(again.model)).toBe(before);
    expect(journal.created.length).toBeGreaterThan(1);
  });

  it('keep two different files of one name apart', async () => {
    const { w, editor } = await open();
    for (const content of ['one', 'two', 'one']) addHandoverOp(doc({ title: content, file: file(content) }))(editor);
    const docs = readHandover(w);
    expect(docs.map(({ location }) => location)).toEqual(['handover/report.pdf', 'handover/report (2).pdf', 'handover/report.pdf']);
    const packed = handoverPackage({ docs, name: 'house', index: '', words, ifc: new Uint8Array(1) });
    expect(Object.keys(packed)).toEqual(['README.md', 'handover-documents.csv', 'house.ifc', 'handover/report.pdf', 'handover/report (2).pdf']);
    expect(new TextDecoder().decode(packed['handover/report (2).pdf'])).toBe('two');
  });
});

it.each([
  ['', 'assets.err.doc-location'],
  ['ftp://a.example/b', 'assets.err.doc-scheme'],
  ['https://me:secret@a.example/', 'assets.err.doc-location'],
  ['C:\\docs\\a.pdf', ''],
  ['\\\\server\\share', ''],
  ['docs/a.pdf', ''],
])('the place "%s" gives "%s"', (place, key) => expect(docLocation(place)).toBe(key));

it('refuses what can’t be kept, and guards its list against formulas', () => {
  expect(() => cleanDoc(doc({ date: '2024-2-3' }))).toThrow('handover.err.date');
  expect(() => cleanDoc(doc({ kind: 'x' as never }))).toThrow('handover.err.kind');
  expect(handoverCsv([cleanDoc(doc({ title: '=1+1' }))], words)).toContain(",'=1+1,");
  expect(missingKinds([cleanDoc(doc())])).not.toContain('warranty');
});

it('lists documents as a COBie workbook has them', () => {
  const doc = { kind: 'warranty', title: 'Boiler', date: '2026-02-03', issuer: 'Lind', reference: '', file: null, rel: 'abc' } as const;
  const [kept, web] = handoverRows([{ ...doc, location: 'manuals/boiler.pdf' }, { ...doc, location: 'https://a.example/boiler.pdf' }], { kind: () => 'Warranty', facility: 'House' });
  expect(kept).toMatchObject({ Name: 'Boiler', Directory: 'manuals/', File: 'boiler.pdf', RowName: 'House', Description: 'Warranty, dated 2026-02-03, issued by Lind', Reference: 'manuals/boiler.pdf' });
  expect([web.Directory, web.File]).toEqual(['n/a', 'n/a']);
});
