/*
 * Checks that the working style comes back as it was set, with a Map in place of localStorage and
 * events that go nowhere.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { PRESETS, readStyle, setOne, setPreset, setStyleTemplate } from './work-style';

// A new Map for each test, so no style is carried over from the one before.
beforeEach(() => {
  const store = new Map<string, string>();
  vi.stubGlobal('localStorage', { getItem: (key: string) => store.get(key) ?? null, setItem: (key: string, value: string) => store.set(key, value) });
  vi.stubGlobal('dispatchEvent', () => true);
});

test('a person begins with the first preset; one choice of their own makes the style theirs', () => {
  expect(readStyle()).toMatchObject({ preset: 'draw', count: 0, template: '' });
  setStyleTemplate('office');
  setOne('grid', false);
  expect(readStyle()).toMatchObject({ preset: 'custom', count: 1, template: 'office', values: { ...PRESETS.draw, grid: false } });
  setPreset('review');
  expect(readStyle()).toMatchObject({ preset: 'review', template: 'office' });
  // PRESETS has no custom entry, so the review values stay.
  setPreset('custom');
  expect(readStyle().preset).toBe('review');
});

// Not one of the three views, not a boolean, not a known name: setOne drops each before writing.
test.each([['views', 'upside down'], ['grid', 'yes'], ['colour', true]])('a template can’t set %s to %j', (name, value) => {
  setOne(name, value);
  expect(readStyle()).toMatchObject({ preset: 'draw', count: 0 });
});
