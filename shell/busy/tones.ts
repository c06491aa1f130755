/// Short tones that tell the outcome of long work, so that nobody has to watch the screen. No step of
/// this ever fails to its caller: without sound there is silence.

export type Outcome = 'done' | 'failed' | 'cancelled';

/// [Hz, seconds], one after another.
const TONES: Record<string, [number, number][]> = {
  done: [
    [659.26, 0.12],
    [987.77, 0.2],
  ],
  failed: [
    [392, 0.16],
    [293.66, 0.26],
  ],
};

const PEAK = 0.08; // loudness, of 1
const LEAD = 0.02; // s before the first note
const FADE_IN = 0.015;
const FADE_OUT = 0.03;
const LATE = 1000; // ms after which a tone would only sound at some unrelated click

/// Work that is over sooner was watched.
const WORTH_A_TONE = 8000; // ms
const WAKE = 2000; // ms

let output: AudioContext | null = null;

/// Made on demand, once: a page may have only a few. Before the person's first click or key the browser
/// allows none, and would warn of it.
function audio(): AudioContext | null {
  if (!output && typeof AudioContext === 'function' && globalThis.navigator?.userActivation?.hasBeenActive !== false) output = new AudioContext();
  return output;
}

export async function playTone(kind: string): Promise<void> {
  try {
    const notes = Object.hasOwn(TONES, kind) ? TONES[kind] : null;
    const out = notes && audio();
    if (!notes || !out) return;
    if (out.state !== 'running') {
      const asked = performance.now();
      await out.resume();
      if (performance.now() - asked > LATE) return;
    }
    schedule(out, notes);
  } catch {
    // silence
  }
}

/// Every note fades in and out, so that none clicks.
function schedule(out: AudioContext, notes: [number, number][]): void {
  const source = out.createOscillator();
  const volume = out.createGain();
  source.connect(volume).connect(out.destination);
  const start = out.currentTime + LEAD;
  let at = start;
  volume.gain.setValueAtTime(0, at);
  for (const [pitch, duration] of notes) {
    source.frequency.setValueAtTime(pitch, at);
    volume.gain.linearRampToValueAtTime(PEAK, at + FADE_IN);
    at += duration;
    volume.gain.setValueAtTime(PEAK, at - FADE_OUT);
    volume.gain.linearRampToValueAtTime(0, at);
  }
  source.onended = () => {
    source.disconnect();
    volume.disconnect();
  };
  source.start(start);
  source.stop(at + LEAD);
}

export interface SoundJob {
  /// Plays the tone that fits the outcome and the time taken. Only the first call counts.
  end(outcome: Outcome): void;
}

/// Times one piece of work. `wanted` is the person's sound setting.
export function soundJob({ sound = true, wanted = true }: { sound?: boolean; wanted?: boolean } = {}): SoundJob {
  const began = performance.now();
  const audible = sound && wanted;
  // woken while the person's click still allows it, but not for work that is over at once
  const waking = audible ? setTimeout(() => void quietly(() => audio()?.resume()), WAKE) : undefined;
  let ended = false;
  return {
    end(outcome) {
      if (ended) return;
      ended = true;
      clearTimeout(waking);
      const tone = outcome === 'cancelled' || performance.now() - began < WORTH_A_TONE ? null : outcome;
      if (audible && tone) void playTone(tone);
    },
  };
}

async function quietly(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch {
    // silence
  }
}
