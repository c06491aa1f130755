/// Shows and speaks the cues of a walk while it is played.

import { cueAt, endOf, rateFor, readSeconds, voiceFor, type Cue } from './narration';
import type { Walk } from './walks';

export interface NarratorHost {
  subtitle(text: string): void;
  muted(): boolean;
  /// The computer's speech, when it has any.
  speech?: Pick<SpeechSynthesis, 'getVoices' | 'speak' | 'cancel'>;
}

export interface Narrator {
  readonly spoken: readonly (Cue & { lang: string })[];
  tick(walk: Walk, seconds: number, duration: number): void;
  say(cue: Cue, lang: string, slot: number): void;
  stop(): void;
}

export function createNarrator({ subtitle, muted, speech = globalThis.speechSynthesis }: NarratorHost): Narrator {
  let spoken: (Cue & { lang: string })[] = [];
  let shown: Cue | null = null;

  // Every cue is noted in `spoken` first, even when the sound is off or the computer has no
  // speech, so that list tells what was due and not what was heard.
  const say: Narrator['say'] = ({ t, text }, lang, slot) => {
    spoken.push({ t, text, lang });
    if (!speech || muted()) return;
    try {
      // Speech queues up by itself; without this cancel a cue that runs over its time would push
      // all later ones behind the picture.
      speech.cancel();
      const speaking = new SpeechSynthesisUtterance(text);
      if (lang) speaking.lang = lang;
      // A narration without a language is read as the page's language.
      speaking.voice = voiceFor(speech.getVoices(), lang || document.documentElement.lang);
      // For example, 280 characters need 20 s; in a slot of 16 s that gives a rate of 1.25.
      speaking.rate = rateFor(readSeconds(text), slot);
      speech.speak(speaking);
    } catch {
      // the subtitles tell it all the same
    }
  };

  return {
    get spoken() {
      return spoken;
    },
    say,
    tick({ narration }, seconds, duration) {
      const cues = narration?.cues ?? [];
      const at = cueAt(cues, seconds, duration);
      const cue = cues[at] ?? null;
      // Ticks come with each frame, so a cue is told only when it changes; the same object, or
      // still none, ends here.
      if (cue === shown) return;
      shown = cue;
      subtitle(cue?.text ?? '');
      if (cue) say(cue, narration!.lang, endOf(cues, at, duration) - cue.t);
    },
    stop() {
      shown = null;
      spoken = [];
      subtitle('');
      try {
        speech?.cancel();
      } catch {
        // there is nothing left to stop
      }
    },
  };
}
