/// What is said during a walk: cues with their seconds, shown as subtitles and spoken where the computer can.

import { DAY } from './walks';

export interface Cue {
  t: number; // seconds
  text: string;
}

export interface Narration {
  lang: string; // "en-GB", or empty
  cues: Cue[]; // in time order
}

export interface Voice {
  lang: string;
  localService: boolean; // runs on the device itself
}

export const MAX_CUES = 500;
const LONGEST = 500; // characters of a cue
export const LANG_RE = /^[a-z]{2,3}(-[a-z0-9]{2,8}){0,3}$/i;
const PACE = 14; // characters read aloud in a second
const STAYS = 6; // seconds that a subtitle stays at least, unless the next one comes

const cleanText = (text: unknown): string => (typeof text === 'string' ? text.replace(/[\s\p{Cc}]+/gu, ' ').trim().slice(0, LONGEST).trim() : '');

export function cleanNarration(given: unknown): Narration | null {
  const { lang, cues } = (typeof given === 'object' && given ? given : {}) as { lang?: unknown; cues?: unknown };
  if (!Array.isArray(cues)) return null;
  const kept: Cue[] = [];
  for (const cue of cues as unknown[]) {
    if (kept.length >= MAX_CUES) break;
    const [t, said] = Array.isArray(cue) ? cue : typeof cue === 'object' && cue ? [(cue as Cue).t, (cue as Cue).text] : [];
    const text = cleanText(said);
    if (typeof t !== 'number' || !(t >= 0 && t <= DAY) || !text) continue;
    kept.push({ t: Math.round(t * 10) / 10, text });
  }
  if (!kept.length) return null;
  return { lang: typeof lang === 'string' && LANG_RE.test(lang) ? lang : '', cues: kept.sort((a, b) => a.t - b.t) };
}

/// The voice for a language: its own variant before another of the same language, and one that runs on the device
/// before one that asks a server.
export function voiceFor<V extends Voice>(voices: readonly V[] | null | undefined, lang: string | null | undefined): V | null {
  if (!lang || !voices?.length) return null;
  const wanted = lang.toLowerCase();
  const tag = ({ lang: own }: V) => own.toLowerCase().replace('_', '-');
  const exact = voices.filter((voice) => tag(voice) === wanted);
  const group = exact.length ? exact : voices.filter((voice) => tag(voice).split('-')[0] === wanted.split('-')[0]);
  return group.find((voice) => voice.localService) ?? group[0] ?? null;
}

export const readSeconds = (text: string): number => text.length / PACE;

/// How fast a text is read in the time there is.
export const rateFor = (needed: number, slot: number): number => Math.min(1.6, Math.max(0.85, needed / Math.max(slot, 1)));

/// When a cue's time is over: with the next one, at the walk's end, or when everybody has read it.
export function endOf(cues: readonly Cue[], at: number, duration: number): number {
  const { t, text } = cues[at];
  return Math.min(cues[at + 1]?.t ?? Infinity, Math.max(duration, t), t + Math.max(STAYS, 2 * readSeconds(text)));
}

/// The place of the cue that is due, or -1.
export function cueAt(cues: readonly Cue[], seconds: number, duration: number): number {
  const at = cues.findLastIndex(({ t }) => t <= seconds);
  return at >= 0 && (seconds < endOf(cues, at, duration) || seconds === cues[at].t) ? at : -1;
}

// As a person writes it: "0:05 This is the hall."

export const narrationText = (narration: Narration | undefined): string =>
  (narration?.cues ?? []).map(({ t, text }) => `${Math.floor(t / 60)}:${(t % 60).toFixed(t % 1 ? 1 : 0).padStart(t % 1 ? 4 : 2, '0')} ${text}`).join('\n');

/// The cues of a written narration, or the first line that has no time.
export function cuesOf(text: string): Cue[] | { bad: string } {
  const cues: Cue[] = [];
  for (const line of text.split('\n').map((each) => each.trim())) {
    if (!line) continue;
    const found = /^(?:(\d+):)?(\d+(?:[.,]\d+)?)\s+(\S.*)$/.exec(line);
    if (!found) return { bad: line };
    cues.push({ t: Number(found[1] ?? 0) * 60 + Number(found[2].replace(',', '.')), text: found[3] });
  }
  return cues;
}
