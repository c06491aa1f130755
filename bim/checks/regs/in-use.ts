/// Whether the model is held against building rules at all. An add-on asks for it, and the person switches that off.

import type { Dispose } from '../../../base/dispose';

let uses = 0;
const listeners = new Set<() => void>();
const tell = () => listeners.forEach((listener) => listener());

export const regulationsInUse = (): boolean => uses > 0;

export function useRegulations(): Dispose {
  uses++;
  tell();
  let given = true;
  return () => {
    if (!given) return;
    given = false;
    uses--;
    tell();
  };
}

export function onRegulationsUse(listener: () => void): Dispose {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
