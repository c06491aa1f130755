/// The canvas on which nodes are set, wired and run. A run draws in the open model as one undo step, and first removes what
/// the last one drew, unless the person wants both.

import type { HalvynApi, PanelHandle } from '../../shell/addons/api';
import { download, iconButton, make, pick } from '../scripts/dom';
import { type Box, fitted, freePlace, short, showing, type View, zoomed } from './canvas';
import { cleaned, connect, type Graph, type GraphNode, type Kept, nextId, readGraph, runGraph, type Values } from './graph';
import { CATEGORIES, demo, LIBRARY, type LibraryInput, type LibraryNode } from './nodes';
import './visual-script.css';

const LARGEST_FILE = 2 * 1024 * 1024; // bytes
const MOST_UNDO = 100;
const READABLE = 0.75; // zoom
const STILL = 4; // pixels that a click may move
/**
 * The node types by name. A graph may hold a type that is not in here, so lookups allow for
 * undefined.
 */
const library: ReadonlyMap<string, LibraryNode> = new Map(LIBRARY.map((type) => [type.type, type]));

type Place = readonly [x: number, y: number];
/**
 * One end of a wire: a node's id, the key of its input or output, and which of the two it is.
 */
interface Port {
  node: string;
  key: string;
  side: 'in' | 'out';
}

/**
 * Builds the editor once and returns the handle of its tab. `graph` holds the truth and the
 * elements are made from it: an edit changes the graph, calls `save` to keep it and `redraw` to
 * show it. The functions use constants that are declared further down, so nothing may call them
 * before the whole body has run; the first `redraw` therefore stands near the end.
 */
