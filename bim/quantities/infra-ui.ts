/// What an infrastructure model holds, at a glance: alignments with their stations, elements by class with
/// the quantities they state, pipes by diameter. A row selects what it counts; alignments can be saved as a file of
/// their own.

import { busy } from '../../shell/busy/busy';
import { openDialog, type Dialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { formatLocale } from '../../shell/texts/i18n';
import { isMetric } from '../../shell/units/display';
import { classLabel } from '../core/class-names';
import { displayUnit } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import { nextTurn } from '../ifc/api';
import { distance } from '../ifc/geometry/math';
import type { AlignmentModel } from '../ifc/infra/alignment-model';
import { readPipes, type Pipe } from '../ifc/infra/pipes';
import { summary } from '../ifc/infra/quantities-file';
import { readAlignments } from '../ifc/infra/read-alignments';
import { read43 } from '../ifc/infra/read43';

const FOOT = 0.3048; // m

/**
 * Reads the open model, lays its contents out as tables and stays pending until the dialog is
 * closed. Without an open model it does nothing.
 */
export async function openInfrastructure(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  const file = entry.ifc.api.file(entry.ifc.mid);
  const metric = isMetric(displayUnit());
  const { alignments, reading, pipes } = await busy({ title: t('infra.reading') }, async () => {
    // Alignments are read in the display unit already, so their figures are printed without
    // conversion, unlike the metres that go through amount.
    const alignments = readAlignments(file, { units: metric ? 'm' : 'ft', t });
    // The readers run without a break of their own; giving up the turn between them lets the page
    // repaint.
    await nextTurn();
    const reading = read43(file);
    await nextTurn();
    return { alignments, reading, pipes: readPipes(file) };
  });

  const number = (value: number, digits = 2) => new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: digits }).format(value);
  const unit = metric ? 'm' : 'ft';
  // Takes metres, square metres or cubic metres by power. In feet, 10 m² is divided by 0.3048² and
  // reads 107.64 ft².
  const amount = (value: number, power = 1) => `${number(value / (metric ? 1 : FOOT ** power))} ${unit}${['', '²', '³'][power - 1]}`;
  // Gives false for a table without rows, which lets the dialog tell whether there is anything to
  // show.
  const table = (title: string, heads: string[], rows: HTMLElement[]) =>
    rows.length > 0 && h('section', { class: 'stack' }, h('h3', null, t(title)), h('table', { class: 'table' }, h('thead', null, h('tr', null, heads.map((key, at) => h('th', { class: at ? 'number' : '' }, t(key))))), h('tbody', null, rows)));
  const row = (name: string, cells: string[], ids: readonly number[] = []) => {
    const keys = ids.map((id) => entry.model.keyBase + id);
    // The dialog is declared further down; this works because show runs on a click, after the
    // dialog has been opened.
    const show = () => {
      dialog.close();
      app.select(keys, { frame: true });
    };
    // Rows without ids, such as those of alignments, get a plain name instead of a button.
    const head = keys.length ? h('button', { type: 'button', class: 'button plain small', 'data-tip': t('infra.show'), onclick: show }, name) : name;
    return h('tr', null, h('td', null, head), cells.map((cell) => h('td', { class: 'number' }, cell)));
  };

  const ofAlignment = (model: AlignmentModel) => {
    const { radius, gradient } = limitsOf(model);
    const cells = [model.start, model.end, model.length].map((value) => `${number(value)} ${unit}`);
    // A zero from limitsOf means there is none and leaves the cell blank. Gradients are ratios:
    // 0.025 reads 2.5 %.
    return row(model.name, [...cells, radius ? `${number(radius)} ${unit}` : '', gradient ? `${number(gradient * 100)} %` : '']);
  };
  const ofClass = ({ cls, predefined, count, length, area, volume, counted }: ReturnType<typeof summary>[number]) => {
    const kind = predefined && predefined !== 'NOTDEFINED' ? ` (${predefined.toLowerCase().replaceAll('_', ' ')})` : '';
    // The summary's row is matched to its elements by class and predefined type together; by class
    // alone, a click would select the other kinds too.
    const ids = reading.elements.filter((one) => one.cls === cls && one.predefined === predefined).map(({ id }) => id);
    // A sum shows only if counted has something for that quantity, so a blank is not mistaken for
    // a measured zero.
    return row(classLabel(cls, count) + kind, [number(count), counted.length ? amount(length) : '', counted.area ? amount(area, 2) : '', counted.volume ? amount(volume, 3) : ''], ids);
  };
  const ofBore = ([bore, some]: [number, Pipe[]]) => {
    // Run lengths come from the two ends in millimetres and are brought to metres for amount: 3000
    // mm is 3 m, or 9.84 ft.
    const length = some.reduce((sum, { body }) => sum + distance(body.a, body.b), 0) / 1000;
    // Bores stay in millimetres until here, so inches need 25.4: 114.3 mm reads 4.5 in. Zero
    // stands for an unknown bore.
    const name = bore ? (metric ? `${number(bore, 1)} mm` : `${number(bore / 25.4)} in`) : t('infra.bore.none');
    return row(name, [number(some.length), amount(length)], some.map(({ id }) => id));
  };

  // pipes whose shape tells no run: they are counted, and their length is missing in the sums
  const bodiless = pipes.problems.filter(({ code }) => code === 'pipes.body').map(({ vars }) => vars.id);
  const unread = bodiless.length ? [row(t('infra.pipes.unread'), [number(bodiless.length), '–'], bodiless)] : [];
  // Alignments have a table of their own and would otherwise be listed twice.
  const elements = summary(reading).filter(({ cls }) => cls !== 'IfcAlignment');
  // A note that several alignments share is printed once.
  const notes = [...new Set(alignments.flatMap((model) => model.notes ?? []))];
  const parts = [
    table('infra.alignments', ['infra.alignment', 'infra.start', 'infra.end', 'infra.length', 'infra.radius', 'infra.gradient'], alignments.map(ofAlignment)),
    notes.length > 0 && h('p', { class: 'muted' }, notes.join(' ')),
    table('infra.elements', ['infra.element', 'infra.count', 'infra.length', 'infra.area', 'infra.volume'], elements.map(ofClass)),
    table('infra.pipes', ['infra.bore', 'infra.count', 'infra.length'], [...byBore(pipes.pipes).map(ofBore), ...unread]),
    unread.length > 0 && h('p', { class: 'muted' }, t('infra.pipes.unread.why', { n: bodiless.length })),
  ];
  const dialog: Dialog = openDialog({
    title: t('infra.open'),
    content: h('div', { class: 'stack' }, parts.some(Boolean) ? parts : h('p', { class: 'muted' }, t('infra.none'))),
    size: 'wide',
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }, ...(alignments.length ? [{ id: 'save', label: t('infra.save') }] : [])],
    // Closing answers true; saving answers false, so the dialog stays open after the download.
    async accept(button) {
      if (button === 'close') return true;
      const { writeAlignments } = await import('../ifc/infra/write-alignments');
      const name = entry.name.replace(/\.ifc$/i, '');
      // The units must be those the alignments were read in, since their numbers are handed over
      // unconverted.
      await app.guard(() => app.host.download(writeAlignments(alignments, { units: unit, name }), `${name}-alignments.ifc`, 'application/x-step'));
      return false;
    },
  });
  await dialog.closed;
}

