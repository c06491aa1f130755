/// The room programme: the pasted list of rooms, what they add up to, and buildings of one to six floors that take
/// them all. The one chosen follows the pointer onto the plan.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { DrawKit } from '../../plan/draw/kit';
import { fmtArea, lenMark } from '../../core/units';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { FLOOR_HEIGHT } from './mass-faces';
import type { Proposal } from './mass-tool-ui';
import { DEFAULTS, parseProgram, programTotals, studyOf } from './program';
import './massing.css';

const MOST_FLOORS = 6;
/**
 * Lives outside the dialog, so text and settings are still there when it opens again. The
 * efficiency is in percent, lengths are in mm.
 */
const programme = { text: '', efficiency: DEFAULTS.efficiency * 100, depth: 14_000, floorHeight: 0, floors: 2 };

/**
 * Each input redraws the result and sets the proposal anew. It is handed to place only after the
 * dialog has closed.
 */
export async function openProgram(kit: DrawKit, place: (proposal: Proposal) => void): Promise<void> {
  const { t, units, level } = kit;
  // Only a height of 0 is filled in, so the storey at the first opening decides, and later
  // openings keep that height or the one typed since.
  programme.floorHeight ||= level?.height || FLOOR_HEIGHT;
  const area = (m2: number) => fmtArea(m2 * 1e6, units);
  const list = h('textarea', { class: 'input', spellcheck: false, 'aria-label': t('programmass.rooms'), placeholder: t('programmass.example'), value: programme.text });
  const result = h('div', { class: 'program-result', 'aria-live': 'polite' });
  const settings = createOptions(() => kit, () => {
    const { number, length } = fieldsOf(programme);
    return [number('efficiency', t('programmass.efficiency'), 31, 100, '%'), length('depth', t('programmass.depth'), 3000), length('floorHeight', t('mass.floorheight'), 1000)];
  });
  let proposal: Proposal | null = null;

  const draw = () => {
    programme.text = list.value;
    // The field holds percent but the totals want a part of one: 80 goes in as 0.8.
    const { rows, notes, net, gross, rooms, efficiency } = programTotals(parseProgram(list.value), { efficiency: programme.efficiency / 100 });
    const { depth, floorHeight } = programme;
    // No more floors than rooms: 4 rooms give studies of 1 to 4 floors, 20 rooms stop at 6.
    const studies = rows.length ? Array.from({ length: Math.min(MOST_FLOORS, rooms) }, (_, i) => studyOf(rows, i + 1, efficiency)) : [];
    // Falls back on the tallest study without changing the stored choice: 5 floors wanted and 3
    // studies gives the third, and 5 returns once there are rooms enough. Without studies the
    // index is -1 and chosen is undefined.
    const chosen = studies[Math.min(programme.floors, studies.length) - 1];
    // Rounds the width up to the next 100 mm, so the box is never smaller than needed: 250 m² at a
    // depth of 14000 is 17857 wide and becomes 17900.
    const widthOf = (footprint_m2: number) => Math.ceil((footprint_m2 * 1e6) / depth / 100) * 100;
    proposal = chosen ? { width: widthOf(chosen.footprint_m2), depth, floors: chosen.floors, floorHeight } : null;
    // The fullest floor sets the scale for the bars. The 0 keeps the result finite when there is
    // no stack.
    const most = Math.max(0, ...(chosen?.stack ?? []).map(({ net_m2 }) => net_m2));
    result.replaceChildren(
      ...notes.map((note) => h('p', { class: 'muted' }, note)),
      ...(chosen
        ? [
            h('p', { class: 'program-totals' }, t('programmass.totals', { n: rooms, net: area(net), gross: area(gross) })),
            h(
              'div',
              { class: 'segments', role: 'radiogroup', 'aria-label': t('mass.floors') },
              studies.map(({ floors }) => {
                const input = h('input', { type: 'radio', name: 'program-floors', checked: floors === chosen.floors });
                input.onchange = () => {
                  programme.floors = floors;
                  draw();
                  // draw has just replaced the radio that had the focus, so it is given to the new
                  // checked one. Otherwise the arrow keys would stop working after one step.
                  result.querySelector<HTMLElement>(':checked')?.focus();
                };
                return h('label', null, input, h('span', null, t('programmass.floors', { n: floors })));
              }),
            ),
            h('p', null, `${lenMark(proposal!.width, units)} × ${lenMark(depth, units)}`),
            h(
              'ol',
              { class: 'program-stack' },
              chosen.stack.toReversed().map(({ floor, rooms: own, net_m2 }) =>
                h('li', null, h('b', null, floor), h('div', null, own.map(({ name, area_m2 }) => h('span', { style: `width: ${(area_m2 / most) * 100}%`, 'data-tip': `${name}, ${area(area_m2)}` }, name))), h('em', null, area(net_m2))),
              ),
            ),
          ]
        : [h('div', { class: 'empty' }, h('p', null, t('programmass.empty')))]),
    );
  };
  list.oninput = draw;
  // draw reads the settings from programme, so it waits until the handler of the event has ended.
  settings.element.addEventListener('change', () => queueMicrotask(draw));
  settings.refresh();
  // Shows the text kept from the last opening at once, and sets the proposal before the buttons
  // can be pressed.
  draw();

  const answer = await openDialog({
    title: t('programmass.title'),
    size: 'wide',
    class: 'program-dialog',
    content: [h('div', { class: 'program-side' }, h('p', { class: 'muted' }, t('programmass.help')), list, settings.element), result],
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }, { id: 'place', label: t('programmass.place') }],
    // Placing is refused while there is no proposal, as with an empty list. Closing is always
    // accepted.
    accept: (button) => button === 'close' || !!proposal,
  }).closed;
  if (answer === 'place' && proposal) place(proposal);
}