export function makeEditor(api: HalvynApi): PanelHandle {
  const { t, storage } = api;
  const icon = (name: string) => globalThis.wjIconSet?.node(name);
  // `t` gives the key itself back where it has no text, which is how a missing one is noticed.
  const worded = (key: string, otherwise: string) => {
    const text = t(key);
    return text === key ? otherwise : text;
  };
  const nameOf = (type: string) => worded(`node.${type}`, type);
  const portName = (key: string) => worded(`port.${key}`, key);

  // ---- the graph, and what was there before

  let graph: Graph = readGraph(storage.get('graph')) ?? { nodes: [], links: [] };
  // Earlier states as JSON text, the latest at the end. As text they cannot change when the live
  // graph does.
  const past: string[] = [];
  const future: string[] = [];
  // The graph as it was last kept. `save` compares with it, and `travel` moves it to the other
  // list.
  let now = JSON.stringify(graph);
  /// Keeps what was changed.
  const save = () => {
    // An edit that changes nothing, such as a drag back to the same place, leaves no undo step and
    // does not empty the redo list.
    const next = JSON.stringify(graph);
    if (next === now) return;
    past.push(now);
    // Drops the oldest beyond 100: with 101 states it removes one, and below the limit the count
    // is negative, which splice takes as 0.
    past.splice(0, past.length - MOST_UNDO);
    future.length = 0;
    now = next;
    storage.set('graph', graph);
  };
  // Undo and redo in one: a state leaves `from`, and the present one goes to `to`. It does not go
  // through `save`, which would empty the redo list. The parsed graph has new node objects, while
  // the boxes hold the old ones, so the redraw is needed for later edits to reach the graph.
  const travel = (from: string[], to: string[]) => {
    const found = from.pop();
    if (!found) return;
    to.push(now);
    now = found;
    graph = JSON.parse(found) as Graph;
    storage.set('graph', graph);
    redraw();
  };
  // Results are kept by node id, and another graph may use the same ids, so they are cleared
  // before the redraw could paint them on the wrong nodes. The old graph stays within reach of
  // undo.
  const replaceGraph = (next: Graph) => {
    graph = next;
    out.clear();
    errors.clear();
    save();
    redraw();
    fit(READABLE);
  };
  const removeNode = (id: string) => {
    graph.nodes = graph.nodes.filter((node) => node.id !== id);
    // Links at either end go with the node, or they would point to an id that is no longer there.
    graph.links = graph.links.filter(({ from, to }) => from !== id && to !== id);
    save();
    redraw();
  };

  // ---- the canvas

  const wires = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  wires.setAttribute('aria-hidden', 'true');
  const loose = document.createElementNS('http://www.w3.org/2000/svg', 'path'); // the wire that is being drawn
  loose.setAttribute('class', 'loose');
  const world = make('div', { className: 'graph-world' });
  const hint = make('div', { className: 'graph-empty muted' }, make('p', {}, t('empty')), make('button', { type: 'button', className: 'button', onclick: () => replaceGraph(demo()) }, t('demo.open')));
  const canvas = make('div', { className: 'graph-canvas', tabIndex: -1 }, world, hint);
  canvas.setAttribute('role', 'group');
  canvas.setAttribute('aria-label', t('canvas'));
  const status = make('span', { className: 'grow muted' });
  status.setAttribute('role', 'status');
  const say = (text: string, bad = false) => {
    status.textContent = text;
    status.title = text;
    status.classList.toggle('bad', bad);
  };

  let view: View = { x: 0, y: 0, s: 1 };
  const look = (next: View) => {
    view = next;
    // Moved first and scaled second, so x and y stay pixels of the window at every zoom, as View
    // has them.
    world.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.s})`;
  };
  /// The place of the canvas under a place of the window.
  const under = ({ clientX, clientY }: { clientX: number; clientY: number }): Place => {
    // The reverse of what `look` sets: with x = 40 and s = 2, a pointer 140 pixels from the left
    // edge is over place (140 - 40) / 2 = 50.
    const { left, top } = canvas.getBoundingClientRect();
    return [(clientX - left - view.x) / view.s, (clientY - top - view.y) / view.s];
  };
  // The offset sizes leave the zoom out of account, so the box is in units of the canvas. The node
  // must have been drawn already.
  const extent = ({ id, x, y }: { id: string; x: number; y: number }): Box => [x, y, x + boxOf.get(id)!.offsetWidth, y + boxOf.get(id)!.offsetHeight];
  const fit = (least?: number) => {
    const boxes = graph.nodes.map(extent);
    // Without nodes the smallest and largest values would be infinite, and without a width the
    // canvas is not laid out, so the view stays as it is.
    if (!boxes.length || !canvas.clientWidth) return;
    const [x0, y0, x1, y1] = [0, 1, 2, 3].map((i) => Math[i < 2 ? 'min' : 'max'](...boxes.map((box) => box[i])));
    look(fitted({ x0, y0, x1, y1 }, [canvas.clientWidth, canvas.clientHeight], least));
  };

  // ---- nodes

  const boxOf = new Map<string, HTMLElement>();
  // What the nodes gave in the last run, by id. Kept apart from the graph, so it is neither saved
  // nor part of undo.
  const out = new Map<string, Values>();
  const errors = new Map<string, string>();
  const paint = (id: string) => {
    const box = boxOf.get(id);
    const type = library.get(graph.nodes.find((node) => node.id === id)?.type ?? '');
    if (!box) return;
    // An error takes precedence over values. Several outputs are shown with their names, a single
    // one without, and a node that has not run shows nothing.
    const [error, values] = [errors.get(id), out.get(id)];
    box.classList.toggle('failed', error !== undefined);
    const keys = type?.outputs ?? [];
    const lines = error !== undefined ? [worded(`error.${error}`, error)] : values ? keys.map(({ key }) => `${keys.length > 1 ? `${portName(key)}: ` : ''}${short(values[key])}`) : [];
    box.querySelector('.graph-value')!.textContent = lines.join('\n');
  };

  const choicesOf = (choices: LibraryInput['choices']): { value: string; label: string }[] => {
    // The empty value stands for the lowest level and is there even when no model is open.
    if (choices === 'levels') return [{ value: '', label: t('choice.lowest') }, ...(api.model.current() ? api.model.levels() : []).map(({ name }) => ({ value: name, label: name }))];
    if (choices === 'wallTypes') return api.defaults.options('halvyn.wall.type') ?? [];
    return (choices ?? []).map((value) => ({ value, label: worded(`choice.${value}`, value) }));
  };
  /// The field for a value that is set on the node, or null where only a link can bring one.
  const field = (node: GraphNode, { key, kind, default: usual, choices, unit }: LibraryInput, label: string): HTMLElement | null => {
    // Asks whether the node has the key, not whether it has a value: a kept null is a choice of
    // its own and must not fall back to the default.
    const value = () => (Object.hasOwn(node.v, key) ? node.v[key] : usual);
    const set = (next: Kept | undefined) => {
      // Removing the key brings the default back, and keeps the saved graph free of what was not
      // set.
      if (next === undefined) delete node.v[key];
      else node.v[key] = cleaned(next);
      save();
    };
    const named = <E extends HTMLElement>(element: E): E => {
      element.setAttribute('aria-label', label);
      return element;
    };
    if (kind === 'flag') {
      const box = named(make('input', { type: 'checkbox', checked: value() === true }));
      box.onchange = () => set(box.checked);
      return box;
    }
    if (choices) {
      const select = named(make('select', { className: 'select' }));
      const fill = () => {
        const chosen = String(value() ?? '');
        const all = choicesOf(choices);
        // A value that is not on offer, such as a level of another model, is added to the list.
        // Otherwise the field would show a choice that the node does not have.
        if (!all.some((each) => each.value === chosen)) all.push({ value: chosen, label: chosen });
        select.replaceChildren(...all.map((each) => new Option(each.label, each.value, false, each.value === chosen)));
      };
      fill();
      if (choices === 'levels') select.onfocus = fill; // the model may have others by now
      // An empty choice is kept as null, which `fill` turns into '' again when it looks for the
      // chosen option.
      select.onchange = () => set(select.value || null);
      return select;
    }
    // Other kinds of value cannot be typed in, so the row has just its name and its port.
    if (kind !== 'number' && kind !== 'text' && kind !== 'point') return null;
    const shown = () => {
      const is = value();
      return Array.isArray(is) ? is.join(', ') : String(is ?? '');
    };
    const input = named(make('input', { type: 'text', className: 'input', value: shown(), placeholder: usual === null && kind === 'number' ? t('auto') : '', inputMode: kind === 'number' ? 'decimal' : 'text' }));
    input.onchange = () => {
      const text = input.value.trim();
      // The second pattern matches nothing in a text with content, so a number stays in one piece
      // and "1,5" is read as 1.5. In a point the comma separates: "1000, 2000" gives two numbers.
      const numbers = text.split(kind === 'point' ? /[\s,;]+/ : /$^/).map((part) => Number(part.replace(',', '.')));
      // An emptied field goes back to its default, also for text.
      if (!text) set(undefined);
      else if (kind === 'text') set(text);
      else if (numbers.every(Number.isFinite) && numbers.length === (kind === 'point' ? 2 : 1)) set(kind === 'point' ? numbers : numbers[0]);
      input.value = shown(); // as before where it was no number
    };
    return unit ? make('span', { className: 'unit-input' }, input, make('i', {}, unit)) : input;
  };

  const portButton = (port: Port, label: string, wired: boolean) => {
    const button = make('button', { type: 'button', className: `graph-port${wired ? ' wired' : ''}`, title: t(`wire.${port.side}`) });
    button.setAttribute('aria-label', label);
    button.onpointerdown = (event) => {
      if (event.button === 0) wire(port, event);
    };
    // by the keyboard: Enter on an output, then on an input
    button.onclick = ({ detail }) => {
      // `detail` counts the clicks of a pointer and is 0 for a key. Pointer clicks were dealt with
      // on pointerdown already and would act twice.
      if (detail) return;
      if (held) join(held, port);
      else if (port.side === 'out') hold(port);
      else unplug(port);
    };
    return button;
  };

  const nodeBox = (node: GraphNode): HTMLElement => {
    const { id, type } = node;
    const known = library.get(type);
    const name = nameOf(type);
    const head = make('header', {}, make('b', {}, name), iconButton(icon('x'), t('node.remove', { name }), () => removeNode(id)));
    head.onpointerdown = (event) => {
      // A press on the remove button must reach that button and not begin a drag.
      if (event.button !== 0 || (event.target as Element).closest('button')) return;
      const [x, y, at] = [node.x, node.y, event];
      // Distances are measured from where the press began and divided by the zoom: at 0.5, 10
      // pixels move the node by 20. `save` runs at the end alone, so a whole drag is one undo
      // step.
      follow(event, ({ clientX, clientY }) => {
        node.x = Math.round(x + (clientX - at.clientX) / view.s);
        node.y = Math.round(y + (clientY - at.clientY) / view.s);
        place();
      }, save);
    };
    const rows: HTMLElement[] = (known?.inputs ?? []).map((input) => {
      const { key, own } = input;
      // A linked input shows no field, since the link brings its value. An input marked `own` has
      // no port and can be set on the node alone.
      const wired = graph.links.some((link) => link.to === id && link.in === key);
      const label = `${name}: ${portName(key)}`;
      const row = make('div', { className: 'graph-row' }, ...(own ? [] : [portButton({ node: id, key, side: 'in' }, label, wired)]), make('span', {}, portName(key)), ...(wired ? [] : [field(node, input, label) ?? '']));
      // `anchor`, `hold` and the end of a drawn wire find the port again through these two
      // attributes and the node's id.
      if (!own) Object.assign(row.dataset, { port: 'in', key });
      return row;
    });
    // Relies on the value being the first input of the slider type, since it takes over that row's
    // field.
    if (type === 'slider') rows.unshift(slider(node, rows[0]));
    const outputs = (known?.outputs ?? []).map(({ key }) => {
      const row = make('div', { className: 'graph-row out' }, make('span', {}, portName(key)), portButton({ node: id, key, side: 'out' }, `${name}: ${portName(key)}`, graph.links.some((link) => link.from === id && link.out === key)));
      Object.assign(row.dataset, { port: 'out', key });
      return row;
    });
    const box = make('section', { className: 'graph-node', tabIndex: 0 }, head, ...rows, ...outputs, make('pre', { className: 'graph-value' }));
    box.dataset.node = id;
    box.setAttribute('aria-label', name);
    const place = () => {
      box.style.translate = `${node.x}px ${node.y}px`;
      drawWires();
    };
    // Set here without `place`, because the box is not in the document yet and its ports cannot be
    // measured. `redraw` draws the wires once the boxes are in.
    box.style.translate = `${node.x}px ${node.y}px`;
    box.onkeydown = (event) => {
      const way = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }[event.key];
      // Acts when the box itself has the focus. In its fields, Delete and the arrows belong to the
      // text.
      if (event.target !== box || event.ctrlKey || event.metaKey) return;
      if (event.key === 'Delete' || event.key === 'Backspace') removeNode(id);
      else if (way) {
        // Ten units of the canvas at a press, and each press is kept as a step of its own.
        node.x += way[0] * 10;
        node.y += way[1] * 10;
        place();
        save();
      } else return;
      event.preventDefault();
      event.stopPropagation();
    };
    return box;
  };
  /// Moves with the value's field, which keeps the exact number.
  const slider = (node: GraphNode, valueRow: HTMLElement): HTMLElement => {
    const range = make('input', { type: 'range' });
    range.setAttribute('aria-label', nameOf('slider'));
    const input = valueRow.querySelector('input')!;
    const setUp = () => {
      // The limits are set before the value, since a range input forces its value between the
      // limits it has at that moment.
      for (const key of ['min', 'max', 'step'] as const) range[key] = String(node.v[key] ?? library.get('slider')!.inputs.find((each) => each.key === key)!.default);
      range.value = input.value;
    };
    setUp();
    // While the knob moves, the node follows but nothing is saved; the change event at the end
    // saves once, so the movement is a single undo step.
    range.oninput = () => {
      input.value = range.value;
      node.v.value = Number(range.value);
    };
    range.onchange = save;
    const row = make('div', { className: 'graph-row' }, range);
    // The row gets its parent only when `nodeBox` puts the box together, which is done by the time
    // a microtask runs. A changed limit bubbles up to the box after its own field has stored it,
    // so `setUp` reads the new one.
    queueMicrotask(() => row.parentElement!.addEventListener('change', (event) => event.target !== range && setUp()));
    return row;
  };

  // Makes the boxes anew, which would lose the keyboard focus. So the focused node and the label
  // of its element are noted first and looked up again afterwards, with the box itself as a
  // fallback. The boxes must be in the document before the wires are drawn, since the ports are
  // measured there.
  const redraw = () => {
    const active = document.activeElement;
    const [inNode, label] = [active?.closest<HTMLElement>('[data-node]')?.dataset.node, active?.getAttribute('aria-label')];
    boxOf.clear();
    for (const node of graph.nodes) boxOf.set(node.id, nodeBox(node));
    world.replaceChildren(wires, ...boxOf.values());
    for (const id of boxOf.keys()) paint(id);
    hint.hidden = graph.nodes.length > 0;
    drawWires();
    const box = inNode === undefined ? null : boxOf.get(inNode);
    if (box) ([...box.querySelectorAll<HTMLElement>('[aria-label]')].find((each) => each.getAttribute('aria-label') === label) ?? box).focus({ preventScroll: true });
  };

  const add = (type: string) => {
    if (!library.has(type)) return;
    // Aims at the middle of the visible part, a third of the way down, in units of the canvas.
    const [x, y] = [(canvas.clientWidth / 2 - view.x) / view.s - 90, (canvas.clientHeight / 3 - view.y) / view.s].map(Math.round);
    const id = nextId(graph);
    // Measured before the new node joins the graph, because that one has no box yet.
    const others = graph.nodes.map(extent);
    const added = { id, type, x, y, v: {} };
    graph.nodes.push(added);
    redraw(); // its size is known then
    const { offsetWidth, offsetHeight } = boxOf.get(id)!;
    [added.x, added.y] = freePlace([x, y], [offsetWidth, offsetHeight], others);
    // Saved after the final place is known, so adding a node is one undo step.
    save();
    redraw();
    look(showing(view, extent(added), [canvas.clientWidth, canvas.clientHeight]));
    boxOf.get(id)!.focus({ preventScroll: true });
  };

  // ---- wires

  const anchor = ({ node, key, side }: Port): Place | null => {
    // Keys go into a selector here, so characters with a meaning in CSS are escaped.
    const port = boxOf.get(node)?.querySelector(`[data-port="${side}"][data-key="${CSS.escape(key)}"] > .graph-port`);
    // A link may name a node or port that has no element, as with an unknown type; `drawWires`
    // then leaves that wire out.
    if (!port) return null;
    const { left, top, width, height } = port.getBoundingClientRect();
    return under({ clientX: left + width / 2, clientY: top + height / 2 });
  };
  const curve = ([x0, y0]: Place, [x1, y1]: Place): string => {
    // The handles reach half the distance sideways, but at least 30. From x = 0 to 200 both lie at
    // 100; between ports that stand above each other the wire still bends out.
    const bow = Math.max(30, Math.abs(x1 - x0) / 2);
    return `M${x0} ${y0}C${x0 + bow} ${y0} ${x1 - bow} ${y1} ${x1} ${y1}`;
  };
  const drawWires = () => {
    const paths = graph.links.flatMap(({ from, out: key, to, in: input }) => {
      const [start, end] = [anchor({ node: from, key, side: 'out' }), anchor({ node: to, key: input, side: 'in' })];
      if (!start || !end) return [];
      const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
      path.setAttribute('d', curve(start, end));
      return [path];
    });
    // The wire in hand is put back last, so redrawing during a drag does not lose it.
    wires.replaceChildren(...paths, loose);
  };

  // Set by a click or Enter on a port, and cleared by `join`, Escape or a press on the empty
  // canvas.
  let held: Port | null = null; // waits for its other end
  const hold = (port: Port | null) => {
    held = port;
    for (const each of canvas.querySelectorAll('.graph-port.held')) each.classList.remove('held');
    if (port) boxOf.get(port.node)?.querySelector(`[data-port="${port.side}"][data-key="${CSS.escape(port.key)}"] > .graph-port`)?.classList.add('held');
    say(port ? t('wire.held') : '');
  };
  const join = (one: Port, other: Port) => {
    // Goes first because it also clears the status line, which would otherwise wipe out the
    // message about a loop.
    hold(null);
    if (one.side === other.side) return;
    // Wires may be drawn from either end, but a link is stored from output to input.
    const [from, to] = one.side === 'out' ? [one, other] : [other, one];
    if (!connect(graph, from.node, from.key, to.node, to.key)) say(t('status.loop'), true);
    save();
    redraw();
  };
  const unplug = ({ node, key }: Port) => {
    graph.links = graph.links.filter((link) => link.to !== node || link.in !== key);
    save();
    redraw();
  };
  /// Draws a wire from a port to where the pointer is let go. From an input that has one, it takes that one's end along.
  const wire = (port: Port, event: PointerEvent) => {
    event.preventDefault();
    (event.currentTarget as HTMLElement).focus();
    // The second press of a wire made by two clicks: it joins at once and starts no drag.
    if (held && held.side !== port.side) return join(held, port);
    const taken = port.side === 'in' ? graph.links.find((link) => link.to === port.node && link.in === port.key) : undefined;
    // Pulling at a linked input keeps the far end fixed, so the same wire can be moved to another
    // input.
    const start: Port = taken ? { node: taken.from, key: taken.out, side: 'out' } : port;
    const from = anchor(start)!;
    let moved = false;
    const at = event;
    follow(event, (now) => {
      // Below four pixels it still counts as a click, so a shaky hand does not pull a wire off.
      if (!moved && Math.hypot(now.clientX - at.clientX, now.clientY - at.clientY) < STILL) return;
      if (!moved && taken) {
        graph.links = graph.links.filter((link) => link !== taken);
        drawWires();
      }
      moved = true;
      // Drawn from output to input in both cases, or the curve would bend the wrong way.
      loose.setAttribute('d', start.side === 'out' ? curve(from, under(now)) : curve(under(now), from));
    }, (end) => {
      loose.removeAttribute('d');
      // A plain click picks the port up to wait for its other end; on an input that is linked
      // already it picks up nothing.
      if (!moved) return hold(taken ? null : port);
      // The canvas has captured the pointer, so the event does not tell what lies under it and the
      // place is looked up.
      const row = end && document.elementFromPoint(end.clientX, end.clientY)?.closest<HTMLElement>('[data-port]');
      const other: Port | null = row ? { node: row.closest<HTMLElement>('[data-node]')!.dataset.node!, key: row.dataset.key!, side: row.dataset.port as Port['side'] } : null;
      if (!end && taken) graph.links.push(taken); // the browser took the pointer away
      if (other && other.side !== start.side) return join(start, other);
      // Dropped where no fitting port is: a wire that was taken along stays off, and this keeps
      // the removal.
      save();
      redraw();
    });
  };

  // ---- the pointer

  /// Follows a pressed pointer until it is let go, or taken away by the browser.
  const follow = ({ pointerId }: PointerEvent, move: (event: PointerEvent) => void, end: (event: PointerEvent | null) => void) => {
    // With the capture, movements keep coming when the pointer leaves the canvas.
    canvas.setPointerCapture(pointerId);
    canvas.onpointermove = move;
    const done = (event: PointerEvent | null) => {
      // The handlers are taken off before `end` runs, so a drag ends once. There is one place for
      // each, so a new drag takes over from one that is still going on.
      canvas.onpointermove = canvas.onpointerup = canvas.onpointercancel = null;
      end(event);
    };
    canvas.onpointerup = done;
    canvas.onpointercancel = () => done(null);
  };
  canvas.onpointerdown = (event) => {
    if (event.button !== 0 || (event.target as Element).closest('.graph-node, .graph-empty')) return;
    if (held) hold(null);
    const [start, at] = [view, event];
    canvas.classList.add('panning');
    // Reckoned from the view at the press and not from the last movement, so rounding does not add
    // up.
    follow(event, ({ clientX, clientY }) => look({ ...start, x: start.x + clientX - at.clientX, y: start.y + clientY - at.clientY }), () => canvas.classList.remove('panning'));
  };
  canvas.addEventListener('wheel', (event) => {
    event.preventDefault();
    const { left, top } = canvas.getBoundingClientRect();
    // A notch zooms by a tenth, and the reverse factor brings the old zoom back, apart from the
    // limits. A purely sideways turn does nothing.
    if (event.deltaY) look(zoomed(view, event.deltaY < 0 ? 1.1 : 1 / 1.1, [event.clientX - left, event.clientY - top]));
  }, { passive: false });
  canvas.onkeydown = (event) => {
    const letter = event.key.toLowerCase();
    if (event.key === 'Escape' && held) hold(null);
    else if ((event.ctrlKey || event.metaKey) && (letter === 'z' || letter === 'y') && !(event.target as Element).matches('.input')) {
      // Not reached from a text field, where the browser's own undo of typing applies. Y, or Z
      // with Shift, goes forward again.
      if (letter === 'y' || event.shiftKey) travel(future, past);
      else travel(past, future);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  // ---- running

  let running = false;
  // Set when a run is asked for during another. However many times that happens, one more run
  // follows.
  let again = false;
  // Only a wish: the next drawing call of the run throws on it, while a call under way is not
  // broken off.
  let stopped = false;
  let last: string[] = []; // GlobalIds of what runs drew and the next one replaces
  const replace = make('input', { type: 'checkbox', checked: storage.get('replace', true) !== false });
  replace.onchange = () => void storage.set('replace', replace.checked);
  const runButton = make('button', { type: 'button', className: 'button small primary', title: t('run.tip'), onclick: () => void run() }, t('run'));
  const stopButton = make('button', { type: 'button', className: 'button small', hidden: true, onclick: () => (stopped = true) }, t('stop'));

  const run = async (): Promise<void> => {
    if (running) return void (again = true);
    if (!api.model.current()) return say(t('status.nomodel'));
    running = true;
    stopped = false;
    runButton.disabled = true;
    stopButton.hidden = false;
    say(t('status.running'));
    try {
      await api.model.steps(t('title'), async () => {
        const { draw } = api;
        // A failure to remove is logged and the run goes on, since the old elements may be gone by
        // now.
        if (replace.checked && last.length) await draw.remove(last).catch((error: unknown) => api.log('remove failed', error));
        // Noted after the removal and before the first node runs, so that the difference at the
        // end is what this run drew.
        const before = new Set(draw.made());
        // The keys are copied into a list first, as both maps are emptied on the way. Painting at
        // once shows which nodes have yet to run.
        for (const id of [...out.keys(), ...errors.keys()]) {
          out.delete(id);
          errors.delete(id);
          paint(id);
        }
        const done = await runGraph(graph, library, {
          draw(tool, args) {
            if (stopped) throw new Error(t('stopped'));
            return draw.run(tool, args);
          },
        }, (id, result) => {
          // Called as a node finishes, so the values appear while the run is still going.
          if ('out' in result) out.set(id, result.out);
          else errors.set(id, result.error);
          paint(id);
        });
        // Catches a stop that no drawing call came across, as in a graph that just calculates.
        if (stopped) throw new Error(t('stopped'));
        const made = draw.made().filter((guid) => !before.has(guid));
        // what was replaced may come back by an undo: the next run replaces that, too
        last = replace.checked ? [...last, ...made] : made;
        say(done.errors.size ? t('status.errors', { n: done.errors.size }) : t('status.done', { n: done.order.length, made: made.length }), done.errors.size > 0);
      });
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error);
      // The message may be a key with a text of its own; otherwise it is shown as it is.
      say(worded(`error.${why}`, why), true);
    } finally {
      running = false;
      runButton.disabled = false;
      stopButton.hidden = true;
    }
    // Looked at after `running` is false again, or the call below would just set `again` once
    // more.
    if (!again) return;
    again = false;
    await run();
  };

  // ---- files

  const openFile = async () => {
    const [file] = await pick({ accept: '.json,application/json' });
    if (!file) return;
    // Wrapped in an async function, so a file that cannot be read and one that is not JSON both
    // end in the same catch. The size is checked before a byte is read.
    const read = async () => readGraph(JSON.parse(await file.text()));
    const found = file.size > LARGEST_FILE ? null : await read().catch(() => null);
    if (found) replaceGraph(found);
    else say(t('file.bad', { name: file.name }), true);
  };

  const handle = api.ui.panelTab({
    id: 'graph',
    title: t('title'),
    below: true,
    render(element) {
      const bar = make('div', { className: 'graph-bar' }, runButton, stopButton, make('label', { title: t('replace.tip') }, replace, t('replace')), status,
        iconButton(icon('arrows-maximize'), t('fit'), () => fit()), iconButton(icon('schema'), t('demo.open'), () => replaceGraph(demo())), iconButton(icon('folder-open'), t('file.open'), () => void openFile()),
        iconButton(icon('device-floppy'), t('file.save'), () => download(JSON.stringify(graph, null, 2), 'visual-script.json', 'application/json')));
      // Each category becomes a heading followed by its node types, in the order of LIBRARY.
      const palette = CATEGORIES.flatMap((category) => [make('small', {}, t(`category.${category}`)), ...LIBRARY.filter((type) => type.category === category).map(({ type }) => make('button', { type: 'button', title: worded(`tip.${type}`, ''), onclick: () => add(type) }, nameOf(type)))]);
      const list = make('div', { className: 'graph-palette' }, ...palette);
      list.setAttribute('role', 'group');
      list.setAttribute('aria-label', t('nodes'));
      element.append(make('div', { className: 'graph' }, bar, list, canvas));
    },
  });
  redraw();
  // Ports have no measurable place until the tab is laid out. The first time the canvas has a
  // width, the wires are drawn anew and the graph is fitted, and after that the person's view is
  // left alone.
  const sized = new ResizeObserver(() => {
    if (!canvas.clientWidth) return;
    sized.disconnect(); // it has its place now
    drawWires();
    fit(READABLE);
  });
  sized.observe(canvas);
  return handle;
}
