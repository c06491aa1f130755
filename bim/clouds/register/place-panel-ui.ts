/// The panel that places one scan: its point pairs with what each is off by, and the fitting with the error of its
/// rounds.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h, type Child } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { Refined } from './refine';
import type { Pair, Session } from './register';
import { lengthText } from './lengths';

export interface PlaceActions {
  solve(): void;
  fit(): void;
  takeBack(): void;
  startPicking(typed: boolean): void;
  stopPicking(): void;
  refresh(): void; // there are other pairs
  redraw(): void; // a target was typed
}

/**
 * While `busy` is set, the buttons that start work are disabled and the error line is left as
 * `spark` last drew it.
 */
export interface PlaceState {
  name: string;
  busy: boolean;
  picking: 'pair' | 'typed' | null;
  fit: Refined | null;
}

export interface PlacePanel {
  show(session: Session, scan: number, state: PlaceState): void;
  /// Lets the person type the target of a pair.
  editTarget(pair: number): void;
  spark(errors: readonly number[]): void;
}

iconNames('crosshair', 'keyboard', 'circle-check');

const LITTLE = 0.25; // of the scan's surfaces

/**
 * The canvas is made once and put back by each `show`, so its drawing outlives a redraw of the
 * panel. `residuals` belongs to the rows of the latest `show` alone.
 */
