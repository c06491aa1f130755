/// Cutting holes without door or window into walls, and niches into their faces. Both go where doors would go.

import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { HEAD_KINDS } from '../openings/heads';
import { clampDepth, NICHE_DEFAULT, NICHE_MIN_BACK, NICHE_MIN_DEPTH, placeNiche } from '../openings/niches';
import { addWallOpening } from '../openings/opening-ops';
import type { HeadKind, Side } from '../wall';
import { wallGeom } from '../wall-geometry';
import { headOf, USUAL_LINTEL } from './cut-outs';
import { usualSizes } from './usual-sizes';
import { placeCut, type CutPlace, type CutsHere } from './cut-place';

/**
 * Builds the extension of one tool, which either cuts a hole through a wall or sinks a niche into
 * one of its faces. The option fields write into variables of the closure, and pointer moves turn
 * into a place through placeCut, which the overlay draws with the distances to both ends of its
 * span. A click works out the place anew and gives it to put, which either refuses with a message
 * or commits one operation. Taking up the tool clears the place and fills the options again.
 */
const icons = { hole: iconNames('building-arch')[0], niche: iconNames('box-model-2')[0] };
/**
 * In mm. The depth just gives a hole the same keys as a niche; the box of a hole leaves it out.
 */
const USUAL_HOLE = { width: 1000, height: 2100, sill: 0, depth: 0 };

