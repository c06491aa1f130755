/// Where runs that the application lays may go: over people's heads, over ceilings, within the rooms. What a person chose
/// holds for the next time.

import { inPolygon, type Point } from '../../../base/plane';
import type { Box3 } from '../../../engines/route';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { fmtLen, getDisplayUnits, parseLen, unitMark } from '../../core/units';

const STORE = 'halvyn.routing';
const SQUARE = 500; // mm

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

/// What the choices close off, as boxes over the squares of a region.
export function closedOff({ keepCeil, inside }: RouteOptions, { min, max }: Box3, { rooms, ceiling, high }: Storey): Box3[] {
  if (!keepCeil && !(inside && rooms.length)) return [];
  const found: Box3[] = [];
  // walls between rooms belong to the inside
  const near = (p: Point) => rooms.some((poly) => inPolygon(poly as Point[], p)) || [[SQUARE, 0], [-SQUARE, 0], [0, SQUARE], [0, -SQUARE]].filter(([x, y]) => rooms.some((poly) => inPolygon(poly as Point[], [p[0] + x, p[1] + y]))).length > 1;
  for (let x = min[0]; x < max[0]; x += SQUARE) {
    for (let y = min[1]; y < max[1]; y += SQUARE) {
      const p: Point = [x + SQUARE / 2, y + SQUARE / 2];
      const over = keepCeil ? ceiling(...p) : null;
      const top = inside && rooms.length && !near(p) ? max[2] : over !== null && over < high ? over : null;
      if (top !== null) found.push({ min: [x, y, min[2]], max: [x + SQUARE, y + SQUARE, top] });
    }
  }
  return found;
}
