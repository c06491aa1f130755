/// The page's colour space, for what is drawn on a canvas and so can't follow the style sheets.

import type { Dispose } from '../../base/dispose';

export type Space = 'paper' | 'model';

export function colourSpace(): Space {
  return document.documentElement.dataset.space === 'model' ? 'model' : 'paper';
}

/// Runs whenever the person changes to the other colour space. Gives what ends it.
export function onSpaceChange(callback: (space: Space) => void): Dispose {
  const watch = new MutationObserver(() => callback(colourSpace()));
  watch.observe(document.documentElement, { attributeFilter: ['data-space'] });
  return () => watch.disconnect();
}

/// The present value of a token: token('--accent').
export function token(name: `--${string}`): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}
