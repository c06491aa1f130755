/// A film of the building going up: day by day, with the date and what is being built written into the picture.

import type { HalvynContext } from '../core/state';
import { type Day, dayText } from './days';

/**
 * Plays a plan through the viewer and records it in real time. For each frame the caller's `show`
 * sets the day, the viewer draws, and the picture is copied to a separate canvas, where the date
 * and up to six task names go on top. The recorder films that copy. The first supported format in
 * this order wins; with none, it reports that and records nothing.
 */
const FORMATS = ['video/mp4;codecs=avc1', 'video/webm;codecs=vp9', 'video/webm'];
const FRAMES_A_SECOND = 12;
const LONGEST = 90; // seconds

export interface Film {
  first: Day;
  last: Day;
  name: string;
  show(day: Day): void;
  tasksOn(day: Day): string[];
}

export async function recordFilm(app: HalvynContext, { first, last, name, show, tasksOn }: Film): Promise<void> {
  const { t, ST } = app;
  const type = FORMATS.find((each) => MediaRecorder.isTypeSupported(each));
  const source = ST.viewer.renderer.domElement;
  if (!type) return app.status(t('fd.video.cannot'), true);
  const canvas = document.createElement('canvas');
  // encoders want even sizes
  [canvas.width, canvas.height] = [source.width & ~1, source.height & ~1];
  const context = canvas.getContext('2d')!;
  const recorder = new MediaRecorder(canvas.captureStream(FRAMES_A_SECOND), { mimeType: type, videoBitsPerSecond: 8_000_000 });
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  // Set up before `stop` is called, so the event can't be missed. The last data arrives before it,
  // so `pieces` is complete once this resolves.
  const ended = new Promise((resolve) => (recorder.onstop = resolve));
  recorder.start();
  // long plans go on by several days a frame
  const step = Math.max(1, Math.ceil((last - first + 2) / (LONGEST * FRAMES_A_SECOND)));
  app.status(t('fd.video.running'));
  // Runs from the day before the first to the day after the last, so the film opens before any
  // work and ends with all of it done. The cap at `last + 1` keeps that final frame when steps are
  // longer: 2000 days give steps of 2.
  for (let day = first - 1; ; day = Math.min(day + step, last + 1)) {
    show(day);
    // what is drawn stays in the canvas only until the page shows it
    ST.viewer.draw(true);
    context.drawImage(source, 0, 0);
    caption(context, [dayText(day), ...tasksOn(day).slice(0, 6)]);
    // The recorder goes by the clock, so this wait is what gives a frame its length.
    await new Promise((resolve) => setTimeout(resolve, 1000 / FRAMES_A_SECOND));
    if (day > last) break;
  }
  recorder.stop();
  await ended;
  const saved = await app.host.download(new Blob(pieces, { type }), `${name}.${type.includes('mp4') ? 'mp4' : 'webm'}`, type.split(';')[0]);
  if (saved) app.status(t('fd.template.done', { name: saved }), false, true);
}

function caption(context: CanvasRenderingContext2D, lines: readonly string[]): void {
  const size = Math.max(14, Math.round(context.canvas.height / 28));
  const font = (weight: number) => `${weight} ${size}px system-ui, sans-serif`;
  context.font = font(600);
  const width = Math.max(...lines.map((line) => context.measureText(line).width));
  context.fillStyle = 'rgba(20, 24, 30, 0.72)';
  context.fillRect(size / 2, size / 2, width + size, lines.length * size * 1.3 + size / 2);
  context.fillStyle = '#fff';
  context.textBaseline = 'top';
  lines.forEach((line, at) => {
    context.font = font(at ? 400 : 700);
    context.fillText(line, size, size * (0.8 + at * 1.3));
  });
}
