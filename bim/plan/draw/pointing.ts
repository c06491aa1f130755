/// The pointer and the keys over the plan, handed to the tool in hand, and what is drawn over the plan meanwhile.

import { dispose, type Dispose } from '../../../base/dispose';
import { boxOf, type Box, type Point } from '../../../base/plane';
import { openViewMenu } from '../../core/context-menu';
import type { PlanView } from '../canvas/plan-view';
import type { DrawExtension, DrawKit, ModelUi } from './kit';
import { drawOverlayRecord, emptyOverlay } from './overlay';
import { followPointer } from './pointer';
import type { Snapping } from './snapping';
import type { Surface } from './surface';

const TYPED = /^[\d."'-]$/; // begins a length
const PATIENCE = 2000; // ms that clicks wait for an action before them

export interface Pointing {
  members: Pick<DrawKit, 'bring'>;
  setDropGhost: ModelUi['setDropGhost'];
  dispose: Dispose;
}

/**
 * Pointer events arrive through the hooks given to followPointer, keys through a listener on the
 * window. Both go to the extension that owns S.tool, or to the extensions at large while the tool
 * is 'select'. The pick box, the ghost, the clicks held back and the stack for Tab live in this
 * closure; the drag lives in S, where others can see it.
 */
export function planPointing({ app, view, S, extensions, kit }: Surface, { tell, members: { tracker } }: Pick<Snapping, 'tell' | 'members'>): Pointing {
  const { ST } = app;
  let box: { from: Point; to: Point } | null = null;
  let ghost: Parameters<ModelUi['setDropGhost']>[0] = null;
  const owner = () => extensions.owner(S.tool);
  const dragged = () => (S.drag as { x: DrawExtension } | null)?.x;
  const { redrawOverlay } = kit;

  view.overlays.push((ctx, _, colours) => {
    const overlay = emptyOverlay();
    for (const each of extensions.with('overlay')) each.overlay(overlay);
    if (ghost) {
      // Without an outline of its own the ghost is a square of 300 round its point: at 1000, 1000
      // it reaches from 850 to 1150 both ways.
      const { at: [x, y], poly = [[x - 150, y - 150], [x + 150, y - 150], [x + 150, y + 150], [x - 150, y + 150]] as Point[], text } = ghost;
      overlay.walls.push(poly);
      overlay.hud = { p: ghost.at, text };
    }
    drawOverlayRecord(ctx, view, colours, overlay);
    if (box) drawPickBox(ctx, view, box, colours);
  });

  const hoverAt = (event: MouseEvent) => {
    const key = S.tool === 'select' ? view.hit(event.clientX, event.clientY) : null;
    // Most moves stay over the same element, and leaving here spares a redraw for each of them.
    if (key === view.hovered) return;
    view.hovered = key;
    redrawOverlay();
  };
  const at = (p: Point) => {
    S.last = p;
    tell(p);
  };
  const pickKeys = (keys: (number | string)[], event: MouseEvent) => {
    const found = keys.filter((key): key is number => typeof key === 'number');
    const picked = new Set(ST.viewer.selection);
    if (!event.shiftKey && !event.ctrlKey && !event.metaKey) return app.select(found);
    // With a modifier, a single key is toggled, but several found together are only ever added.
    // From 5 and 7, a click on 7 leaves 5, while a box round 7 and 9 gives 5, 7 and 9.
    for (const key of found) if (!picked.delete(key) || found.length > 1) picked.add(key);
    app.select(picked);
  };

  /// What lay under the last click, the picked one first. The Tab key goes on to what lies underneath.
  let stack: { keys: (number | string)[]; at: number } | null = null;
  const picked = (event: MouseEvent): (number | string)[] => {
    const keys = view.hitAll(event.clientX, event.clientY);
    stack = keys.length > 1 && !event.shiftKey && !event.ctrlKey && !event.metaKey ? { keys, at: 0 } : null;
    return keys.slice(0, 1);
  };
  /// After the last one, Tab leaves the plan as anywhere else.
  const underneath = (event: KeyboardEvent): boolean => {
    const now = stack?.keys[stack.at];
    const { selection } = ST.viewer;
    // The stack counts only while its current key is the sole selection. Once something else has
    // been picked, Tab does nothing here.
    if (!stack || S.tool !== 'select' || event.shiftKey || selection.size !== 1 || !selection.has(now as number)) return false;
    const next = stack.keys.findIndex((key, at) => at > stack!.at && typeof key === 'number');
    if (next < 0) return false;
    stack.at = next;
    app.select([stack.keys[next] as number]);
    return true;
  };

  let held: (() => void)[] | null = null; // clicks made while a tool is loaded, or an undo is still being shown
  const bring = async (take: () => Promise<unknown>) => {
    // A second wait that begins during the first shares its list. Whichever ends first empties it,
    // and the other then finds nothing left to run.
    const own = (held ??= []);
    try {
      await take();
    } finally {
      // Cleared before the clicks run, otherwise each of them would be queued again. This also
      // happens when the action fails, so no click is lost.
      if (held === own) held = null;
      for (const click of own.splice(0)) click();
    }
  };
  const writes = () => ST.busy && !S.reloading; // nothing can be drawn meanwhile
  const written = async () => {
    // Looks again every 20 ms and gives up after PATIENCE; the held clicks then run even if the
    // writing goes on.
    for (const until = performance.now() + PATIENCE; writes() && performance.now() < until; ) await new Promise((resolve) => setTimeout(resolve, 20));
  };
  const click = (p: Point, event: MouseEvent, waited = false) => {
    // The call sets "held" before its first await, so the next line already queues this very
    // click. A click that has waited passes "waited" and doesn't start another wait.
    if (!held && !waited && S.tool !== 'select' && writes()) void bring(written);
    if (held) return void held.push(() => click(p, event, true));
    if (S.tool !== 'select') owner()?.click?.(p, event);
    else if (!extensions.ask('selectClick', p, event)) pickKeys(picked(event), event);
    redrawOverlay();
  };

  const pointer = followPointer(view, {
    move(p, event) {
      at(p);
      hoverAt(event);
      // With 'select' every extension that has a move hook hears of it; with another tool, just
      // those that list it.
      for (const each of extensions.with('move')) if (S.tool === 'select' || each.tools.includes(S.tool)) each.move(p, event);
    },
    down: (p, event) => {
      // The first extension that returns true gets the drag, and those after it aren't asked.
      const taken = extensions.with('down').find((each) => each.down(p, event) === true);
      S.drag = taken ? { kind: 'ext', x: taken } : null;
      return !!taken;
    },
    drag(p, event) {
      at(p);
      dragged()?.move?.(p, event);
      redrawOverlay();
    },
    up(p, event, end) {
      // Read before S.drag is cleared, since dragged() looks there. The tool's up hook then runs
      // with the drag already over.
      const x = dragged()!;
      S.drag = null;
      tracker.clear();
      x.up?.(p, event, end);
      redrawOverlay();
    },
    click: (p, event) => click(p, event),
    corner(from, event) {
      const tool = owner();
      if (!tool?.boxes?.(S.tool)) return false;
      // The tool gets the place of the press as a move first, then as a click. The release arrives
      // as an ordinary click and sets the second corner, so one drag does the work of two clicks.
      tool.move?.(from, event);
      tool.click?.(from, event);
      return true;
    },
    // Queued behind the held clicks, so that the double click still comes after the clicks it
    // consists of.
    double: () => (held ? void held.push(() => owner()?.dbl?.()) : owner()?.dbl?.()),
    whole: () => view.fit(),
    context(_, event) {
      // a right click ends what is being drawn, the next one the tool
      if (S.tool !== 'select') return void (owner()?.escape?.() ? redrawOverlay() : app.take(null));
      const key = view.hit(event.clientX, event.clientY);
      const hit = typeof key === 'number' ? key : null;
      const extra = hit === null ? [] : extensions.with('rclick').flatMap((each) => each.rclick(hit));
      openViewMenu(app, { x: event.clientX, y: event.clientY }, hit, 'plan', extra);
    },
    leave() {
      view.hovered = null;
      tell(null);
      redrawOverlay();
    },
    space(event) {
      owner()?.key?.(event, ' ');
      redrawOverlay();
    },
    picks: () => S.tool === 'select',
    boxing(from, to) {
      box = from && { from, to };
      redrawOverlay();
    },
    pickBox(from, to, event) {
      // drawn towards the left, the box takes what it touches
      pickKeys(view.inside(boxOf([from, to]), view.toScreen(to)[0] < view.toScreen(from)[0]), event);
    },
  });

  /// Enter, Backspace and Escape belong to the tool before anybody else.
  const press = (event: KeyboardEvent) => {
    if (!S.on || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.isComposing) return;
    const target = event.target as Element;
    if (document.querySelector('dialog[open]') || target.closest?.('input, textarea, select, [contenteditable], dialog')) return;
    // looking at all of it or at what is picked means the view under the pointer, too
    if (event.shiftKey && /^[fz]$/i.test(event.key) && view.element.matches(':hover')) app.commands.execute(event.key.toLowerCase() === 'f' ? 'plan.fit' : 'plan.zoom');
    // A drag has the first claim on digits and signs. A key is swallowed only when a hook reports
    // that it used it; otherwise it goes on to the rest of the page.
    if (TYPED.test(event.key) && dragged()?.typed?.(event.key)) return taken(event);
    if (/^[a-z]$/i.test(event.key) && !event.shiftKey && owner()?.letter?.(event.key.toLowerCase())) return taken(event);
    if (event.key === 'Tab' && view.element.contains(target) && underneath(event)) return taken(event);
    if (event.key !== 'Enter' && event.key !== 'Backspace' && event.key !== 'Escape') return;
    const own = owner();
    // With a tool in hand, Escape is its owner's alone; the other extensions are asked only when
    // nobody owns the tool.
    if (event.key === 'Escape' ? (own ? own.escape?.() : extensions.ask('escape')) : own?.key?.(event, event.key.toLowerCase())) taken(event);
  };
  const taken = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    redrawOverlay();
  };
  // Capturing, so it runs before listeners on the elements. It is added after the one in
  // followPointer, which therefore stops the Escape that cancels a drag before it gets here.
  addEventListener('keydown', press, true);

  return {
    members: { bring },
    setDropGhost(next) {
      ghost = next ?? null;
      redrawOverlay();
    },
    dispose: dispose(pointer, () => removeEventListener('keydown', press, true)),
  };
}

export function drawPickBox(ctx: CanvasRenderingContext2D, view: Pick<PlanView, 'toScreen'>, { from, to }: { from: Point; to: Point }, colours: { action: string; actionSoft: string }): void {
  const [p, q] = [view.toScreen(from), view.toScreen(to)];
  const { x0, y0, x1, y1 }: Box = boxOf([p, q]);
  ctx.fillStyle = colours.actionSoft;
  ctx.fillRect(x0, y0, x1 - x0, y1 - y0);
  ctx.strokeStyle = colours.action;
  ctx.lineWidth = 1;
  // Dashed when drawn towards the left, by the same comparison that pickBox uses to take what the
  // box touches.
  ctx.setLineDash(q[0] < p[0] ? [5, 4] : []);
  // The half pixel puts a line of width 1 onto one row of pixels when the corners are whole
  // numbers, instead of blurring it over two.
  ctx.strokeRect(x0 + 0.5, y0 + 0.5, x1 - x0, y1 - y0);
}
