/// Dragging a thing out of a list into the plan or the 3D view. It is taken into the hand as by a click, and let go where
/// the pointer is let go.

import type { DrawKit } from '../plan/draw/kit';

const FAR = 6; // px, from which a press is a drag

/// `take` puts the thing into the hand. `missed` hears of a drop on nothing that could hold it.
export function dragToPlace(card: HTMLElement, kit: () => DrawKit, take: () => Promise<void> | void, missed: () => void): void {
  let dragged = false;
  // the click that ends a drag is none
  card.addEventListener('click', (event) => {
    if (!dragged) return;
    dragged = false;
    event.stopImmediatePropagation();
  }, true);
  card.addEventListener('pointerdown', (start) => {
    if (start.button !== 0) return;
    dragged = false;
    let taken: Promise<void> | void;
    const stop = new AbortController();
    const { signal } = stop;
    addEventListener('pointermove', (event) => {
      if (event.pointerId !== start.pointerId || dragged || Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) < FAR) return;
      dragged = true;
      if (card.hasPointerCapture(event.pointerId)) card.releasePointerCapture(event.pointerId); // as touch has it
      taken = take();
    }, { signal });
    addEventListener('pointercancel', () => stop.abort(), { signal });
    addEventListener('pointerup', (event) => {
      stop.abort();
      if (!dragged) return;
      void Promise.resolve(taken).then(() => drop(event, card, kit(), missed));
    }, { signal });
  });
}

function drop({ clientX, clientY, pointerId, pointerType }: PointerEvent, card: HTMLElement, kit: DrawKit, missed: () => void): void {
  const over = document.elementFromPoint(clientX, clientY);
  const view = over?.closest('canvas') ?? over?.querySelector('canvas');
  if (!view || card.parentElement?.contains(view)) {
    kit.setTool('select');
    if (!card.closest('.library, .fam-browser')?.contains(over)) missed();
    return;
  }
  // the click of whoever holds it would be the same
  const at = { clientX, clientY, pointerId, pointerType, bubbles: true, cancelable: true, isPrimary: true };
  over!.dispatchEvent(new PointerEvent('pointermove', at));
  over!.dispatchEvent(new PointerEvent('pointerdown', { ...at, button: 0, buttons: 1 }));
  over!.dispatchEvent(new PointerEvent('pointerup', { ...at, button: 0 }));
  over!.dispatchEvent(new MouseEvent('click', at));
  setTimeout(() => kit.setTool('select'));
}
