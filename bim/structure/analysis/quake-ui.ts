/// The frame under an earthquake, by its modes: the largest answers to a design spectrum, and how it moves with a ground
/// motion. Both come with what the modes need.

import { typedNumber } from '../../../base/typed-number';
import { COMBINATIONS, parseGroundMotion, SHAKES, type AccelerationUnit, type Combination, type DriftRow, type Shake } from '../../../engines/structure';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { lineChart } from './chart-ui';
import { kN, kNm, number } from './figures';
import { spectrumOf, type QuakeAnswer } from './quake';
import type { AnalysisSession } from './session';
import type { QuakeSettings } from './settings';

const MOST_ROWS = 25;
const [runIcon] = iconNames('player-play');

/**
 * The three panels. Two of them share their name with the kind of answer they can show; the push
 * has an answer of its own in the session.
 */
export type Shown = 'spectrum' | 'shake' | 'push';

/**
 * The function that comes back builds its elements anew from the session at each call. Nothing is
 * kept in the controls: a change goes to the settings through save, and a panel shows it when it
 * is built again.
 */
export function createQuake(app: HalvynContext, session: AnalysisSession): (kind: Shown) => HTMLElement[] {
  const { t } = app;
  // The change is merged into the settings that save hands over, not into those read when the
  // panel was built, so the other earthquake settings keep their latest values.
  const change = (next: Partial<QuakeSettings>) => void session.save((old) => ({ ...old, quake: { ...old.quake, ...next } }), 'frame.quake.undo');

  const select = (label: string, choices: readonly (readonly [string, string])[], value: string, take: (value: string) => void) => {
    const control = h('select', { class: 'select' }, choices.map(([id, text]) => h('option', { value: id, selected: id === value }, text)));
    control.onchange = () => take(control.value);
    return h('label', { class: 'field' }, h('span', null, label), control);
  };
  // The limits belong to the number as typed and include both ends. Text that gives no number
  // fails both comparisons and, like a number out of range, is replaced by the value from before
  // without saving.
  const field = (label: string, value: number, unit: string, low: number, high: number, take: (value: number) => void) => {
    const control = h('input', { defaultValue: number(value, 3), inputMode: 'decimal' });
    control.onchange = () => {
      const next = typedNumber(control.value);
      if (next >= low && next <= high) take(next);
      else control.value = control.defaultValue;
    };
    return h('label', { class: 'field' }, h('span', null, label), h('span', { class: 'unit-input' }, control, h('i', null, unit)));
  };
  // Whether a run is under way is read once, when the button is made, so the panel has to be built
  // again for the button to change.
  const go = (label: string, kind: Shown) => h('button', { type: 'button', class: 'button small primary', disabled: session.running, onclick: () => void (kind === 'push' ? session.runPush() : session.runQuake(kind)) }, icon(runIcon, 'small'), label);
  // Kept as a ratio but shown in per cent: 0.05 reads 5, and the limits of 0.1 and 30 stand for
  // 0.001 and 0.3.
  const damping = ({ xi }: QuakeSettings) => field(t('frame.quake.xi'), 100 * xi, '%', 0.1, 30, (value) => change({ xi: value / 100 }));

  // ---- what both give

  const table = (head: readonly string[], rows: readonly (readonly string[])[]) =>
    h('table', { class: 'table' }, h('thead', null, h('tr', null, head.map((text, at) => h('th', { class: at ? 'number' : '' }, text)))), h('tbody', null, rows.map((row) => h('tr', null, row.map((text, at) => h('td', { class: at ? 'number' : '' }, text))))));
  const drifts = (stories: readonly DriftRow[]) => {
    if (!stories.length) return [];
    // Drifts are shown by size alone and rounded to hundredths before they are written in the
    // person's unit.
    const long = (value: number) => lengths.num(Math.round(Math.abs(value) * 100) / 100);
    // When there is no mark for the unit, the heading stands without a comma.
    const unit = (text: string) => [text, lengths.mark()].filter(Boolean).join(', ');
    // A drift of 0.0025 of the height reads 1/400. Null and zero both give a dash, which also
    // avoids dividing by zero.
    const ratio = (value: number | null) => (value ? `1/${Math.round(1 / value)}` : '–');
    // The rows are turned round so that the last storey heads the table. The map has made a new
    // array by then, so the answer itself keeps its order.
    return [table([t('frame.lat.col-storey'), unit(t('frame.lat.col-height')), ...['X', 'Y'].flatMap((dir) => [unit(t('frame.lat.col-drift', { dir })), t('frame.ui.col-ratio')])],
      stories.map(({ name, h: high, dx, dy, ratioX, ratioY }) => [name, long(high), long(dx), ratio(ratioX), long(dy), ratio(ratioY)]).reverse())];
  };
  // Each member of the model has twelve numbers in ends, six for its start and six for its end, in
  // the order of the columns: member 2 begins at 24 and its far end at 30. The frame is the one in
  // the answer and not the present one, because the positions have to match.
  const forces = ({ ends, frame }: QuakeAnswer) => {
    const worst = new Map<string, number[]>();
    frame.model.members.forEach(({ id, from }, at) => {
      // Pieces of one member carry the same ref and come together in one row; a member without a
      // source stands under its own id.
      const ref = from?.ref ?? id;
      const own = worst.get(ref) ?? [0, 0, 0, 0, 0, 0];
      // Each column keeps its own largest size over both ends and all pieces. The six numbers of a
      // row may therefore come from different places and need not act together.
      worst.set(ref, own.map((value, k) => Math.max(value, Math.abs(ends[12 * at + k]), Math.abs(ends[12 * at + 6 + k]))));
    });
    // Sorted by the larger of the two bending moments, My and Mz, before the cut, so the rows left
    // out are those that bend least.
    const rows = [...worst].sort(([, a], [, b]) => Math.max(b[4], b[5]) - Math.max(a[4], a[5])).slice(0, MOST_ROWS);
    return table([t('frame.ui.col-member'), 'N, kN', 'Vy, kN', 'Vz, kN', 'T, kNm', 'My, kNm', 'Mz, kNm'], rows.map(([ref, [N, Vy, Vz, T, My, Mz]]) => [session.labelOf(ref), ...[N, Vy, Vz].map(kN), ...[T, My, Mz].map(kNm)]));
  };

  // ---- the design spectrum

  const spectrum = (): HTMLElement[] => {
    const { quake } = session.now.settings;
    // An answer of the other kind is not shown here; the panel then has only its button and its
    // inputs.
    const found = session.quake?.kind === 'spectrum' ? session.quake : null;
    const { rows, made } = spectrumOf(session.now.settings);
    // One row to a line, period first and then acceleration, in the same form that is read back
    // below.
    const typed = h('textarea', { class: 'input', rows: 3, 'aria-label': t('frame.quake.rows'), placeholder: '0 0.4\n0.1 1\n0.6 1', value: quake.rows.map((row) => row.join(' ')).join('\n') });
    typed.onchange = () => change({ rows: typed.value.split('\n').flatMap((line): [number, number][] => {
      // Blanks and semicolons separate the numbers but a comma does not, so "0,1 0,4" stays two
      // fields. Anything after the second is ignored.
      const [T, Sa] = line.trim().split(/[\s;]+/).map(typedNumber);
      // A comparison with NaN or with a missing number is false, so an unfinished or negative line
      // drops out and the others are kept.
      return T >= 0 && Sa >= 0 ? [[T, Sa]] : [];
    }) });
    // The remark on raised forces appears only above 1.001, so that a factor of 1 with a rounding
    // error says nothing. The chart marks the frame's own periods once its modes are known, and
    // its axis is in g when the spectrum was made from the settings, else in the chosen unit.
    return [
      h('div', { class: 'frame-bar' }, go(t('frame.quake.spectrum-run'), 'spectrum')),
      ...(found ? [
        h('p', { class: 'frame-notes' }, found.shear!.map((V, axis) => t('frame.quake.shear', { dir: 'XY'[axis], V: kN(V) })).join(' '), found.raised! > 1.001 ? ` ${t('frame.quake.raised', { f: number(found.raised!, 2) })}` : ''),
        ...drifts(found.stories), forces(found),
      ] : []),
      h('div', { class: 'frame-quake' },
        h('p', { class: 'muted' }, t(made ? 'frame.quake.made' : rows.length ? 'frame.quake.typed' : 'frame.quake.none')),
        h('div', { class: 'fields' },
          select(t('frame.quake.unit'), UNITS, quake.unit, (unit) => change({ unit: unit as AccelerationUnit })),
          damping(quake),
          select(t('frame.quake.method'), COMBINATIONS.map((each) => [each, t(`frame.quake.${each}`)]), quake.method, (method) => change({ method: method as Combination })),
          select(t('frame.quake.rule'), [['percent', '100 / 30'], ['srss', t('frame.quake.srss')]], quake.rule, (rule) => change({ rule: rule as QuakeSettings['rule'] })),
        ),
        h('label', { class: 'field' }, h('span', null, t('frame.quake.rows')), typed),
        ...(rows.length ? [lineChart({ title: t('frame.quake.rows'), x: 'T, s', y: made ? 'g' : UNITS.find(([id]) => id === quake.unit)![1], xs: rows.map(([T]) => T), ys: rows.map(([, Sa]) => Sa), marks: session.swing?.rows.map(({ period }) => period) ?? [] })] : []),
      ),
    ];
  };

  // ---- a ground motion

  const open = () => void app.guard(async () => {
    const [file] = await app.host.openFile([{ description: t('frame.quake.record'), extensions: ['.txt', '.at2', '.csv', '.dat'] }], false);
    // Closing the dialog without a file changes nothing.
    if (!file) return;
    const found = parseGroundMotion(new TextDecoder().decode(await file.bytes()), { dt: session.now.settings.quake.dt });
    // A file that cannot be read leaves the earlier record and the settings as they were.
    if (!found.ok) return void app.status(t(`frame.quake.err.${found.error}`), true);
    // The record is kept before the settings turn to it, so that the kind "record" finds its
    // motion there.
    session.keepRecord({ name: file.name, motion: found.motion });
    change({ kind: 'record' });
    app.status(t('frame.quake.loaded', { n: found.n, dt: number(found.motion.dt, 4) }), false, true);
  });
  const shake = (): HTMLElement[] => {
    const { quake } = session.now.settings;
    const found = session.quake?.kind === 'shake' ? session.quake : null;
    const { record } = session;
    // The answer holds one value for each step, so the time is position times step: with a dt of
    // 0.01 the third value lies at 0.02 s.
    const times = found && Float64Array.from({ length: found.roof!.length }, (_, at) => at * found.dt!);
    // Choosing the record when none is loaded opens a file instead, and the settings change only
    // after it was read. The field amp has two meanings: a factor on a record, and a peak in g for
    // the other motions. The fields below it follow the kind, so a sine asks for frequency and
    // cycles and a pulse for its duration. Base forces are divided by 1000 to be drawn in kN.
    return [
      h('div', { class: 'frame-bar' }, go(t('frame.quake.shake-run'), 'shake'), h('button', { type: 'button', class: 'button quiet small', onclick: open }, t('frame.quake.open'))),
      ...(found ? [
        h('div', { class: 'frame-charts' },
          lineChart({ title: t('frame.quake.roof'), x: 's', y: 'mm', xs: times!, ys: found.roof! }),
          lineChart({ title: t('frame.quake.base'), x: 's', y: 'kN', xs: times!, ys: found.pull!.map((V) => V / 1000) })),
        ...drifts(found.stories), forces(found),
      ] : []),
      h('div', { class: 'frame-quake' },
        h('p', { class: 'muted' }, t('frame.quake.about')),
        h('div', { class: 'fields' },
          select(t('frame.quake.motion'), [...SHAKES, 'record' as const].map((each) => [each, each === 'record' && record ? record.name : t(`frame.quake.${each}`)]), quake.kind, (kind) => (kind === 'record' && !record ? open() : change({ kind: kind as Shake | 'record' }))),
          select(t('frame.quake.dir'), [['0', 'X'], ['1', 'Y']], String(quake.axis), (axis) => change({ axis: axis === '1' ? 1 : 0 })),
          quake.kind === 'record' ? field(t('frame.quake.scale'), quake.amp, '×', 0.001, 1000, (amp) => change({ amp })) : field(t('frame.quake.amp'), quake.amp, 'g', 0.001, 10, (amp) => change({ amp })),
          quake.kind === 'record' && select(t('frame.quake.unit'), UNITS, quake.unit, (unit) => change({ unit: unit as AccelerationUnit })),
          quake.kind === 'sine' && field(t('frame.quake.f'), quake.f, 'Hz', 0.05, 50, (f) => change({ f })),
          quake.kind === 'sine' && field(t('frame.quake.cycles'), quake.cycles, ' ', 1, 500, (cycles) => change({ cycles })),
          quake.kind.startsWith('pulse') && field(t('frame.quake.dur'), quake.dur, 's', 0.01, 60, (dur) => change({ dur })),
          damping(quake),
        ),
      ),
    ];
  };

  // ---- how much it takes until it gives way

  const push = (): HTMLElement[] => {
    // The direction is the same setting that the ground motion uses, so changing it in one panel
    // changes it in the other.
    const { quake } = session.now.settings;
    const { push: found } = session;
    // The words tell the last point of the curve, which needs at least one point: a V of 400
    // against a W of 4000 reads as 10 per cent. The table of hinges stops at a hundred rows, in
    // the order of the answer.
    return [
      h('div', { class: 'frame-bar' }, go(t('frame.push.run'), 'push')),
      ...(found ? [
        h('p', { class: 'frame-notes' }, t(`frame.push.${found.ended}`, { V: kN(found.points[found.points.length - 1].V), part: number((100 * found.points[found.points.length - 1].V) / found.W, 0) }), found.elastic ? ` ${t('frame.push.elastic', { n: found.elastic })}` : ''),
        h('div', { class: 'frame-charts' }, lineChart({ title: t('frame.push.curve'), x: `${t('frame.quake.roof')}, mm`, y: 'kN', xs: found.points.map(({ u }) => u), ys: found.points.map(({ V }) => V / 1000) })),
        ...(found.hinges.length ? [table([t('frame.push.hinge'), t('frame.push.end'), `${t('frame.quake.base')}, kN`], found.hinges.slice(0, 100).map(({ ref, end, V }) => [session.labelOf(ref), t(`frame.ui.end-${end}`), kN(V)]))] : []),
      ] : []),
      h('div', { class: 'frame-quake' },
        h('p', { class: 'muted' }, t('frame.push.about')),
        h('div', { class: 'fields' }, select(t('frame.quake.dir'), [['0', 'X'], ['1', 'Y']], String(quake.axis), (axis) => change({ axis: axis === '1' ? 1 : 0 })))),
    ];
  };

  // Whatever is neither spectrum nor shake is the push, the only kind left in Shown.
  return (kind) => (kind === 'spectrum' ? spectrum() : kind === 'shake' ? shake() : push());
}

/**
 * The first of each pair is what the settings store, the second what the person reads. It stands
 * below the function that uses it, which works because the panels are built only after the module
 * has loaded.
 */
const UNITS = [['g', 'g'], ['ms2', 'm/s²'], ['mms2', 'mm/s²']] as const;
