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
