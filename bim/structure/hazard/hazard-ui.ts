/// The Hazards panel: what is asked on the left, what the building does on the right, step by step where time passes.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import '../analysis/analysis.css';
import { lineChart } from '../analysis/chart-ui';
import { figure, kN, number } from '../analysis/figures';
import { hazardProblems, keep, playEvery, readInputs, runHazard, type HazardInputs, type HazardRun } from './hazard';
import './hazard.css';

/**
 * Builds a panel of two halves around one inputs object. Each edit goes into that object and into
 * storage, and choices that change which fields apply redraw the question side. Pressing the
 * button runs the study with the inputs as they stand, reports what exceeds the limits as
 * problems, and fills the result side. Flood and quake results have a time slider that can play;
 * one shared stop function ends the current playback before another starts, the results are
 * replaced or the panel goes away.
 */
const [runIcon] = iconNames('player-play');
const SVG = 'http://www.w3.org/2000/svg';
const EVERY = 40; // ms

export function createHazardPanel(app: HalvynContext): { element: HTMLElement; dispose: Dispose } {
  const { t } = app;
  // One object for the panel's life, changed in place by set and read afresh by each draw and run.
  const inputs = readInputs();
  const side = h('div');
  const main = h('div');
  const problems = app.problems.source({ id: 'halvyn.hazard', kind: 'check', label: t('hazard.title') });
  // Replaced whenever playback starts or pauses. It begins as a function that does nothing, so run
  // and dispose can call it without asking.
  let stop = () => {};

  const set = (key: keyof HazardInputs, value: string) => {
    // Stored as typed, even half a number; making sense of it waits until the run.
    inputs[key] = value;
    keep(inputs);
  };
  const select = (key: keyof HazardInputs, label: string, choices: readonly (readonly [string, string])[]) => {
    const control = h('select', { class: 'select' }, choices.map(([id, text]) => h('option', { value: id, selected: id === inputs[key] }, text)));
    control.onchange = () => {
      set(key, control.value);
      // Which fields are shown depends on some of these choices, so the side is built again.
      draw();
    };
    return h('label', { class: 'field' }, h('span', null, label), control);
  };
  const field = (key: keyof HazardInputs, label: string, unit: string, tip = '', placeholder = '') => {
    // Typing doesn't redraw, as that would replace the input and take the focus away in the middle
    // of a number.
    const control = h('input', { value: inputs[key], inputMode: 'decimal', placeholder, oninput: () => set(key, control.value) });
    return h('label', { class: 'field', 'data-tip': tip || null }, h('span', null, label), h('span', { class: 'unit-input' }, control, h('i', null, unit)));
  };

  const draw = () => {
    const { kind, source, motion } = inputs;
    // One year and one value to a line. The handler can name the textarea it belongs to because it
    // first runs after the assignment.
    const later = h('textarea', { class: 'input', rows: 2, placeholder: '2050 1.2\n2100 1.5', value: inputs.scText, oninput: () => set('scText', later.value) });
    // All controls are made anew. Nothing typed is lost, since their values come from inputs,
    // including those of fields hidden for now.
    side.replaceChildren(
      h('div', { class: 'fields' },
        select('kind', t('hazard.kind'), ['wind', 'quake', 'flood'].map((each) => [each, t(`hazard.${each}`)])),
        ...(kind === 'flood' ? [
          field('peak', t('hazard.peak'), 'm', t('hazard.peak.tip')), field('rise', t('hazard.rise'), 'h'), field('hold', t('hazard.hold'), 'h'), field('fall', t('hazard.fall'), 'h'), field('tol', t('hazard.tol'), 'm'),
          field('year', t('hazard.year'), ' '), select('clKind', t('hazard.cl'), ['times', 'plus'].map((each) => [each, t(`hazard.cl.${each}`)])),
        ] : [
          select('dir', t('hazard.dir'), [['x', 'X'], ['y', 'Y']]),
          ...(kind === 'wind' ? [field('wind', t('hazard.speed'), 'm/s'), field('gust', t('hazard.gust'), '×')] : [
            field('pga', t('hazard.pga'), 'm/s²'), select('motion', t('hazard.motion'), ['ricker', 'noise'].map((each) => [each, t(`hazard.motion.${each}`)])),
            field('hz', t('hazard.hz'), 'Hz'), ...(motion === 'noise' ? [field('dur', t('hazard.dur'), 's')] : []), field('zeta', t('hazard.zeta'), ' '),
          ]),
          select('source', t('hazard.source'), ['storeys', 'frame'].map((each) => [each, t(`hazard.source.${each}`)])),
          field('mass', t('hazard.mass'), 'kg/m²'),
          ...(source === 'storeys' ? [field('T1', t('hazard.t1'), 's', '', t('hazard.t1.usual'))] : []),
          field('drift', t('hazard.drift'), '× h'),
        ])),
      kind === 'flood' ? h('label', { class: 'field', 'data-tip': t('hazard.climate.tip') }, h('span', null, t('hazard.climate')), later) : '',
      h('div', { class: 'line' }, h('button', { type: 'button', class: 'button primary', onclick: run }, icon(runIcon, 'small'), t('hazard.run'))),
    );
  };

  // Text is wrapped in a cell, while an element goes in as it is and so must be a cell already.
  // The flood table needs this to keep hold of cells that change as time plays.
  const table = (head: readonly string[], rows: readonly (readonly (string | HTMLElement)[])[]) =>
    h('table', { class: 'table' }, h('thead', null, h('tr', null, head.map((text, at) => h('th', { class: at ? 'number' : '' }, text)))), h('tbody', null, rows.map((row) => h('tr', null, row.map((cell, at) => (typeof cell === 'string' ? h('td', { class: at ? 'number' : '' }, cell) : cell))))));
  // Metres to millimetres, rounded to a tenth: 0.01234 becomes 12.3.
  const metres = (value: number) => lengths.text(Math.round(value * 1e4) / 10);
  // Rounded to whole centimetres, still given in millimetres: 0.237 m becomes 240.
  const deep = (value: number) => lengths.text(Math.round(value * 100) * 10);

  /// A time that plays and can be pulled.
  const player = (steps: number, stepSeconds: number, perTick: number, show: (at: number) => void, timeText: (seconds: number) => string) => {
    // The slider's value is the position itself; no second counter has to be kept in step with it.
    const at = h('input', { type: 'range', min: '0', max: String(steps - 1), value: '0', 'aria-label': t('hazard.time') });
    const said = h('output');
    const button = h('button', { type: 'button', class: 'button small' });
    let playing = false;
    // Moves slider, time text and picture together. Setting the value from code fires no input
    // event, so this doesn't set off the handler that pauses.
    const to = (value: number) => {
      at.value = String(value);
      said.textContent = timeText(value * stepSeconds);
      show(value);
    };
    const play = (on: boolean) => {
      // Ends whatever was playing before, so one playback at most runs in the panel.
      stop();
      playing = on;
      button.textContent = t(on ? 'hazard.pause' : 'hazard.play');
      stop = on ? playEvery(EVERY, (n) => {
        // A late frame brings several ticks at once, so the position jumps by all of them but
        // stops at the last step.
        const next = Math.min(steps - 1, Number(at.value) + n * perTick);
        to(next);
        // Pausing from inside the tick works because playEvery has already asked for its next
        // frame, which stop then cancels.
        if (next === steps - 1) play(false);
      }) : () => {};
    };
    at.oninput = () => {
      play(false);
      to(at.valueAsNumber);
    };
    button.onclick = () => {
      // Pressing play at the end starts over from the beginning.
      if (!playing && at.valueAsNumber === steps - 1) to(0);
      play(!playing);
    };
    // Draws the first moment before anything plays, so whatever show writes to must exist by now.
    to(0);
    play(false);
    return h('div', { class: 'line' }, button, at, said);
  };

  /// The floors beside each other's feet, drawn much larger than they move.
  const swaying = (heights: readonly number[], most: number) => {
    // SVG elements must be made in their namespace, or the browser won't draw them.
    const svg = document.createElementNS(SVG, 'svg');
    // Heights are sums from the ground up, so the last is the full height.
    const tall = heights[heights.length - 1];
    svg.setAttribute('viewBox', '-60 0 120 110');
    svg.setAttribute('class', 'sway');
    const line = document.createElementNS(SVG, 'polyline');
    const ground = document.createElementNS(SVG, 'line');
    for (const [key, value] of Object.entries({ x1: -50, x2: 50, y1: 105, y2: 105 })) ground.setAttribute(key, String(value));
    const floors = heights.map(() => {
      const rect = document.createElementNS(SVG, 'rect');
      rect.setAttribute('width', '40');
      rect.setAttribute('height', '3');
      return rect;
    });
    svg.append(ground, line, ...floors);
    const show = (u: readonly number[]) => {
      // The largest movement spans 40 units and the full height 95, whatever the real sizes. With
      // a peak of 0.05 m, a floor at 0.02 m stands 16 units off centre. The foot stays fixed at
      // the ground, and a building that doesn't move is divided by 1 instead of 0.
      const points = [[0, 105], ...u.map((value, at) => [(40 * value) / (most || 1), 105 - (95 * heights[at]) / tall])];
      line.setAttribute('points', points.map((p) => p.join()).join(' '));
      floors.forEach((rect, at) => {
        // Point 0 is the foot, hence the shift by one. Half the width of 40 and half the height of
        // 3 centre the slab on its point.
        rect.setAttribute('x', String(points[at + 1][0] - 20));
        rect.setAttribute('y', String(points[at + 1][1] - 1.5));
      });
    };
    return { svg, show };
  };

  const shown = (run: HazardRun): (HTMLElement | SVGElement)[] => {
    if (run.kind === 'flood') {
      const { rooms, dt } = run.out;
      const now = rooms.map(() => h('td', { class: 'number' }));
      const hours = (seconds: number) => `${number(seconds / 3600, 1)} h`;
      // The player writes into the same cells that the table places in its third column, so the
      // depths there follow the slider.
      return [
        h('p', null, h('b', null, t('hazard.flood.sum', { n: rooms.filter(({ maxDepth }) => maxDepth > 0.01).length }))),
        player(run.out.outside.length, dt, 5, (at) => rooms.forEach(({ depth }, room) => (now[room].textContent = deep(depth[at]))), hours),
        table([t('hazard.col.room'), t('hazard.col.depth'), t('hazard.col.now'), t('hazard.col.after')], rows(rooms, ({ name, maxDepth, wetAfter }, at) => [name, deep(maxDepth), now[at], wetAfter === null ? '–' : hours(wetAfter)])),
      ];
    }
    const { storeys, modes } = run.building;
    // Two cells, the drift and its share of the storey height: 6 mm over 3 m reads 1/500. The tiny
    // floor on the divisor avoids dividing by zero.
    const drift = (at: number) => [metres(Math.abs(run.drift[at])), `1/${Math.round(storeys[at].h / Math.max(1e-9, Math.abs(run.drift[at])))}`];
    const head = [t('hazard.col.storey'), t('hazard.col.height')];
    if (run.kind === 'wind') {
      const { base, storeys: rowsOf } = run.out;
      // Rows are built lowest first, so that the indices match the engine's results, and then
      // reversed to put the top storey first, as in a section.
      return [
        h('p', null, h('b', null, t('hazard.wind.sum', { V: kN(base.shear), M: figure(base.moment / 1000) }))),
        table([...head, `${t('hazard.col.speed')}, m/s`, `${t('hazard.col.force')}, kN`, `${t('hazard.col.shear')}, kN`, t('hazard.col.drift'), ''], rows(storeys, ({ name, h: high }, at) => [name, metres(high), number(rowsOf[at].V, 1), kN(rowsOf[at].force), kN(rowsOf[at].shear), ...drift(at)]).reverse()),
        h('p', { class: 'muted' }, t('hazard.note')),
      ];
    }
    const { out } = run;
    // Storeys of 3, 3 and 4 m give 3, 6 and 10.
    const heights = storeys.map((_, at) => storeys.slice(0, at + 1).reduce((sum, { h: high }) => sum + high, 0));
    // Scaled by the peak of the whole run rather than of the moment, so the sway grows and fades
    // as it plays.
    const picture = swaying(heights, Math.max(...out.peak.u));
    const top = out.u[out.u.length - 1];
    // Each frame picks one moment from every floor's series. With steps of 0.01 s, four steps to a
    // 40 ms tick play in real time.
    return [
      h('p', null, h('b', null, t('hazard.quake.sum', { V: kN(out.shear), T: number(modes[0].period, 2) }))),
      player(top.length, out.dt, 4, (at) => picture.show(out.u.map((each) => each[at])), (seconds) => `${seconds.toFixed(1)} s`),
      picture.svg,
      lineChart({ title: t('hazard.roof'), x: 's', y: 'mm', xs: top.map((_, at) => at * out.dt), ys: top.map((value) => value * 1000) }),
      table([...head, t('hazard.col.drift'), ''], rows(storeys, ({ name, h: high }, at) => [name, metres(high), ...drift(at)]).reverse()),
      h('p', { class: 'muted' }, t('hazard.note')),
    ];
  };

  function run(): void {
    // The old player's elements are about to be replaced, and its ticks would go on writing to
    // them.
    stop();
    const entry = app.cur();
    if (!entry) return;
    const found = runHazard(writerOf(entry), inputs, { dead: '', live: '', both: '' });
    // A string is the text key of why it can't run. Problems of an earlier run go too, as they no
    // longer match what is shown.
    if (typeof found === 'string') {
      problems.set([]);
      main.replaceChildren(h('p', { class: 'muted' }, t(found)));
      return;
    }
    // The index in the id keeps two rooms or storeys with the same kind of problem apart.
    problems.set(hazardProblems(found, inputs).map(({ code, key, vars, req, found: value }, at) => ({ id: `${code}:${at}`, code, severity: 'warning' as const, msg: { key, vars }, text: t(key, vars), about: [], req, found: value })));
    main.replaceChildren(...shown(found));
  }

  draw();
  return {
    element: h('div', { class: 'hazard' }, side, main),
    dispose: dispose(
      () => stop(),
      () => problems.dispose(),
      // what it said belongs to another building now
      app.on('active', () => {
        // The inputs stay, as they aren't tied to a building; the results wait for another run.
        stop();
        problems.set([]);
        main.replaceChildren();
      }),
    ),
  };
}

/**
 * Defined after the panel function that uses it, which works because the module has been evaluated
 * by the time a panel runs a study.
 */
const rows = <T>(list: readonly T[], row: (each: T, at: number) => (string | HTMLElement)[]) => list.map(row);