/// The tightest curve and the steepest slope, 0 where there is none.
export function limitsOf({ h: plan, v }: Pick<AlignmentModel, 'h' | 'v'>): { radius: number; gradient: number } {
  // Signs are dropped and zeros, which mean straight, are left out, or any straight would win as
  // the tightest: 0, -300 and 500 give 300.
  const radii = plan.flatMap(({ r0, r1 }) => [Math.abs(r0), Math.abs(r1)]).filter((r) => r > 0);
  const gradients = (v ?? []).flatMap(({ g0, g1 }) => [Math.abs(g0), Math.abs(g1)]);
  // Math.min of nothing is Infinity, hence the check for an empty list; the 0 given to Math.max
  // does the same for slopes. Slopes of -0.03 and 0.02 give 0.03.
  return { radius: radii.length ? Math.min(...radii) : 0, gradient: Math.max(0, ...gradients) };
}

/// Pipes by outer diameter to a tenth of a millimetre, the thinnest first.
function byBore(pipes: readonly Pipe[]): [bore: number, pipes: Pipe[]][] {
  const groups = new Map<number, Pipe[]>();
  for (const pipe of pipes) {
    // Rounding comes before grouping so that measuring noise doesn't split a size: 114.26 and
    // 114.34 both fall under 114.3.
    const bore = Math.round(pipe.body.bore * 10) / 10;
    const group = groups.get(bore);
    if (group) group.push(pipe);
    else groups.set(bore, [pipe]);
  }
  // Compared as numbers, since the default sort goes by text and would put 100 before 20. An
  // unknown bore, 0, comes first.
  return [...groups].sort(([a], [b]) => a - b);
}