export function placePanel(panel: HTMLElement, actions: PlaceActions): PlacePanel {
  const line = h('canvas', { class: 'spark', role: 'img' });
  let residuals: HTMLElement[] = [];

  // Writes by index, so the rows must exist already and stand in the order of the session's pairs.
  // A pair without a residual gets a dash.
  const showResiduals = (session: Session, scan: number) => {
    session.pairResiduals(scan).forEach((off, n) => (residuals[n].textContent = off === null ? '–' : off.toFixed(4)));
  };

  // Appends its output to `residuals`, so rows have to be made in pair order.
  const pairRow = (session: Session, scan: number, pair: Pair, n: number): HTMLElement => {
    const off = h('output', { class: 'off', 'data-tip': t('reg.pairs.col.residual') });
    residuals.push(off);
    // The three fields share this array, so typing one coordinate keeps the others. NaN stands for
    // one that is not given.
    const given = [0, 1, 2].map((k) => pair.target?.[k] ?? NaN) as [number, number, number];
    const fields = ['X', 'Y', 'Z'].map((axis, k) => {
      const field = h('input', { class: 'input', inputMode: 'decimal', placeholder: axis, 'aria-label': `${t('reg.pairs.col.target')} ${axis}` });
      field.value = Number.isFinite(given[k]) ? given[k].toFixed(4) : '';
      field.onchange = () => {
        // A decimal comma is accepted: "12,5" gives 12.5. Empty text has to be caught, since
        // Number('') would be 0 and pass for a real coordinate.
        const text = field.value.trim().replace(',', '.');
        given[k] = text ? Number(text) : NaN;
        field.setAttribute('aria-invalid', String(!!text && !Number.isFinite(given[k])));
        // The pair gets a copy, which may still hold NaN for coordinates not typed yet. Only the
        // residuals are rewritten, not the rows, so the person can go on to the next field.
        pair.target = [...given];
        showResiduals(session, scan);
        actions.redraw();
      };
      return field;
    });
    const remove = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('reg.pairs.remove', { n: n + 1 }), 'data-tip': t('reg.pairs.remove', { n: n + 1 }) }, icon('x', 'small'));
    // The row knows its pair by index, and removing one shifts those behind it, so the panel has
    // to be drawn again.
    remove.onclick = () => {
      session.removePair(scan, n);
      actions.refresh();
    };
    return h(
      'li',
      { class: 'pair' },
      h('b', null, String(n + 1)),
      h('span', { class: 'point', 'data-tip': `${t('reg.pairs.col.point')}: ${pair.p.map((value) => value.toFixed(4)).join(', ')}` }, pair.p.map((value) => value.toFixed(2)).join('  ')),
      off,
      remove,
      h('div', { class: 'target' }, fields),
    );
  };

  const button = (label: string, kind: string, run: () => void, busy: boolean, ...more: Child[]) =>
    h('button', { type: 'button', class: `button ${kind}`, disabled: busy, onclick: run }, more, label);

  return {
    show(session, n, { name, busy, picking, fit }) {
      const scan = session.scans[n];
      // Has to be noted before the children are replaced, because the focused control is lost with
      // them.
      const focus = focusPlace(panel);
      residuals = [];
      if (!scan) return panel.replaceChildren();
      const { cloud, how, hist, pairs } = scan;
      const first = n === 0;
      const alone = session.scans.length < 2;
      // A loose fit is reported ahead of a small overlap. An overlap of 0.2 brings the warning,
      // exactly 0.25 does not.
      const doubts = fit?.loose ? t('reg.fit.loose') : fit && fit.overlap < LITTLE ? t('reg.fit.little') : '';
      const about = how && h('p', { class: doubts ? 'how doubtful' : 'how' }, icon(doubts ? 'alert-triangle' : 'circle-check', 'small'), h('span', null, t(`reg.how.${how.method}`)), h('b', null, lengthText(how.rms, cloud.unit)));
      const undo = hist.length > 0 && button(t('reg.back'), 'quiet small', actions.takeBack, busy, icon('arrow-back-up', 'small'));
      if (undo) Object.assign(undo.dataset, { tip: t('reg.back.tip'), tipKeys: 'Ctrl+Z' });
      // A toggle: pressing the kind that is being picked stops it, pressing the other one starts
      // that kind.
      const picker = (kind: 'pair' | 'typed', label: string, look: string, symbol: string) =>
        h(
          'button',
          { type: 'button', class: `button ${look}`, disabled: busy, 'aria-pressed': String(picking === kind), onclick: () => (picking === kind ? actions.stopPicking() : actions.startPicking(kind === 'typed')) },
          icon(symbol, 'small'),
          t(label),
        );
      // The first scan stays fixed among the others, so it offers only typed targets and no
      // picking of pairs.
      const pairing = h(
        'section',
        null,
        h('h3', null, t(first ? 'reg.fixed.survey' : 'reg.pairs')),
        h('p', { class: 'muted' }, t(first ? 'reg.fixed.typed' : 'reg.pairs.intro')),
        h(
          'div',
          { class: 'line' },
          !first && picker('pair', 'reg.pairs.pick', '', 'crosshair'),
          picker('typed', 'reg.pairs.type', first ? '' : 'quiet', 'keyboard'),
        ),
        pairs.length > 0 && h('ol', { class: 'pairs' }, pairs.map((pair, k) => pairRow(session, n, pair, k))),
        pairs.length > 0 && button(t('reg.pairs.solve'), how ? '' : 'primary', actions.solve, busy),
      );
      // Absent for the first scan, and the canvas with it. The button stands out once the scan is
      // placed by some other method than the fit.
      const fitting =
        !first &&
        h(
          'section',
          null,
          h('h3', null, t('reg.fit')),
          h('p', { class: 'muted' }, t('reg.fit.intro')),
          button(t('reg.fit.go'), how && how.method !== 'fit' ? 'primary' : '', actions.fit, busy, icon('magnet', 'small')),
          line,
          fit &&
            h(
              'div',
              { class: 'facts' },
              h('div', { class: 'property' }, h('span', null, t('reg.fit.off')), h('b', null, lengthText(fit.rms, cloud.unit))),
              h('div', { class: 'property' }, h('span', null, t('reg.fit.overlap')), h('b', null, `${Math.round(fit.overlap * 100)} %`)),
            ),
          doubts && h('div', { class: 'notice warn' }, icon('alert-triangle'), h('div', null, h('span', null, doubts))),
        );
      panel.replaceChildren(
        h('div', { class: 'heading' }, h('h2', null, t('reg.place', { name })), undo),
        ...(about ? [about] : []),
        ...(first && !alone ? [h('p', { class: 'muted first' }, t('reg.fixed'))] : []),
        pairing,
        ...(fitting ? [fitting] : []),
      );
      // Only now are the outputs of the rows in `residuals`.
      showResiduals(session, n);
      // Comes after the canvas is in the panel, since drawing measures its size on the page.
      // During a run the line is not touched, or the rounds shown so far would give way to the
      // state's older fit.
      if (!busy) {
        line.hidden = !fit;
        if (fit) this.spark(fit.errors);
      }
      focus();
    },

    // Focuses the X field of the row. The pair must have been drawn by `show`; without its row
    // nothing happens.
    editTarget(pair) {
      panel.querySelectorAll<HTMLElement>('.pair')[pair]?.querySelector('input')?.focus();
    },

    spark(errors) {
      // Shown before it is drawn: a hidden canvas has no client size, and the fallback size would
      // be used.
      line.hidden = false;
      const last = errors.at(-1);
      if (last !== undefined) line.setAttribute('aria-label', t('reg.fit.errors', { first: errors[0].toFixed(4), last: last.toFixed(4) }));
      drawSpark(line, errors);
    },
  };
}

