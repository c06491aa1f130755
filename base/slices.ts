/// Long loops that give the page back in between. A loop is written as a generator that yields wherever it may
/// pause; the same one runs through at once for callers that can't wait.

export type Steps<T> = Iterator<void, T>;

export function runThrough<T>(steps: Steps<T>): T {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/// `giveBack` lets the page answer; each slice before it takes about `sliceMs`.
export async function runInSlices<T>(steps: Steps<T>, giveBack: () => Promise<unknown>, sliceMs = 12): Promise<T> {
  let until = performance.now() + sliceMs;
  let step = steps.next();
  while (!step.done) {
    if (performance.now() >= until) {
      await giveBack();
      until = performance.now() + sliceMs;
    }
    step = steps.next();
  }
  return step.value;
}
