/*
 * Holds the reader and the writer of issues against each other: what `writeBcf` packs, `readBcf`
 * has to give back, in both versions, and once more with what the first reading kept. Two further
 * tests feed hand-made archives to the reader, one with elements of another program, one with a
 * bad GUID and broken markup.
 */
import { unzipSync } from 'fflate';
import { expect, it } from 'vitest';
import { isGuid, type BcfTopic } from './bcf';
import { readBcf } from './read';
import { writeBcf, zip } from './write';

/**
 * Padded to twelve digits, so guid(7) ends in 000000000007 and passes `isGuid`.
 */
const guid = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
/**
 * The signs `<` and `&` and the line break try the escaping; the empty type, status and author try
 * the defaults of the writer.
 */
const plain: BcfTopic = { guid: guid(1), title: 'Pipe <in> beam', description: 'Two & three\nlines', type: '', status: '', labels: ['MEP'], author: '', created: '2026-01-02T03:04:05.000Z', comments: [], viewpoints: [] };
const full: BcfTopic = {
  ...plain,
  guid: guid(2), type: 'Clash', status: 'Resolved', priority: 'High', labels: ['MEP', 'Ground floor'], assignedTo: 'ana@example.org', dueDate: '2026-02-01T00:00:00.000Z', author: 'ben@example.org', modified: '', modifiedAuthor: '',
  comments: [{ guid: guid(3), author: 'ana@example.org', date: '2026-01-03T00:00:00.000Z', text: 'Moved', modified: '', modifiedAuthor: '', viewpoint: guid(4) }],
  viewpoints: [{
    guid: guid(4),
    camera: { kind: 'perspective', viewPoint: [1, 2.5, 3], direction: [0, 1, 0], up: [0, 0, 1], fov: 60 },
    selection: ['0Zkicpwzn4Pv88LVMaNj4L'],
    visibility: { defaultVisible: false, exceptions: ['1G000D9ycG111wS0efca00'] },
    clipping: [{ location: [0, 0, 1], direction: [0, 0, 1] }],
    snapshot: new Uint8Array([0x89, 0x50, 0x4e, 0x47]),
  }],
  documents: [{ guid: guid(5), documentGuid: guid(6), url: '', description: 'Report', external: false }],
};
const file = { name: 'house.ifc', ifcProject: '24IFT$U$f8pfdjy4ly6bXh' };
const textIn = (bytes: Uint8Array, name: string) => new TextDecoder().decode(unzipSync(bytes)[name]);

it.each(['2.1', '3.0'] as const)('issues come back from version %s as they went', async (version) => {
  const bytes = await writeBcf([plain, full], file, version);
  const { topics, notes } = await readBcf(bytes);
  expect(notes).toEqual([]);
  expect(topics[0]).toMatchObject({ ...plain, type: 'Issue', status: 'Open', author: 'Halvyn' });
  // The reader adds `kept`, which `full` doesn't have, so it is taken out before the exact
  // comparison.
  const { kept, ...read } = topics[1];
  expect(read).toEqual(full);
  // and again, with what the file had beside
  const again = await readBcf(await writeBcf([topics[1], { ...plain, type: 'Request' }], file, version));
  expect(again.topics[0]).toMatchObject(full);
  // Issue and Clash come from the kept extensions of the first file, Request from the new topics,
  // which is why it stands last.
  if (version === '3.0') expect(textIn(await writeBcf([{ ...plain, type: 'Request', kept }], file, '3.0'), 'extensions.xml')).toContain('<TopicType>Issue</TopicType><TopicType>Clash</TopicType><TopicType>Request</TopicType>');
});

it('elements of other programs are kept, with the prefixes that were declared above them', async () => {
  // The prefix is declared on the root, but the element is later written without that root, so the
  // declaration has to move onto the element.
  const own = `<Markup xmlns:acme="urn:acme"><Topic Guid="${guid(7)}"><Title>T</Title><acme:Cost currency="EUR">5</acme:Cost><BimSnippet SnippetType="x"><Reference>a.xml</Reference></BimSnippet></Topic></Markup>`;
  const { topics } = await readBcf(zip({ [`${guid(7)}/markup.bcf`]: own }));
  const written = textIn(await writeBcf(topics, file), `${guid(7)}/markup.bcf`);
  expect(written).toContain('<acme:Cost currency="EUR" xmlns:acme="urn:acme">5</acme:Cost>');
  expect(written).toContain('<BimSnippet SnippetType="x"><Reference>a.xml</Reference></BimSnippet>');
});

it('a GUID that would lead out of its folder is replaced, and damaged issues are told', async () => {
  const topic = (id: string) => `<Markup><Topic Guid="${id}"><Title>T</Title></Topic></Markup>`;
  const { topics, notes } = await readBcf(zip({ 'a/markup.bcf': topic('../../evil'), 'b/markup.bcf': '<Markup><Topic', 'c/markup.bcf': topic(guid(8)) }));
  // Of three markups two give topics: the first under a derived GUID, the third under its own. The
  // second doesn't parse and leaves the one note.
  expect([topics.length, topics.every((each) => isGuid(each.guid)), notes.length]).toEqual([2, true, 1]);
  await expect(readBcf(zip({ 'a.txt': 'x' }))).rejects.toThrow('no issues');
  await expect(readBcf(new Uint8Array([1, 2, 3]))).rejects.toThrow();
});
