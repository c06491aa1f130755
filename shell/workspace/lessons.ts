/// Lessons: a small card over the stage that leads through a first piece of work. Each step names a probe,
/// which is asked while the lesson runs; what is true gets its tick, in whatever order the person works.

import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import './lessons.css';

export interface Lesson {
  id: string;
  title: string; // words, as all texts here
  intro: string;
  level: string;
  badge: { title: string };
  steps: { id: string; text: string; hints: string[]; done: string }[]; // `done` names a probe
  probes: Record<string, () => boolean>;
}

export interface RunningLesson {
  element: HTMLElement;
  stop(): void;
}

const [done, open, medal] = iconNames('circle-check', 'circle', 'award');
const PACE = 500; // ms between two looks at the probes
const KEPT = 'wj-lessons';

/// Starts a lesson in a corner of `place`. Ticks stay, also when a probe is no longer true.
export function startLesson(lesson: Lesson, place: HTMLElement): RunningLesson {
  const ticked = new Set<string>();
  const steps = h('ol');
  const end = h('p', { class: 'lesson-badge', role: 'status' });
  const element = h(
    'section',
    { class: 'lesson', 'aria-label': lesson.title },
    h(
      'header',
      { class: 'heading' },
      h('h2', null, lesson.title),
      h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('shell.close'), 'data-tip': t('shell.close'), onclick: () => stop() }, icon('x', 'small')),
    ),
    h('p', { class: 'muted' }, lesson.intro),
    steps,
    end,
  );

  const draw = () => {
    const next = lesson.steps.find((step) => !ticked.has(step.id));
    steps.replaceChildren(
      ...lesson.steps.map((step) =>
        h(
          'li',
          { class: ticked.has(step.id) ? 'done' : '', 'aria-current': step === next ? 'step' : null },
          icon(ticked.has(step.id) ? done : open, 'small'),
          h('div', null, h('span', null, step.text), step === next && step.hints.map((hint) => h('small', null, hint))),
        ),
      ),
    );
    if (next) return;
    end.replaceChildren(icon(medal), t('lesson.badge', { name: lesson.badge.title }));
    keepBadge(lesson.id);
    clearInterval(timer);
  };
  const look = () => {
    const before = ticked.size;
    for (const step of lesson.steps) if (lesson.probes[step.done]?.()) ticked.add(step.id);
    if (ticked.size > before) draw();
  };
  const stop = () => {
    clearInterval(timer);
    element.remove();
  };
  const timer = window.setInterval(look, PACE);
  draw();
  look();
  place.append(element);
  return { element, stop };
}

/// Ids of the lessons that were finished on this device.
export function badges(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEPT) ?? '[]');
    return Array.isArray(kept) ? kept.map(String) : [];
  } catch {
    return [];
  }
}

function keepBadge(id: string): void {
  try {
    localStorage.setItem(KEPT, JSON.stringify([...new Set([...badges(), id])]));
  } catch {
    // the badge was shown all the same
  }
}
