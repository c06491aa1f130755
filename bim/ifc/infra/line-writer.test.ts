/*
 * Checks that entity lines come out in schema order, that refused input leaves nothing behind, and
 * that ids depend only on their seed. Each writer case starts with a fresh Writer, because
 * references count up from #1 with the lines already held.
 */
import { describe, expect, it } from 'vitest';
import { guid as seeded } from '../forms/id-text';
import { schemaFor } from '../schema';
import { guid, PREDEF, Writer } from './line-writer';

describe('the line writer', () => {
  it('writes values in the schema’s order, derived and missing ones marked', () => {
    const w = new Writer('IFC4X3');
    expect(w.ent('IfcSIUnit', { Name: '.METRE.', UnitType: '.LENGTHUNIT.' })).toBe('#1');
    // The star marks a derived attribute, and the dollar sign an optional one that was not given.
    expect(w.lines).toEqual(['#1=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);']);
  });

  it('writes equal points once', () => {
    const w = new Writer('IFC4X3');
    expect([w.pt([1, 2.5, 0]), w.pt([1, 2.5, 0]), w.dir([0, 1 / 3])]).toEqual(['#1', '#1', '#2']);
    expect(w.lines).toEqual(['#1=IFCCARTESIANPOINT((1.,2.5,0.));', '#2=IFCDIRECTION((0.,0.333333333333));']);
  });

  it.each<[string, Record<string, string | null>, string]>([
    ['IfcDragon', {}, 'IfcDragon is not an entity of IFC4X3'],
    ['IfcProduct', {}, 'IfcProduct is not an entity of IFC4X3'],
    ['IfcCircle', { Position: '#1', Colour: '.RED.' }, 'IfcCircle has no attribute Colour'],
    ['IfcCircle', { Position: '#1', Radius: null }, 'IfcCircle.Radius is required'],
  ])('refuses %s %j', (cls, attributes, message) => {
    const w = new Writer('IFC4X3');
    expect(() => w.ent(cls, attributes)).toThrow(message);
    // The check throws before anything is added, so a refused entity uses up no reference number.
    expect(w.lines).toEqual([]);
  });
});

it('a predefined type is one the schema knows, else NOTDEFINED', () => {
  const schema = schemaFor('IFC4X3');
  expect(['solidwall', 'CHEESE', ''].map((value) => PREDEF(schema, 'IfcWall', value))).toEqual(['.SOLIDWALL.', '.NOTDEFINED.', undefined]);
  // A class without a PredefinedType attribute gives undefined, not NOTDEFINED.
  expect(PREDEF(schema, 'IfcCircle', 'ROUND')).toBeUndefined();
});

it.each([guid, seeded])('a seed always gives the same GlobalId, and another seed another', (make) => {
  const ids = ['', 'a', 'b', 'ab', 'ba', 'Straße'].map(make);
  expect(new Set(ids).size).toBe(6);
  // 22 characters of 6 bits hold 132 bits, but an id has 128, so the first character carries only
  // two.
  for (const id of ids) expect(id).toMatch(/^[0-3][0-9A-Za-z_$]{21}$/);
});

it('files written earlier keep their ids', () => {
  expect([seeded('abc'), seeded('')]).toEqual(['1HcJDtp5$UHZiI7oVO0sB2', '00dhbBi$7bY5LavaDIq53V']);
});
