/// Work that waits for a better moment.

/// Many changes, one redraw: gives a function that runs the task once, with the next frame.
export function soon(task: () => void): () => void {
  let waiting = false;
  return () => {
    if (waiting) return;
    waiting = true;
    requestAnimationFrame(() => {
      waiting = false;
      task();
    });
  };
}

/// Runs what nobody waits for yet, before it is asked for. A busy page has no idle time, and then it runs after the timeout.
export function whenIdle(work: () => unknown, timeout = 1000): void {
  if (typeof requestIdleCallback === 'function') requestIdleCallback(() => void work(), { timeout });
  else setTimeout(work, 50);
}