/// Keeps the focus on the same control while a panel is drawn anew.
export function focusPlace(panel: HTMLElement): () => void {
  // Queried anew on each call, because the controls of the first call are replaced by the time the
  // focus returns. Place in the list is what identifies a control.
  const controls = () => [...panel.querySelectorAll<HTMLElement>('button, input')];
  const at = controls().indexOf(document.activeElement as HTMLElement);
  return () => {
    // If the list became shorter, as after removing the last pair, the last control is taken. When
    // the focus was outside the panel, `at` is −1 and it is left there.
    if (at >= 0) (controls()[at] ?? controls().at(-1))?.focus({ preventScroll: true });
  };
}

const MARGIN = 3; // px

/// The errors as a line, the newest last.
function drawSpark(canvas: HTMLCanvasElement, errors: readonly number[]): void {
  const ratio = devicePixelRatio || 1;
  const width = canvas.clientWidth || 300;
  const height = canvas.clientHeight || 40;
  // The bitmap has device pixels: 300 by 40 at a ratio of 2 becomes 600 by 80. Setting the size
  // also clears the canvas and resets its transform, so the scaling below does not add up over
  // calls.
  Object.assign(canvas, { width: width * ratio, height: height * ratio });
  const ctx = canvas.getContext('2d');
  // One error makes no line, and would divide by zero below. The old drawing is gone by then.
  if (!ctx || errors.length < 2) return;
  ctx.scale(ratio, ratio);
  const high = Math.max(...errors);
  const low = Math.min(...errors);
  // The lower bound keeps tiny changes from filling the whole height: from 2 to 1.9999 the span is
  // 0.002, so the line falls by a twentieth. It also prevents a division by zero when all errors
  // are equal.
  const span = Math.max(high - low, high * 0.001, 1e-12);
  ctx.beginPath();
  errors.forEach((error, n) => {
    const x = MARGIN + (n / (errors.length - 1)) * (width - 2 * MARGIN);
    // Canvas y grows downwards, so the lowest error lies at the bottom margin: at a height of 40,
    // y is 37 for it and 3 for one a full span higher. The first lineTo of a new path only sets
    // its start.
    ctx.lineTo(x, height - MARGIN - ((error - low) / span) * (height - 2 * MARGIN));
  });
  // A canvas does not inherit the text colour for its strokes, so it is read from the computed
  // style at each drawing.
  ctx.strokeStyle = getComputedStyle(canvas).color;
  ctx.lineWidth = 1.5;
  ctx.lineJoin = 'round';
  ctx.stroke();
}
