/*
 * Exercises expansion, refusal, relating, copy and paste, and axis writing against an IFC model
 * parsed from text. The model is opened anew before each test, so lines that one test writes never
 * reach the next. The expansion tests pass hand-made maps instead of asking the model, so their
 * small ids name no lines in it.
 */
import { beforeEach, expect, test } from 'vitest';
import { HOUSE, openIfc, type Opened } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { IfcElements, type Relations } from './elements';

let model: Opened;
let elements: IfcElements;
beforeEach(async () => {
  model = await openIfc(`${HOUSE}
    #70=IFCFACILITYPART('0000000000000000000070',$,$,$,$,#11,$,$,.ELEMENT.,$,.NOTDEFINED.);
    #60=IFCBUILDINGELEMENTPART('0000000000000000000060',$,$,$,$,#28,$,$,.NOTDEFINED.);
    #61=IFCRELAGGREGATES('0000000000000000000061',$,$,$,#35,(#60));
    #71=IFCBRIDGEPART('0000000000000000000071',$,$,$,$,#11,$,$,.ELEMENT.,$,.NOTDEFINED.);`, 'IFC4X3_ADD2');
  elements = new IfcElements(new ModelWriter(null, model.api, model.mid));
});

const none = new Map<number, never>();
const related = (given: Partial<Relations>): Relations => ({ parts: none, voids: none, filledBy: none, fills: none, psets: none, ...given });

test('expanding reaches parts of parts and their openings', () => {
  const relations = related({ parts: new Map([[1, [2]], [2, [3]]]), voids: new Map([[3, [4]]]) });
  expect([...elements.expand([1], relations)]).toEqual([1, 2, 3, 4]);
});

test('an opening goes with its filling only when nothing else fills it', () => {
  const filledBy = new Map([[1, 9], [2, 9]]);
  const alone = related({ filledBy, fills: new Map([[9, [1]]]) });
  const shared = related({ filledBy, fills: new Map([[9, [1, 2]]]) });
  const expand = (ids: number[], relations: Relations) => [...elements.expand(ids, relations, { withFilledOpenings: true })];
  // Opening 9 joins only when all its fillings are in the set: with 1 and 2 both filling it, [1]
  // leaves it out and [1, 2] takes it.
  expect([expand([1], alone), expand([1], shared), expand([1, 2], shared)]).toEqual([[1, 9], [1], [1, 2, 9]]);
});

test('what is no element, or a part of the spatial structure of any schema, stays', () => {
  expect([30, 1, 12, 70, 71, 54, 7, 999].map((id) => elements.whyNot(id))).toEqual([
    '', 'spatial', 'spatial', 'spatial', 'spatial', 'not-element', 'not-element', 'not-element',
  ]);
});

test('elements join the relations that a set or a material has', () => {
  elements.w.run((w) => {
    expect([elements.relatePset(43, 54), elements.relateMaterial(43, 56)]).toEqual([55, 57]);
    const set = w.pset('New', []);
    const relation = elements.relatePset(43, set);
    // The first call made the relation for the new set; the second must find it and append 30, not
    // make another.
    expect(elements.relatePset(30, set)).toBe(relation);
    expect(w.read.refs(w.read.a(relation, 'RelatedObjects'))).toEqual([43, 30]);
  });
});

test('a part that is copied alone stands in the storey, one that is copied with its whole in that', () => {
  const { w } = elements;
  const at = { storey: 12, from: { x: 0, y: 0 }, to: { x: 1000, y: 0 } };
  // Wall 35 isn't in this snapshot, so the bond to it is not recorded and the paste puts the part
  // in the storey.
  const [part] = elements.paste(elements.snapshot([60]), at).ids;
  // The ids follow the snapshot's order, chosen elements first, so the wall precedes its part.
  const [wall, inWall] = elements.paste(elements.snapshot([35]), at).ids;
  expect([part, wall, inWall].map((id) => [w.file.type(id), w.containerOf(id), w.storeyOfId(id)])).toEqual([
    ['IFCBUILDINGELEMENTPART', 12, 12],
    ['IFCWALL', 12, 12],
    ['IFCBUILDINGELEMENTPART', null, 12],
  ]);
});

test('a matrix becomes a placement with unit directions and rounded numbers', () => {
  elements.w.run((w) => {
    // Directions are read from offsets 0 and 8 and the location from 12; (2, 0, 0) has length 2
    // and becomes (1, 0, 0).
    const axis = elements.axis([2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 2, 0, 1234.5678901, 0, 0, 1]);
    const direction = (name: string) => w.file.params(w.read.r(axis, name) ?? 0)?.[0];
    expect([direction('Location'), direction('Axis'), direction('RefDirection')]).toEqual([[1234.56789, 0, 0], [0, 0, 1], [1, 0, 0]]);
  });
});
