/*
 * Checks how the next mark is formed, who gets one, and how a room is named after its furniture.
 */
import { expect, test } from 'vitest';
import { kindByContent, nextTag, proposeTags, type Tagged } from './fixes';

// Numbers compare as numbers, so '1.10' is above '1.9'; the padding of 'D06' is kept.
test.each([[[], 'D1'], [['D06', 'D07', 'X9'], 'D08'], [['1.9', '1.10'], '1.11'], [['north'], 'D1'], [['D99'], 'D100']])('after %j comes %s', (taken, next) => expect(nextTag(new Set(taken), 'D1')).toBe(next));

test('what lacks a mark or shares one gets the next of its kind', () => {
  const item = (guid: string, kind: Tagged['kind'], tag: string): Tagged => ({ guid, kind, tag, label: guid });
  // 'c' repeats the mark of 'a', and D2 has just gone to 'b', so it gets D3.
  const fixes = proposeTags([item('a', 'door', 'D1'), item('b', 'door', ''), item('c', 'door', 'D1'), item('d', 'window', ''), item('e', 'room', '2'), item('f', 'room', '')]);
  expect(fixes.map(({ guid, kind, before, proposed }) => [guid, kind, before, proposed].join(' '))).toEqual(['b mark  D2', 'c mark D1 D3', 'd mark  W1', 'f number  3']);
});

test('a room is named after what stands in it', () => {
  // 'Bedside' isn't the word 'bed'.
  expect([['M_Toilet-Domestic', 'Desk'], ['Bed 1600', 'Wardrobe'], ['Bedside table'], []].map(kindByContent)).toEqual(['bath', 'bedroom', '', '']);
});
