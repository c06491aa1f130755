/// Where runs that the application lays may go: over people's heads, over ceilings, within the rooms. What a person chose
/// holds for the next time.

import { inPolygon, type Point } from '../../../base/plane';
import type { Box3 } from '../../../engines/route';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { fmtLen, getDisplayUnits, parseLen, unitMark } from '../../core/units';

const STORE = 'halvyn.routing';
const IN_WALL = 250; // mm beside a room
const AT_WALL = 300;
const AT_CEILING = 500;

export interface RouteOptions {
  headMm: number; // 0: as low as the floor
  keepCeil: boolean; // over the ceilings, where there are any
  inside: boolean; // never out of the rooms of the storey
}

export function routeOptions(): RouteOptions {
  const usual = { headMm: 0, keepCeil: false, inside: false };
  try {
    const { headMm, keepCeil, inside } = JSON.parse(localStorage.getItem(STORE) ?? '{}') as Partial<RouteOptions>;
    return { headMm: typeof headMm === 'number' && headMm > 0 ? headMm : 0, keepCeil: keepCeil === true, inside: inside === true };
  } catch {
    return usual;
  }
}

export async function askRouteOptions({ t, status }: HalvynContext): Promise<void> {
  const now = routeOptions();
  const units = getDisplayUnits();
  const check = (key: 'keepCeil' | 'inside') => {
    const box = h('input', { type: 'checkbox', checked: now[key], onchange: () => (now[key] = box.checked) });
    return h('label', { class: 'field check' }, box, h('span', null, t(`mep.route.${key}`)));
  };
  const head = h('input', { class: 'input', value: now.headMm ? fmtLen(now.headMm, units) : '', inputMode: 'decimal' });
  await openDialog({
    title: t('mep.route'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('label', { class: 'field' }, h('span', null, `${t('mep.route.head')}${units === 'ftin' ? '' : ` (${unitMark(units)})`}`), head), check('keepCeil'), check('inside')),
    buttons: [{ id: 'keep', label: t('mep.spec.keep') }],
    accept() {
      const height = head.value.trim() ? parseLen(head.value, units) : 0;
      if (height === null || height < 0) {
        status(t('mepc.err.number'), true);
        return false;
      }
      localStorage.setItem(STORE, JSON.stringify({ ...now, headMm: height }));
      return true;
    },
  }).closed;
}

interface Storey {
  rooms: readonly (readonly Point[])[];
  ceiling(x: number, y: number): number | null; // above the storey
  high: number;
}

/// What the choices close off, as boxes over the squares of a region. Pipes may lie in the walls of the rooms, outer ones
/// too, since taps and basins are joined there.
export function closedOff({ keepCeil, inside }: RouteOptions, region: Box3, { rooms, ceiling, high }: Storey): Box3[] {
  if (!keepCeil && !(inside && rooms.length)) return [];
  const near = (p: Point) => around(IN_WALL).some(([x, y]) => rooms.some((poly) => inPolygon(poly as Point[], [p[0] + x, p[1] + y])));
  return strips(region, 100, (x, y) => {
    if (inside && rooms.length && !near([x, y])) return [region.min[2], region.max[2]];
    const over = keepCeil ? ceiling(x, y) : null;
    return over !== null && over < high ? [region.min[2], over] : null;
  });
}

/// The middle of the rooms, away from their walls and ceilings: there pipes are in the way.
export function openAir(region: Box3, { rooms, high }: Pick<Storey, 'rooms' | 'high'>): Box3[] {
  const beside = around(AT_WALL);
  return strips(region, 200, (x, y) => (rooms.some((poly) => beside.every(([dx, dy]) => inPolygon(poly as Point[], [x + dx, y + dy]))) ? [0, high - AT_CEILING] : null));
}

const around = (by: number): Point[] => [[0, 0], ...Array.from({ length: 8 }, (_, k): Point => [by * Math.cos((k * Math.PI) / 4), by * Math.sin((k * Math.PI) / 4)])];

/// Squares of a region with the heights that are told of them; those in a row that are alike are one box.
function strips({ min, max }: Box3, square: number, heights: (x: number, y: number) => readonly [number, number] | null): Box3[] {
  const found: Box3[] = [];
  for (let y = min[1]; y < max[1]; y += square) {
    let now = null as Box3 | null;
    for (let x = min[0]; x < max[0]; x += square) {
      const range = heights(x + square / 2, y + square / 2);
      if (!range) now = null;
      else if (now?.max[2] === range[1]) now.max[0] = x + square;
      else found.push((now = { min: [x, y, range[0]], max: [x + square, y + square, range[1]] }));
    }
  }
  return found;
}
