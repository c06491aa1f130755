/*
 * Checks how looks of linked models are stored per view, read back and turned into line widths and
 * transparency. The first group works on a sample model: operations are applied to a handle, and
 * the looks are then read from the model again. The tests after it need no model and call the
 * deriving functions directly. Together they pin down which look wins, what is refused, and what
 * is skipped when stored data is damaged.
 */
import { describe, expect, test } from 'vitest';
import { op } from '../write/operation';
import { HOUSE, openIfc } from '../write/sample-model';
import * as W from '../ifc/engine';
import { ModelWriter } from '../write/writer';
import { cleanLook } from './link-look';
import { kindOfClass, lookFor, readLinkLooks, seeThroughOf, setLinkLook, widthOf } from './link-looks';
import { addLink, readLinks, removeLink } from './model-links';

const pale = cleanLook({ style: 'pale' })!;

async function model() {
  const { api, mid } = await openIfc(HOUSE);
  const handle = { W, api, mid };
  // A new writer for each reading, so that the result comes from the model and not from anything
  // an earlier writer may have kept.
  const reader = () => new ModelWriter(W, api, mid);
  return { handle, reader, looks: () => readLinkLooks(reader()) };
}

describe('looks of links in single views', () => {
  test('one view has its own look, the others that of the link', async () => {
    const { handle, reader, looks } = await model();
    // The colour is given in capitals on purpose: it is expected back in lower case.
    addLink({ name: 'a.ifc', look: { style: 'color', color: '#FF0000' } })(handle);
    setLinkLook('plan:ground', 'link-1', pale)(handle);
    const [link] = readLinks(reader());
    expect([lookFor(link, 'plan:ground', looks()).style, lookFor(link, 'plan:upper', looks()).color]).toEqual(['pale', '#ff0000']);
    setLinkLook('plan:ground', 'link-1', null)(handle);
    // Taking away the only look of a view must leave no entry for that view, not an empty one.
    expect(looks().size).toBe(0);
  });

  test('a new link does not look like a removed one of the same number', async () => {
    const { handle, looks } = await model();
    addLink({ name: 'a.ifc' })(handle);
    setLinkLook('3d', 'link-1', { ...pale, show: false })(handle);
    removeLink('link-1')(handle);
    // The number is given out again, which is the very case in which a look left behind would show
    // on the wrong file.
    expect(addLink({ name: 'b.ifc' })(handle).link).toBe('link-1');
    expect(looks().size).toBe(0);
  });

  // Each row breaks one of the three rules and keeps the other two: a view that can have no look,
  // an identifier of the wrong form, a look that is no record.
  test.each([
    ['schedule', 'link-1', pale, 'model.err.look.view'],
    ['3d', 'other', pale, 'model.err.link.none'],
    ['3d', 'link-1', 'red', 'model.err.look.value'],
  ])('%s, %s, %j is refused', async (view, link, look, key) => {
    const { handle } = await model();
    expect(() => setLinkLook(view, link, look as never)(handle)).toThrow(expect.objectContaining({ key }));
  });

  test('damaged rows are left out', async () => {
    const { handle, looks } = await model();
    op((w) => {
      // Each row is damaged in its own way: text that is no JSON, a foreign format, then a sound
      // row with a bad identifier and a look that is a number. Only "link-3" survives, as an empty
      // record is filled with defaults.
      const rows = { '3d': '{', 'plan:a': '{"format":"other","links":{"link-1":{}}}', 'plan:b': '{"format":"orvane-linklooks","links":{"x":{},"link-2":7,"link-3":{}}}' };
      // Written straight into the property set, because `setLinkLook` would refuse such values.
      w.upsertPset(1, 'Orvane_LinkLooks', Object.entries(rows).map(([key, text]) => [key, 'IFCTEXT', text]));
    })(handle);
    expect([...looks()].map(([key, links]) => [key, ...links.keys()])).toEqual([['plan:b', 'link-3']]);
  });
});

// Classes are matched by how they begin, so longer names such as "IfcWallStandardCase" fall under
// the same kind. A missing name matches nothing and is "other".
test.each([
  ['IfcWallStandardCase', 'wall'],
  ['IfcStairFlight', 'stair'],
  ['IfcFlowTerminal', 'service'],
  ['IfcSpace', 'other'],
  [undefined, 'other'],
])('%s is of the kind %s', (name, kind) => expect(kindOfClass(name)).toBe(kind));

test('widths come from the pen, from the table, or from the model', () => {
  const table = cleanLook({ weights: 'table', table: { wall: { cut: '0.5', view: 0.123 } } })!;
  // In order: the cut from a text, the view rounded from 0.123, a kind that the table lacks, a
  // table that is ignored because the model's widths hold, and a pen that counts for every class.
  expect([widthOf(table, 'IfcWall', true), widthOf(table, 'IfcWall', false), widthOf(table, 'IfcDoor', true), widthOf({ ...table, weights: 'model' }, 'IfcWall', true), widthOf(cleanLook({ style: 'pen', pen: 1 })!, 'IfcDoor', true)]).toEqual([0.5, 0.12, undefined, undefined, 1]);
});

test('pale means at least 70 per cent see-through in 3D, and hidden none', () => {
  // 20 is raised to the least value for pale, 70, while 90 is above it and stays.
  expect([20, 90].map((seeThrough) => seeThroughOf({ ...pale, seeThrough }))).toEqual([70, 90]);
  expect(seeThroughOf({ ...pale, show: false })).toBe(0);
});
