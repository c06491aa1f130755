/*
 * Runs the unit preferences against a map in place of the browser's storage and an event target in
 * place of the window. The module holds state of its own between calls, so every test starts from
 * an empty record written through the module itself.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { choices, offerUsualUnits, onUnitsChange, read, setOn, UNITS_KEY, write } from './preferences';

const store = new Map<string, string>();
const page = new EventTarget();

beforeEach(() => {
  store.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => store.get(key) ?? null,
    setItem: (key: string, value: string) => store.set(key, value),
    removeItem: (key: string) => store.delete(key),
  });
  // Bound to the target, since the module calls these as bare functions.
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const) vi.stubGlobal(name, page[name].bind(page));
  // Comes after the stubs: it also drops the cached reading and whatever a refusing store left in
  // memory.
  write({ on: {}, star: {} });
});

test('units turned on are kept in the order of the table; turning one off takes its star', () => {
  setOn('m', true);
  setOn('mm', true);
  setOn('furlong', true);
  write({ ...read(), star: { length: 'm' } });
  expect(read()).toEqual({ on: { length: ['mm', 'm'] }, star: { length: 'm' } });
  setOn('m', false);
  expect(read()).toEqual({ on: { length: ['mm'] }, star: {} });
  setOn('mm', false);
  expect(store.has(UNITS_KEY)).toBe(false);
});

test('what others wrote into the store is cleaned', () => {
  // "deg" and the angle star "mm" belong to other kinds, 7 is no id, "colour" is no kind and the
  // area isn't a list; only the length entries survive, put back in table order.
  const record = { v: 1, on: { length: ['m', 'deg', 7, 'mm'], colour: ['red'], area: 'm2' }, star: { angle: 'mm', length: 'mm' } };
  store.set(UNITS_KEY, JSON.stringify(record));
  expect(read()).toEqual({ on: { length: ['mm', 'm'] }, star: { length: 'mm' } });
  store.set(UNITS_KEY, '{broken');
  expect(read()).toEqual({ on: {}, star: {} });
});

test('there is something to choose even when nothing is turned on', () => {
  expect(choices('length', { offer: ['m', 'ft'] })).toEqual(['m']);
  // A kept unit already fills the list, so the fallback to the first offered unit isn't used.
  expect(choices('length', { offer: ['m', 'ft'], keep: ['ft'] })).toEqual(['ft']);
  setOn('ft', true);
  setOn('in', true);
  expect(choices('length', { offer: ['m', 'ft'], keep: ['mm'] })).toEqual(['mm', 'ft']);
  expect(choices('area')).toEqual([]);
});

test('a person who has chosen nothing is offered the usual units of their region, once', () => {
  offerUsualUnits('US');
  expect(read().star.length).toBe('ft-in');
  offerUsualUnits('DE');
  expect(read().on.length).toEqual(['in', 'ft', 'ft-in']);
});

test('a change is heard from this page and from others, until unsubscribed', () => {
  const heard = vi.fn();
  const stop = onUnitsChange(heard);
  setOn('m', true);
  page.dispatchEvent(Object.assign(new Event('storage'), { key: 'other' }));
  // A null key means the whole storage was cleared, which counts as a change.
  page.dispatchEvent(Object.assign(new Event('storage'), { key: null }));
  expect(heard).toHaveBeenCalledTimes(2);
  stop();
  setOn('m', false);
  expect(heard).toHaveBeenCalledTimes(2);
});

test('a store that refuses keeps the change in this page', () => {
  vi.stubGlobal('localStorage', {
    getItem: () => null,
    setItem: () => {
      throw new Error('full');
    },
  });
  setOn('m', true);
  // The text held in the page wins over the null that the store returns.
  expect(read().on).toEqual({ length: ['m'] });
});
