/// What the properties panel says of the element tags that are picked.

import { h } from '../../../shell/look/h';
import { rowsOf } from '../../plan/tools/rows-ui';
import type { Anno } from '../drafting/here-ui';
import { button, type ANNO_SECTIONS } from '../notes/anno-rows-ui';
import { ANNO_PSET, savePlanAnnos, type AnnoSpec } from '../notes/plan-annos';
import { linesOfMark, markFrame, markOf, SOURCES } from './marks';
import type { MarkTools } from './mark-tools-ui';
import { SHAPES } from './tag-styles';

/**
 * The rows work on all picked annotations together, while their options come from the first mark
 * among them. The example button appears only when a single annotation is picked, since one tag
 * has to serve as the pattern.
 */
export const markSection = (tools: Pick<MarkTools, 'like'>): NonNullable<(typeof ANNO_SECTIONS)['mark']> => (kit, notes, annos) => {
  const { t } = kit;
  const marks = annos.flatMap((anno) => markOf(anno) ?? []);
  const [first] = marks;
  if (!first) return { id: ANNO_PSET, title: t('annos.mark') };
  const rows = rowsOf<Anno, Partial<AnnoSpec>>(kit, annos, t('annos.mark'), (each, change) => savePlanAnnos([{ ...each, ...change }]));
  // The text shown is worked out anew from the element and the present look, not read from the
  // annotation. It is empty when the mark can't be read or markFrame finds nothing for its
  // reference.
  const words = (anno: Anno) => {
    const mark = markOf(anno);
    const context = notes.context(anno.storey);
    const frame = mark && markFrame(mark.ref, context);
    return mark && frame ? linesOfMark(mark, frame, context, notes.look()).join(' · ') : '';
  };
  // Marks may be of different kinds of element. The source row is offered only when all their
  // source lists are equal, because a choice from the first one's list might not exist for
  // another.
  const alike = marks.every(({ of }) => SOURCES[of].join() === SOURCES[first.of].join());
  return {
    id: ANNO_PSET,
    title: t('annos.mark'),
    rows: [
      rows.text('annos.mark.says', words),
      ...(alike ? [rows.choice('annos.mark.src', (anno) => markOf(anno)?.src ?? '', SOURCES[first.of].map((each) => [each, t(`annos.src.${each}`)]), (src) => ({ src }))] : []),
      rows.choice('annos.mark.shape', (anno) => markOf(anno)?.shape ?? 'none', SHAPES.map((each) => [each, t(`annos.shape.${each}`)]), (shape) => ({ shape })),
      rows.flag('annos.mark.leader', (anno) => !!anno.leader, (leader) => ({ leader })),
    ],
    ...(annos.length === 1 && { element: h('div', { class: 'note-buttons' }, button(t('annos.taglike'), () => tools.like(annos[0]))) }),
  };
};