export function holeTool(kit: () => DrawKit, kind: 'hole' | 'niche', here: () => CutsHere): DrawExtension {
  // A copy, because the fields write into it; without the spread, typing a width would change the
  // shared defaults.
  const size = { ...(kind === 'hole' ? USUAL_HOLE : NICHE_DEFAULT) };
  const follow = usualSizes(size);
  let head: HeadKind = 'flat';
  let lintel = false;
  let side: Side | '' = ''; // of a niche; the pointer's when empty
  let place: CutPlace | null = null;
  let options: HTMLElement | null = null;
  const name = kind === 'hole' ? 'wshape.opening' : 'niche.name';

  // The div is made once and then just gets new children, so an element that face has already
  // handed out stays the one in use.
  const fill = () => {
    const { t, status, redrawOverlay } = kit();
    options ??= h('div', { class: 'plan-options' });
    const refused = () => status(t('model.err.length'), true);
    // Zero is allowed for the sill alone, since an opening may start at the wall's foot.
    const field = (key: keyof typeof size, label: string) =>
      optionField(t(label), lengthInput(size[key], `wh${key}`, (mm) => {
        size[key] = mm;
        redrawOverlay();
      }, { zero: key === 'sill', least: 20, refused }));
    const choices = HEAD_KINDS.map((each) => [each, t(`wshape.head.${each}`)] as const);
    options.replaceChildren(
      field('width', 'opening.width'),
      field('height', 'opening.height'),
      field('sill', 'opening.sill'),
      ...(kind === 'niche'
        ? [
            field('depth', 'niche.depth'),
            optionField(t('niche.side'), selectInput((['', 'left', 'right'] as const).map((each) => [each, t(`niche.side.${each || 'pointer'}`)] as const), side, 'whside', (value) => void (side = value as Side | ''))),
          ]
        : [
            optionField(t('wshape.head'), selectInput(choices, head, 'whhead', (value) => void (head = value as HeadKind))),
            optionField(t('wshape.lintel'), selectInput((['no', 'yes'] as const).map((each) => [each, t(`wshape.lintel.${each}`)] as const), lintel ? 'yes' : 'no', 'whlintel', (value) => void (lintel = value === 'yes'))),
          ]),
    );
    return options;
  };

  // A chosen side overrides the face that placeCut found; the empty side leaves the pointer's.
  // Null passes through when there is no place.
  const placeAt = (p: Parameters<typeof placeCut>[2]) => {
    const found = placeCut(kit(), here(), p, size);
    return found && { ...found, face: side || found.face };
  };
  // The reasons peculiar to niches are tested before ok, so that the person reads about the curve
  // or the thin wall and not just that it does not fit.
  const put = ({ wall, offset, face, ok }: CutPlace) => {
    const { commit, status, t, units } = kit();
    if (kind === 'niche') {
      if (wall.bulge) return status(t('model.err.nichecurved'), true);
      // The wall must hold the least depth and the least back together: a thickness of exactly
      // their sum passes, anything thinner is refused.
      if (wall.t - NICHE_MIN_BACK < NICHE_MIN_DEPTH) return status(t('model.err.nichethin'), true);
    }
    if (!ok) return status(t('model.err.nofit'), true);
    const { width, height, sill, depth } = size;
    // The field counts the sill from the wall's foot, so the wall's base offset is added: 900 in a
    // wall raised by 200 is passed on as 1100.
    const box = { wall: wall.guid, offset, width, height, sill: wall.baseOffset + sill };
    // A round head drops the lintel, but the choice itself stays and applies again with the next
    // other head.
    const hole = () => addWallOpening({ ...box, head: headOf(head, width), lintel: lintel && head !== 'circle' ? USUAL_LINTEL : null });
    const done = commit(kind === 'hole' ? hole() : placeNiche({ ...box, face, depth }), { label: t(name), verb: t('model.verb.placed') });
    // The depth is clamped here once more just to report it: the message comes after a successful
    // commit, when the typed depth was held back.
    const held = kind === 'niche' && clampDepth(wall.t, depth);
    if (done && held && held.held) status(t('niche.held', { depth: lenMark(held.depth, units), back: lenMark(NICHE_MIN_BACK, units) }));
  };

  return {
    tools: [kind],
    face: () => ({ label: kit().t(name), icon: icons[kind], options: options ?? fill(), hint: kit().t(place ? `${kind}.hint.place` : 'opening.hint.wall') }),
    toolChanged(tool) {
      // The place goes even when another tool is taken up, so no rectangle from an earlier use
      // returns with this one.
      place = null;
      if (tool !== kind) return;
      // Must run before fill, because the fields take their values from size, the object that
      // usualSizes was given.
      follow(kit().units);
      fill();
    },
    move(p) {
      const had = !!place;
      place = placeAt(p);
      // The hint depends on whether there is a place, not on where it is, so the face is renewed
      // just when one appears or vanishes.
      if (had !== !!place) kit().faceChanged();
      kit().redrawOverlay();
    },
    click(p) {
      // Worked out again from the click itself, since the sizes may have changed after the last
      // move.
      place = placeAt(p);
      if (place) put(place);
      else kit().status(kit().t('niche.nowall'), true);
    },
    overlay(overlay) {
      if (kit().S.tool !== kind || !place) return;
      const { wall, offset, face, span } = place;
      const g = wallGeom(wall);
      const end = offset + size.width;
      // Offsets across the wall are positive towards the left face. For a niche 80 deep in the
      // right face of a 200 wall, front is -100 and back -20, provided the limits leave the 80 as
      // it is.
      const out = face === 'left' ? 1 : -1;
      const front = (out * wall.t) / 2;
      // The inner maximum keeps the depth from falling below the least one in a wall too thin for
      // a niche, so there is still a rectangle to mark as bad.
      const deep = Math.min(Math.max(size.depth, NICHE_MIN_DEPTH), Math.max(wall.t - NICHE_MIN_BACK, NICHE_MIN_DEPTH));
      const back = kind === 'hole' ? -front : front - out * deep;
      // Repeats the refusals of put, so the preview already shows what a click would reject. The
      // ||= keeps a mark set earlier.
      overlay.bad ||= !place.ok || (kind === 'niche' && (!!wall.bulge || wall.t - NICHE_MIN_BACK < NICHE_MIN_DEPTH));
      overlay.walls.push([g.at(offset, front), g.at(end, front), g.at(end, back), g.at(offset, back)]);
      // The gaps left and right of the opening: with a span of 0 to 4000, an offset of 1500 and a
      // width of 1000 both are 1500. One that takes up 12 pixels or less gets no dimension.
      for (const [from, to] of [[span[0], offset], [end, span[1]]]) {
        if ((to - from) * kit().pv.scale > 12) overlay.dims.push({ a: g.at(from, front), b: g.at(to, front), text: lenMark(to - from, kit().units), offPx: out * 16 });
      }
    },
  };
}
