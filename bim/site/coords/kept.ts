/// Whether the person wants to see coordinates: null until they say so.

const KEPT = 'halvyn.coords';

export function keptChoice(): boolean | null {
  try {
    const kept = localStorage.getItem(KEPT);
    return kept ? kept === 'on' : null;
  } catch {
    return null;
  }
}

export function keepChoice(on: boolean): void {
  try {
    localStorage.setItem(KEPT, on ? 'on' : 'off');
  } catch {
    // a private window: the choice holds for this page
  }
}
