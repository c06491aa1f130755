/// A small plan of the picked door or window. Each of its zones stands for one way of standing in the wall: pointing at
/// it shows that way, a click or Enter takes it.

import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { neighbour, previewOf, type Zone } from '../openings/preview';
import type { OpeningType } from '../openings/opening-types';
import type { OpeningSymbol } from '../openings/symbols';
import type { Opening } from '../wall';
import './opening-picture.css';

/**
 * Elements made outside this namespace would be unknown HTML elements, and the browser would draw
 * nothing for them.
 */
const SVG = 'http://www.w3.org/2000/svg';

const zoneLabel = ({ label }: Zone): string => label.map((key) => t(key)).join(', ');

export function openingPicture(opening: Opening, type: OpeningType, thickness: number, pick: (zone: Zone) => unknown): HTMLElement {
  const { width, reach, now, zones, wall } = previewOf(opening, type, thickness);
  const path = (d: string, name: string) => {
    const made = document.createElementNS(SVG, 'path');
    made.setAttribute('d', d);
    made.setAttribute('class', name);
    return made;
  };
  // Plan coordinates have y growing upwards and SVG has it growing downwards, so each y is negated
  // here and in `linesOf`. The box [0, -100, 300, 100] becomes `M0 100H300V-100H0Z`.
  const rect = ([x0, y0, x1, y1]: Zone['box']) => `M${x0} ${-y0}H${x1}V${-y1}H${x0}Z`;
  const picture = document.createElementNS(SVG, 'svg');
  picture.setAttribute('viewBox', `0 ${-reach} ${width} ${2 * reach}`);
  picture.setAttribute('role', 'group');
  picture.setAttribute('aria-label', t('opv.title'));
  const caption = h('p', { 'aria-live': 'polite' });
  const ghost = document.createElementNS(SVG, 'g');
  ghost.setAttribute('class', 'ghost');
  const show = (zone: Zone | null) => {
    // The way the opening stands now is already drawn, so only another way gets a ghost. A null
    // zone empties the group.
    ghost.replaceChildren(...(zone && !zone.current ? [path(linesOf(zone.ghost), 'mark')] : []));
    caption.textContent = zone ? zoneLabel(zone) + (zone.current ? ` · ${t('opv.now')}` : '') : t('opv.hint');
  };
  const areas = zones.map((zone) => {
    const area = path(rect(zone.box), 'zone');
    area.tabIndex = 0;
    area.dataset.zone = zone.id;
    area.setAttribute('role', 'button');
    area.setAttribute('aria-label', zoneLabel(zone));
    area.setAttribute('aria-pressed', String(zone.current));
    area.addEventListener('pointerenter', () => show(zone));
    area.addEventListener('pointerleave', () => show(null));
    area.addEventListener('focus', () => show(zone));
    // The zone that is already current stops the chain here, so clicking it doesn't call `pick`.
    area.addEventListener('click', () => zone.current || pick(zone));
    area.addEventListener('keydown', (event) => {
      // `ArrowLeft` gives `left`, the form that `neighbour` is called with. Focusing the area it
      // names runs that area's focus listener, which moves the ghost and the caption along.
      const way = /^Arrow(Left|Right|Up|Down)$/.exec(event.key)?.[1].toLowerCase();
      if (!way && event.key !== 'Enter' && event.key !== ' ') return;
      event.preventDefault();
      event.stopPropagation();
      if (way) areas.find((each) => each.dataset.zone === neighbour(zones, zone.id, way))?.focus();
      else if (!zone.current) pick(zone);
    });
    return area;
  });
  // The opening sits in the middle of the picture: with a picture 1500 wide and an opening of 900,
  // the wall is drawn from 0 to 300 and from 1200 to 1500.
  const [from, to] = [(width - opening.width) / 2, (width + opening.width) / 2];
  const half = wall.t / 2;
  // Later elements lie on top, so the zones come last and receive the pointer even where the ghost
  // or the wall is drawn.
  picture.append(path(rect([0, -half, from, half]) + rect([to, -half, width, half]), 'wall'), path(linesOf(now), 'mark'), ghost, ...areas);
  show(null);
  return h('div', { class: 'opening-picture' }, picture as unknown as Node, caption);
}

function linesOf({ lines, thin, dashed, arcs }: OpeningSymbol): string {
  const segments = [...lines, ...thin, ...dashed].map(([x0, y0, x1, y1]) => `M${x0} ${-y0}L${x1} ${-y1}`);
  const round = arcs.map(({ c, r, a0, a1 }) => {
    const at = (a: number) => `${c[0] + r * Math.cos(a)} ${-(c[1] + r * Math.sin(a))}`;
    const middle = (a0 + a1) / 2; // in two halves, so that a whole circle is drawn too
    // Rising angles run anticlockwise in the plan and still look so after y is negated, which is
    // sweep flag 0 in SVG. The large-arc flag can stay 0 because half of a full circle is no more
    // than 180 degrees.
    const turn = a1 > a0 ? 0 : 1;
    return `M${at(a0)}A${r} ${r} 0 0 ${turn} ${at(middle)}A${r} ${r} 0 0 ${turn} ${at(a1)}`;
  });
  return [...segments, ...round].join('');
}
