/// A dialog that shows an upright face, of a wall or of a curtain system, whose parts are dragged, added and removed.
/// Each change is written at once, as a step of its own. A picked part also takes typed values.

import { distance, type Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import './face-editor.css';

export interface FacePart {
  id: string;
  as: 'body' | 'opening' | 'edge' | 'line' | 'grip' | 'mark' | 'lines'; // a mark is only looked at
  points: readonly Point[]; // one for a grip
  title: string;
  off?: boolean; // drawn lightly
  color?: string; // that it is filled with
  segs?: readonly number[]; // of thin lines, four numbers each
}

export interface Face {
  parts: readonly FacePart[]; // later ones lie over the others
  /// What a drag of a part comes to: how it looks meanwhile, and the change.
  drag(id: string, from: Point, to: Point): { shape: readonly Point[]; write(): unknown } | null;
  /// A double click on a part, or beside them all with an empty id.
  add(id: string, at: Point): unknown;
  remove(id: string): unknown;
  fields(id: string): readonly HTMLElement[];
}

const GRIP = 5; // px
const CLICK = 4; // px
const MARGIN = 0.08;
const SVG = 'http://www.w3.org/2000/svg';

export interface FaceEditor {
  title: string;
  hint: string;
  tools?: readonly HTMLElement[];
  read(): Face | null; // as it is now; null when it is gone
  busy(): boolean; // what `read` looks at still follows a change
}

export function openFaceEditor({ title, hint, tools = [], read, busy }: FaceEditor): Promise<unknown> {
  const canvas = document.createElementNS(SVG, 'svg');
  canvas.classList.add('face-canvas');
  canvas.setAttribute('role', 'group');
  canvas.setAttribute('aria-label', title);
  const fields = h('div', { class: 'face-fields' });
  let face: Face | null = null;
  let picked = '';
  let drag: { id: string; from: Point; at: Point } | null = null;

  const mmPerPx = () => 1 / (canvas.getScreenCTM()?.a || 1);
  const pointOf = ({ clientX, clientY }: MouseEvent): Point => {
    const place = new DOMPoint(clientX, clientY).matrixTransform(canvas.getScreenCTM()?.inverse());
    return [place.x, -place.y];
  };
  const path = (points: readonly Point[], closed: boolean) => `M${points.map(([x, y]) => `${x} ${-y}`).join('L')}${closed ? 'Z' : ''}`;
  const node = ({ as, points, id, title: name, off, color, segs = [] }: FacePart): SVGElement => {
    const made = document.createElementNS(SVG, 'path');
    const r = GRIP * mmPerPx();
    const [[x, y] = [0, 0]] = points;
    const outline: readonly Point[] = as === 'grip' ? [[x - r, y - r], [x + r, y - r], [x + r, y + r], [x - r, y + r]] : points;
    const thin = Array.from({ length: segs.length / 4 }, (_, i) => `M${segs[4 * i]} ${-segs[4 * i + 1]}L${segs[4 * i + 2]} ${-segs[4 * i + 3]}`).join('');
    made.setAttribute('d', as === 'lines' ? thin : path(outline, as !== 'edge' && as !== 'line' && as !== 'mark'));
    made.setAttribute('class', `${as}${off ? ' off' : ''}${id && id === picked ? ' picked' : ''}`);
    if (color) made.style.fill = `color-mix(in srgb, ${color} 65%, transparent)`;
    if (as === 'mark' || as === 'lines') return made;
    made.dataset.part = id;
    if (as !== 'body') {
      made.tabIndex = 0;
      made.setAttribute('role', 'button');
      made.setAttribute('aria-label', name);
    }
    return made;
  };
  const draw = () => {
    if (!face) return;
    const nodes = face.parts.flatMap((part) => {
      if (part.as !== 'edge' && part.as !== 'line') return [node(part)];
      // a wide line under it is easier to hit
      const wide = node(part);
      wide.setAttribute('class', 'reach');
      wide.removeAttribute('tabindex');
      wide.setAttribute('aria-hidden', 'true');
      return [wide, node(part)];
    });
    const names = face.parts.flatMap(({ as, points, title: name }) => {
      if (as !== 'mark') return [];
      const [x, y] = points.reduce((best, p) => (p[1] > best[1] + 1 ? p : best));
      const label = document.createElementNS(SVG, 'text');
      label.setAttribute('x', String(x));
      label.setAttribute('y', String(-y - 4 * mmPerPx()));
      label.setAttribute('font-size', String(11 * mmPerPx()));
      label.textContent = name;
      return [label];
    });
    canvas.replaceChildren(...nodes, ...names);
  };
  const refresh = () => {
    face = read();
    if (!face) return void dialog.close();
    const all = face.parts.flatMap(({ points }) => points);
    const [xs, ys] = [all.map(([x]) => x), all.map(([, y]) => y)];
    const [x0, x1, y0, y1] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
    const spare = Math.max(x1 - x0, y1 - y0) * MARGIN;
    canvas.setAttribute('viewBox', [x0 - spare, -y1 - spare, x1 - x0 + 2 * spare, y1 - y0 + 2 * spare].join(' '));
    if (!face.parts.some(({ id }) => id === picked)) picked = '';
    draw();
    fields.replaceChildren(...(picked ? face.fields(picked) : []));
  };
  const follow = () => {
    if (!dialog.element.isConnected) return;
    if (busy()) setTimeout(follow, 20);
    else refresh();
  };
  const write = (work: () => unknown) => {
    work();
    setTimeout(follow);
  };
  /// Picking leaves the parts in place: a double click needs the same ones twice.
  const pick = (id: string) => {
    picked = id;
    for (const each of canvas.children) each.classList.toggle('picked', each instanceof SVGElement && each.dataset.part === id && !each.classList.contains('reach'));
    fields.replaceChildren(...(id && face ? face.fields(id) : []));
  };
  const ghost = document.createElementNS(SVG, 'path');
  ghost.setAttribute('class', 'ghost');
  const partAt = ({ target }: Event) => (target instanceof SVGElement ? (target.dataset.part ?? '') : '');

  canvas.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    pick(partAt(event));
    const from = pointOf(event);
    drag = picked ? { id: picked, from, at: from } : null;
  });
  canvas.addEventListener('pointermove', (event) => {
    if (!drag || !face) return;
    drag.at = pointOf(event);
    if (distance(drag.from, drag.at) <= CLICK * mmPerPx()) return;
    // the pointer may leave the picture while it drags
    canvas.setPointerCapture(event.pointerId);
    const result = face.drag(drag.id, drag.from, drag.at);
    if (!result) return ghost.remove();
    ghost.setAttribute('d', path(result.shape, false));
    canvas.append(ghost);
  });
  canvas.addEventListener('pointerup', () => {
    const done = drag;
    drag = null;
    ghost.remove();
    const result = done && distance(done.from, done.at) > CLICK * mmPerPx() ? face?.drag(done.id, done.from, done.at) : null;
    if (result) write(result.write);
  });
  // a double click marks text near by, which the browser would then drag along
  canvas.addEventListener('dragstart', (event) => event.preventDefault());
  canvas.addEventListener('mousedown', (event) => event.detail > 1 && event.preventDefault());
  canvas.addEventListener('pointercancel', () => {
    drag = null;
    ghost.remove();
  });
  canvas.addEventListener('dblclick', (event) => {
    write(() => face?.add(partAt(event), pointOf(event)));
  });
  canvas.addEventListener('focusin', (event) => {
    const id = partAt(event);
    if (id && id !== picked && !drag) pick(id);
  });

  const dialog = openDialog({
    title,
    size: 'wide',
    class: 'face-editor',
    content: [tools.length ? h('div', { class: 'face-fields', onchange: () => setTimeout(follow) }, [...tools]) : null, canvas as unknown as Node, fields],
    note: hint,
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  });
  dialog.element.addEventListener('keydown', (event) => {
    if (!picked || (event.key !== 'Delete' && event.key !== 'Backspace') || event.target instanceof HTMLInputElement) return;
    event.preventDefault();
    write(() => face?.remove(picked));
  });
  // what is typed into a field is written by the field, and seen here a moment later
  fields.addEventListener('change', () => setTimeout(follow));
  refresh();
  return dialog.closed;
}
