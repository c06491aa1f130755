/// The first lesson: a building, a wall, a door, a save. What is done is told from the open model itself.

import { t } from '../../../shell/texts/i18n';
import type { Lesson } from '../../../shell/workspace/lessons';
import type { HalvynContext } from '../../core/state';

/// `app` gives the application as soon as it is there.
export function lessonsOf(app: () => HalvynContext | undefined): Lesson[] {
  const count = (...types: string[]) => {
    const entry = app()?.cur();
    const file = entry?.ifc.api.file(entry.ifc.mid);
    return file ? types.reduce((sum, type) => sum + (file.schema.has(type) ? file.ofType(type).length : 0), 0) : 0;
  };
  const step = (id: string, done: string, hints = 1) => ({ id, text: t(`lesson.first.${id}`), hints: Array.from({ length: hints }, (_, at) => t(`lesson.first.${id}.h${at + 1}`)), done });
  const first: Lesson = {
    id: 'first-model',
    title: t('lesson.first.title'),
    intro: t('lesson.first.intro'),
    level: 'beginner',
    badge: { title: t('lesson.first.badge') },
    steps: [step('open', 'bim-open'), step('wall', 'bim-wall', 2), step('door', 'bim-door'), step('save', 'bim-saved')],
    probes: {
      'bim-open': () => app()?.ST.mode === 'ifc',
      'bim-wall': () => count('IFCWALL', 'IFCWALLSTANDARDCASE', 'IFCWALLELEMENTEDCASE') > 0,
      'bim-door': () => count('IFCDOOR') > 0,
      'bim-saved': () => app()?.ST.workspace?.saved === true,
    },
  };
  return [first];
}
