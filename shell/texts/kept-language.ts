/// The language that this device keeps for an application. The first paint is held while it is laid in,
/// so that no other language flashes by.

import about from '../../package.json';
import type { Texts } from '../../base/texts';
import { boot, catalog, init } from './i18n';

const KEY = 'wj-lang-kept:halvyn';

interface Kept {
  ver: string; // the build it was kept for; another build has other texts
  locale: string;
  strings: Texts;
}

/// The languages beside English that this build brings: tag to the address of its file.
export function languages(): Record<string, string> {
  try {
    return JSON.parse(document.getElementById('wj-lang')?.textContent ?? '').languages ?? {};
  } catch {
    return {};
  }
}

/// Lays the kept language over the English catalogue and lets the page be painted.
export function applyKeptLanguage(): void {
  try {
    const kept = JSON.parse(localStorage.getItem(KEY) ?? 'null') as Partial<Kept> | null;
    if (kept?.ver === about.version && typeof kept.locale === 'string' && typeof kept.strings === 'object') {
      const { strings, deferred } = boot();
      init(kept.locale, [kept.locale, 'en'], { ...strings, ...kept.strings }, deferred);
    }
  } catch {
    // without storage, or with a broken record, the page stays English
  }
  document.documentElement.removeAttribute('data-lang-hold');
  document.documentElement.style.visibility = '';
}

/// Keeps a language for the next start. Gives false when its file can't be read or kept.
export async function keepLanguage(locale: string): Promise<boolean> {
  try {
    if (locale === 'en') {
      localStorage.removeItem(KEY);
      return true;
    }
    const answer = await fetch(languages()[locale], { credentials: 'same-origin' });
    if (!answer.ok) return false;
    const kept: Kept = { ver: about.version, locale, strings: await answer.json() };
    localStorage.setItem(KEY, JSON.stringify(kept));
    return true;
  } catch {
    return false;
  }
}

export const currentLanguage = () => catalog().locale;
