/// What the plan says of the wall, door or window that the pointer rests on.

import type { Point } from '../../../base/plane';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { lengthOn, wallShape } from '../square';
import { thicknessText } from '../taper';

const REST = 600; // ms

/**
 * Each move drops the text and starts the wait anew, so the text is made up when the pointer has
 * been still for REST. The overlay then draws it where the pointer last was.
 */
export function rollover(kit: () => DrawKit): DrawExtension {
  let at: Point | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let text = '';

  const describe = (): string => {
    const { S, pv, kb, wallsHere, openingsIn, units, t } = kit();
    // Keys in the plan are model ids raised by kb, so kb comes off before the lookup. Anything
    // hovered that has no numeric key ends as null and is not described.
    const id = typeof pv.hovered === 'number' ? pv.hovered - kb : null;
    if (S.tool !== 'select' || S.drag || id === null) return '';
    const fmt = (mm: number) => lenMark(mm, units);
    const wall = wallsHere.find((each) => each.id === id);
    if (wall) {
      const lie = wallShape(wallsHere, wall);
      // A curved wall gives its own length, a straight one the length measured the way S.wallFrom
      // asks. The order matters: the filter below knows the name as word 1 and the thickness as
      // word 2.
      const words = [wall.mark, wall.assembly?.name || wall.typeName || t('wall'), thicknessText(wall, fmt), fmt(wall.bulge ? wall.len : lengthOn(wallsHere, wall, S.wallFrom)), lie && lie.kind !== 'straight' && t(`wall.lies.${lie.kind}`, { degrees: lie.degrees })];
      // a type mostly has its thickness in its name
      return words.filter((word, i) => word && !(i === 2 && words[1]?.toString().includes(String(word)))).join(' · ');
    }
    const opening = wallsHere.flatMap((each) => openingsIn(each)).find((each) => each.id === id);
    return opening ? [opening.mark, opening.typeName || opening.name, `${fmt(opening.width)} × ${fmt(opening.height)}`].filter(Boolean).join(' · ') : '';
  };

  return {
    tools: [],
    toolChanged() {
      clearTimeout(timer);
      text = '';
    },
    refresh() {
      clearTimeout(timer);
      text = ''; // it may tell of how things were
    },
    move(p) {
      at = p;
      text = '';
      clearTimeout(timer);
      if (kit().S.tool !== 'select') return;
      timer = setTimeout(() => {
        text = describe();
        if (text) kit().redrawOverlay();
      }, REST);
    },
    overlay(overlay) {
      const { S, pv } = kit();
      // A hud that is already set stays, as ??= fills in this text when there is none.
      if (text && at && S.tool === 'select' && !S.drag && pv.hovered !== null) overlay.hud ??= { p: at, text };
    },
  };
}
