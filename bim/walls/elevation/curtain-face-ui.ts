/// The grid of a curtain system, seen from its side: lines are dragged, added with a double click and removed, and
/// each has a mullion or none.

import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawKit } from '../../plan/draw/kit';
import type { Operation } from '../../write/operation';
import { readCurtains, type Curtain } from '../curtain/curtain-model';
import { gridChange, mullionChange } from '../curtain/curtain-ops';
import { layoutCurtain } from '../curtain/layout';
import { openFaceEditor, type Face, type FacePart } from './face-editor-ui';
import { rounded } from './wall-view';

type Way = 'u' | 'v';
const WAYS: readonly Way[] = ['u', 'v'];

/**
 * Opens the editor for the curtain system with this guid and resolves when the dialog closes. The
 * choice of which way a double click adds lines lives in this call, not in the face, so it
 * outlasts the rereading after each change and starts at v with every opening.
 */
export function openCurtainFace(kit: () => DrawKit, guid: string): Promise<unknown> {
  let adds: Way = 'v';
  const ways = WAYS.map((way) => [way, t(`face.line.${way}`)] as const);
  return openFaceEditor({
    title: t('face.curtain'),
    hint: t('face.curtain.hint'),
    tools: [optionField(t('face.adds'), selectInput(ways, adds, 'faceadds', (way) => void (adds = way as Way)))],
    busy: () => kit().S.busy || kit().S.reloading,
    // The system is looked up by guid on every reading, because the face holds positions and line
    // numbers of one moment. A null makes the editor close.
    read: () => {
      const curtain = readCurtains(kit().writer()).find((each) => each.guid === guid);
      return curtain ? faceOf(kit, curtain, () => adds) : null;
    },
  });
}

/**
 * Builds one face from the system as it was just read. Line ids hold indexes into `linesU` and
 * `linesV`, so they are good only until the next reading.
 */
function faceOf(kit: () => DrawKit, curtain: Curtain, adds: () => Way): Face {
  const { guid, outline, linesU, linesV } = curtain;
  const { panels, totals } = layoutCurtain(curtain);
  const lines = { u: linesU, v: linesV };
  const write = (operation: Operation) => kit().commit(operation, { label: t('curtain.system'), verb: t('model.verb.changed') });
  // A u line stands upright at its u and spans all of v; a v line lies level and spans all of u.
  const segment = (way: Way, at: number): Point[] => (way === 'u' ? [[at, totals.vMin], [at, totals.vMax]] : [[totals.uMin, at], [totals.uMax, at]]);
  // lines are named "u 0"
  const parse = (id: string) => {
    // For "body" and "outline" the way is no key of `lines`, so `line` comes out undefined. The
    // callers test that before they use `way` or `i`.
    const [way, i] = id.split(' ');
    return { way: way as Way, i: Number(i), line: lines[way as Way]?.[Number(i)] };
  };
  // Later parts lie on top, so the grid lines come last and can be hit over the glass. The outline
  // repeats its first point because edges are drawn as open paths.
  const parts: FacePart[] = [
    { id: 'body', as: 'body', title: '', points: outline },
    ...panels.map(({ glass }): FacePart => ({ id: 'body', as: 'body', title: '', points: glass })),
    { id: 'outline', as: 'edge', title: t('face.outline'), points: [...outline, outline[0]] },
    ...WAYS.flatMap((way) => lines[way].map(({ at, m }, i): FacePart => ({ id: `${way} ${i}`, as: 'line', title: `${t(`face.line.${way}`)} ${i + 1}`, points: segment(way, at), off: !m }))),
  ];
  return {
    parts,
    drag(id, _, to) {
      const { way, i, line } = parse(id);
      if (!line) return null;
      const at = rounded(to[way === 'u' ? 0 : 1]);
      return { shape: segment(way, at), write: () => write(gridChange(guid, { dir: way, move: [i, at] })) };
    },
    // Only the coordinate across the new line counts: a double click at u 1200, v 900 adds a v
    // line at 900, whichever part was hit.
    add: (_, [u, v]) => write(gridChange(guid, { dir: adds(), add: rounded(adds() === 'u' ? u : v) })),
    remove(id) {
      const { way, i, line } = parse(id);
      if (line) write(gridChange(guid, { dir: way, remove: i }));
    },
    fields(id) {
      const { way, i, line } = parse(id);
      if (!line) return [];
      const refused = () => kit().status(t('model.err.length'), true);
      const choices = (['yes', 'no'] as const).map((each) => [each, t(`face.mullion.${each}`)] as const);
      return [
        optionField(t('face.position'), lengthInput(line.at, 'faceat', (at) => write(gridChange(guid, { dir: way, move: [i, at] })), { refused })),
        optionField(t('curtain.mullion'), selectInput(choices, line.m ? 'yes' : 'no', 'facemullion', (on) => write(mullionChange(guid, { dir: way, line: i, on: on === 'yes' })))),
      ];
    },
  };
}
