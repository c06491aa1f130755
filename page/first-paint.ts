/// Runs in the head before anything is painted: leaves on the root element what the style sheets need
/// to know, so that no colour space, scale or density flashes by that isn't the person's own. Each step
/// stands alone; a browser without storage paints with the defaults.

import { version } from '../package.json';

const HOLD = 2500; // ms; a kept language is laid in well before

type Settings = { ui?: unknown; density?: unknown } | null;

export default function firstPaint(page: Window = window): void {
  const root = page.document.documentElement;
  const stored = (key: string): unknown => JSON.parse(page.localStorage.getItem(key) ?? 'null');

  // the language that this device keeps: app-lang-boot ends the hold when it has read it
  attempt(() => {
    const kept = stored('wj-lang-kept:halvyn') as { ver?: unknown } | null;
    if (kept?.ver !== version) return;
    root.setAttribute('data-lang-hold', '');
    root.style.visibility = 'hidden';
    page.setTimeout(() => (root.style.visibility = ''), HOLD);
  });

  root.classList.add('js');
  page.__wjShellFlags = { mobile: /iPhone|iPod|Android.*Mobile|Windows Phone/.test(page.navigator.userAgent) };
  const space = attempt(() => chosenSpace(page));
  const dark = attempt(() => page.matchMedia('(prefers-color-scheme: dark)').matches);
  root.setAttribute('data-space', space ?? (dark ? 'model' : 'paper'));

  attempt(() => {
    if (page.top === page && page.screen.width > 0) root.style.setProperty('--wj-vw', `${page.screen.width / 100}px`);
  });

  const suite = attempt(() => stored('wj-settings-global') as Settings);
  const own = attempt(() => stored('wj-app-settings:halvyn') as Settings);

  // a suite-wide scale counts even when it is out of range: then the page keeps scale 1
  const scale = typeof suite?.ui === 'number' ? suite.ui : own?.ui;
  if (typeof scale === 'number' && scale >= 0.8 && scale <= 1.4 && scale !== 1) {
    root.style.setProperty('--shell-ui', String(scale));
    root.classList.add('shell-ui-sized');
  }

  const density = [suite?.density, own?.density].find((value) => value === 'compact' || value === 'comfortable');
  if (density === 'compact') root.setAttribute('data-wj-density', 'compact');
}

/// The page address decides and is remembered; else what was remembered.
function chosenSpace(page: Window): string | null {
  const known = (value: string | null) => (value === 'paper' || value === 'model' ? value : null);
  const asked = known(new URL(page.location.href).searchParams.get('space'));
  if (asked) attempt(() => page.localStorage.setItem('wj-space', asked));
  return asked ?? known(page.localStorage.getItem('wj-space'));
}

declare global {
  interface Window {
    __wjShellFlags?: { mobile?: boolean }; // what the shell knows of the page before any module runs
  }
}

function attempt<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch {
    return undefined;
  }
}
