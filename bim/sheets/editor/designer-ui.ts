/// Draws a title block on a paper of the sheet's size: frames, lines, texts with field codes, and the area for the views.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { PaperSize } from '../papers';
import { designSvg, LINE_WIDTH, TEXT_SIZE, type DesignerShape } from '../svg-block';

/**
 * Lets a person draw a title block with the pointer on an SVG page whose units are the paper's
 * millimetres, y counted downwards. Press, move and release make one shape: it lives in drawing
 * until the release, which either adds it to shapes or picks what lies under the click. The
 * variable picked is an index into shapes, and draw rebuilds the whole page from these three, so
 * it has to run after each change to them. On saving, the shapes become SVG text for the caller,
 * whose refusal is shown in the dialog.
 */
const KINDS = ['rect', 'line', 'text', 'area'] as const;
const CODES = '{{number}}, {{title}}, {{scale}}, {{date}}, {{revision}}, {{@project.name}}';
const STEP = 0.5; // mm to which points are drawn
const REACH = 1.5; // mm
const LEAST = 1;

/// `save` keeps the drawing and gives the refusal in words, or nothing. The block's name is asked for in `name`.
export function openDesigner({ t }: HalvynContext, [w, high]: PaperSize, save: (svg: string) => string | null, name: HTMLInputElement): void {
  let kind: DesignerShape['k'] = 'rect';
  const shapes: DesignerShape[] = [{ k: 'rect', x0: 10, y0: 10, x1: w - 10, y1: high - 10, w: 0.5 }];
  let drawing: DesignerShape | null = null;
  let picked = -1;
  const own = h('input', { class: 'input', value: name.value, maxLength: 80, autocomplete: 'off' });
  const width = h('input', { class: 'input', type: 'number', min: '0.05', max: '2', step: '0.05', value: String(LINE_WIDTH) });
  const words = h('input', { class: 'input', value: '{{title}}', maxLength: 200 });
  const size = h('input', { class: 'input', type: 'number', min: '1', max: '50', step: '0.5', value: String(TEXT_SIZE) });
  const bold = h('input', { type: 'checkbox', class: 'switch' });
  const error = h('p', { class: 'bad', role: 'alert' });
  const field = (label: string, control: HTMLElement, kinds: string) => h('label', { class: `field ${kinds}` }, h('span', null, t(label)), control);
  const fields = [field('sf.design.width', width, 'rect line'), field('sf.design.words', words, 'text words'), field('sf.design.size', size, 'text'), field('sf.design.bold', bold, 'text')];
  const tools = h('div', { class: 'segments', role: 'group' }, KINDS.map((each) => h('button', { type: 'button', 'data-kind': each, onclick: () => take(each) }, t(`sf.design.${each}`))));
  const drop = h('button', { type: 'button', class: 'button', onclick: () => remove() }, t('sf.design.drop'));

  const SVG = 'http://www.w3.org/2000/svg';
  const page = document.createElementNS(SVG, 'svg');
  page.setAttribute('class', 'design-page');
  page.setAttribute('viewBox', `0 0 ${w} ${high}`);
  // Caps the height at 56vh: a paper of 420 by 297 mm gets at most 79.2vh of width.
  page.style.width = `min(100%, ${(56 * w) / high}vh)`;
  page.style.aspectRatio = `${w} / ${high}`;
  // Lets the page take the focus, and with it the Delete and Backspace it listens for below.
  page.setAttribute('tabindex', '0');
  page.setAttribute('aria-label', t('sf.design.title'));
  const element = (shape: DesignerShape, i: number): SVGElement => {
    const { k, x0, y0, x1, y1, s = '' } = shape;
    const made = document.createElementNS(SVG, k === 'text' ? 'text' : k === 'line' ? 'line' : 'rect');
    const set = (values: Record<string, unknown>) => Object.entries(values).forEach(([key, value]) => made.setAttribute(key, String(value)));
    if (k === 'text') {
      set({ x: x0, y: y0, 'font-size': shape.size, 'font-weight': shape.bold ? 'bold' : 'normal' });
      made.textContent = s;
      if (/\{\{[^{}]+\}\}/.test(s)) made.classList.add('coded');
    } else {
      // A shape keeps its ends as they were drawn, so a drag to the left has x1 below x0. An SVG
      // rect needs the smaller corner and sizes that are not negative.
      set(k === 'line' ? { x1: x0, y1: y0, x2: x1, y2: y1 } : { x: Math.min(x0, x1), y: Math.min(y0, y1), width: Math.abs(x1 - x0), height: Math.abs(y1 - y0) });
      set(k === 'area' ? { fill: '#1961c014', stroke: '#1961c0', 'stroke-width': 0.4, 'stroke-dasharray': '3 2' } : { fill: 'none', stroke: '#000', 'stroke-width': shape.w });
      if (i < 0) set({ 'stroke-dasharray': '2 1.5' });
    }
    if (i >= 0 && i === picked) made.classList.add('picked');
    return made;
  };
  const draw = () => {
    page.replaceChildren(...shapes.map(element), ...(drawing ? [element(drawing, -1)] : []));
    drop.disabled = picked < 0;
  };
  const take = (next: DesignerShape['k']) => {
    kind = next;
    for (const each of tools.children) each.setAttribute('aria-pressed', String((each as HTMLElement).dataset.kind === kind));
    // A field shows when its classes name the tool, so the width serves both rect and line.
    for (const each of fields) each.hidden = !each.classList.contains(kind);
  };
  const remove = () => {
    // With nothing picked the count is 0; splice(-1, 1) would take out the last shape.
    shapes.splice(picked, picked < 0 ? 0 : 1);
    picked = -1;
    draw();
  };
  const at = ({ clientX, clientY }: PointerEvent): [number, number] => {
    const { left, top, width: wide } = page.getBoundingClientRect();
    // One scale does for both axes, as the page keeps the paper's proportions. With 420 mm shown
    // on 840 px, 33.7 px is 16.85 mm and goes to 17.
    const mm = (value: number) => Math.round((value * w) / wide / STEP) * STEP;
    return [mm(clientX - left), mm(clientY - top)];
  };
  /// The newest shape whose line or text lies under a point.
  const under = ([x, y]: [number, number]) =>
    shapes.findLastIndex(({ k, x0, y0, x1, y1, s = '', size: tall = 0 }) => {
      // The width is an estimate of 0.55 of the size per character: ten characters of size 4 reach
      // 22 mm. The text stands on y0 and so lies above it.
      if (k === 'text') return x >= x0 - REACH && x <= x0 + s.length * tall * 0.55 && y <= y0 + REACH && y >= y0 - tall;
      if (k === 'line') {
        const long = (x1 - x0) ** 2 + (y1 - y0) ** 2;
        // The nearest point of the line, held between its ends: on a line from 0 to 10, a click at
        // 13 gives 1.3, held at 1, and is 3 mm away. A stored line is at least LEAST long, so
        // there is no division by 0.
        const part = Math.min(1, Math.max(0, ((x - x0) * (x1 - x0) + (y - y0) * (y1 - y0)) / long));
        return Math.hypot(x - x0 - part * (x1 - x0), y - y0 - part * (y1 - y0)) <= REACH;
      }
      const [left, right, top, bottom] = [Math.min(x0, x1), Math.max(x0, x1), Math.min(y0, y1), Math.max(y0, y1)];
      // Only the edges count, so a click well inside a frame can still write a text there. These
      // distances are to endless lines, hence the bounds in the next step.
      const near = Math.min(Math.abs(x - left), Math.abs(x - right), Math.abs(y - top), Math.abs(y - bottom)) <= REACH;
      return near && x >= left - REACH && x <= right + REACH && y >= top - REACH && y <= bottom + REACH;
    });
  page.onpointerdown = (event) => {
    // Keeps the moves and the release coming when the pointer leaves the page.
    page.setPointerCapture(event.pointerId);
    const [x, y] = at(event);
    // An empty number field reads as NaN and falls back to the default, as does 0.
    drawing = { k: kind, x0: x, y0: y, x1: x, y1: y, ...(kind === 'text' ? { s: words.value, size: size.valueAsNumber || TEXT_SIZE, bold: bold.checked } : { w: width.valueAsNumber || LINE_WIDTH }) };
    draw();
  };
  page.onpointermove = (event) => {
    if (!drawing) return;
    const [x, y] = at(event);
    // A text moves as a whole. Its two ends stay equal, so the release treats it as a click.
    Object.assign(drawing, kind === 'text' ? { x0: x, y0: y, x1: x, y1: y } : { x1: x, y1: y });
    draw();
  };
  page.onpointerup = (event) => {
    const made = drawing;
    drawing = null;
    if (!made) return;
    const dragged = Math.hypot(made.x1 - made.x0, made.y1 - made.y0) >= LEAST;
    // a click on something picks it; elsewhere it writes the text
    const found = dragged ? -1 : under(at(event));
    picked = found;
    if (found < 0 && (dragged || (made.k === 'text' && made.s?.trim()))) {
      // Emptied in place, as shapes is a constant that the other functions share. Nothing is
      // picked at this point, so no index goes stale.
      if (made.k === 'area') shapes.splice(0, shapes.length, ...shapes.filter(({ k }) => k !== 'area')); // there is one
      shapes.push(made);
    }
    draw();
  };
  page.addEventListener('keydown', (event) => {
    if (event.key === 'Delete' || event.key === 'Backspace') remove();
  });
  take('rect');
  draw();
  openDialog({
    title: t('sf.design.title'),
    size: 'wide',
    content: h('div', { class: 'stack' }, h('p', null, t('sf.design.lede', { codes: CODES })), h('div', { class: 'design-bar' }, tools, fields, drop), page as unknown as Node, h('label', { class: 'field' }, h('span', null, t('sheet.own.name')), own), error),
    buttons: [{ id: '', label: t('shell.cancel') }, { id: 'save', label: t('sf.addblock') }],
    accept(answer) {
      if (!answer) return true;
      name.value = own.value;
      const refusal = shapes.length ? save(designSvg(shapes, { w, h: high })) : t('sf.design.empty');
      error.textContent = refusal ?? '';
      return !refusal;
    },
  });
}
