/// Further properties of one picked wall: its thickness at both ends, its lean and what it goes up to; and of one
/// picked door or window: the settings that its kind has.

import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { lengthRow } from '../../plan/tools/length-row';
import type { OpResult, Operation } from '../../write/operation';
import { fieldsOf } from '../openings/kinds';
import { changeOpening } from '../openings/opening-ops';
import { openingType } from '../openings/opening-types';
import { onGround, setWallBaseOnGround } from '../shapes/ground';
import { setWallShape } from '../shapes/shape-ops';
import { hasGround } from '../shapes/site-ground';
import { attachChoices } from '../shapes/surfaces';
import { taperOf } from '../taper';
import type { Opening, OpeningDetail, Wall } from '../wall';
import { changeWall } from '../wall-ops';
import { kindRows } from './kind-rows';
import { additionSections } from './window-additions';

/**
 * Builds the extra sections of the properties panel for a single picked element of the current
 * entry. The id is looked up first among the walls and then among their openings; several ids,
 * foreign elements and anything else give null. A wall gets one section of shape rows, an opening
 * the settings of its kind and, for a window that is not from a library, the additions. The edits
 * go through change, which commits one operation and passes the picked keys along as the
 * selection.
 */
export function moreProperties(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | SectionContent[] | null {
  const { t } = app;

  return ({ entry, ids, keys }) => {
    if (entry !== app.cur() || ids.length !== 1) return null;
    const { units, commit, wallsHere, openingsIn, writer } = kit();
    // An element without a name of its own is labelled by what the app calls the picked key.
    const change = (label: string, operation: Operation<OpResult>) => commit(operation, { label: label || app.nameOf(keys[0]), verb: t('model.verb.changed'), select: keys });
    const length = lengthRow(kit());

    const wallRows = (wall: Wall): SectionContent => {
      const { guid, shape, bulge, t: thickness } = wall;
      // A wall without a taper is treated as one with equal ends, so that both rows have a value
      // to show and to start from.
      const { ts, te, fix } = taperOf(wall) ?? { ts: thickness, te: thickness, fix: 'left' };
      // Both ends are written even when one is edited: giving an untapered 200 wall a start of 300
      // stores ts 300, te 200 and fix left.
      const taper = (ends: { ts?: number; te?: number }) => change(wall.name, changeWall(guid, { taper: { ts, te, fix, ...ends } }));
      const choices = attachChoices(writer());
      // Only surfaces that suit this end are offered. The empty value stands for no attachment and
      // is passed to setWallShape as it is.
      const attach = (label: string, key: 'attachTop' | 'attachBase', end: 'top' | 'base'): PropertyRow => ({
        label: t(label),
        value: shape?.[key] ?? '',
        choices: [{ value: '', label: t('wall.attach.none') }, ...choices.filter((choice) => choice[end]).map((choice) => ({ value: choice.guid, label: choice.label }))],
        edit: (target) => change(wall.name, setWallShape(guid, { [key]: target })),
      });
      // A single stored angle holds for both faces: [5] reads as 5 and 5, [5, 2] as 5 and 2, and
      // no slant as 0 and 0.
      const [left = 0, right = left] = shape?.slant ?? [];
      const leans = [left, right]; // both faces lean alike until the right one is given its own angle
      const lean = (face: 0 | 1): PropertyRow => ({
        label: t(face ? 'wall.lean.right' : 'wall.lean.left'),
        value: String(leans[face]),
        unit: '°',
        edit(text) {
          // A decimal comma is accepted. Text that is no number becomes NaN, fails the comparison
          // below and is refused, while an empty text counts as 0.
          const angle = Number(text.replace(',', '.'));
          // From [5], a left angle of 8 stores [8] and moves both faces, while a right angle of 2
          // stores [5, 2]. After that a left angle of 8 gives [8, 2], since the faces now differ.
          if (Math.abs(angle) < 60) change(wall.name, setWallShape(guid, { slant: face === 0 && left === right ? [angle] : leans.with(face, angle) }));
          else app.status(t('wall.err.lean'), true);
        },
      });
      const ground = ({ id }: Wall): PropertyRow[] => {
        const w = writer();
        const { on, step } = onGround(w, id);
        // Curved walls get no ground rows. A straight wall already on the ground keeps them even
        // if the model has no ground, so that it can still be taken off.
        if (bulge || (!on && !hasGround(w))) return [];
        // The present values come first and the edited one last, so changing the step keeps the
        // wall on the ground and the other way round.
        const lay = (next: { onGround?: boolean; step?: number }) => change(wall.name, setWallBaseOnGround(guid, { onGround: on, step, ...next }));
        const choices = (['yes', 'no'] as const).map((value) => ({ value, label: t(`wall.ground.${value}`) }));
        const rows: PropertyRow[] = [{ label: t('wall.ground'), value: on ? 'yes' : 'no', choices, edit: (value) => lay({ onGround: value === 'yes' }) }];
        return on ? [...rows, length('wall.ground.step', step, (mm) => lay({ step: mm }))] : rows;
      };
      // The section starts folded while the wall has neither a shape nor a taper. The two
      // thickness rows are left out for curved walls.
      return {
        id: 'wall-shape',
        title: t('wall.shape'),
        folded: !shape && !taperOf(wall),
        rows: [
          ...(bulge ? [] : [length('wall.taper.start', ts, (mm) => taper({ ts: mm })), length('wall.taper.end', te, (mm) => taper({ te: mm }))]),
          lean(0),
          lean(1),
          attach('wall.attach.top', 'attachTop', 'top'),
          attach('wall.attach.base', 'attachBase', 'base'),
          ...ground(wall),
        ],
      };
    };

    // Null when the type is unknown or its kind has no settings, so no empty section appears.
    const openingProps = (opening: Opening): SectionContent | null => {
      const type = openingType(opening.typeKey);
      if (!type || !fieldsOf(type).length) return null;
      // The change carries the whole detail, so the other settings are copied beside the edited
      // one. A detail of null spreads to nothing, and the new one then holds just this key.
      const set = (key: keyof OpeningDetail, value: unknown) => change(opening.typeName, changeOpening(opening.guid, { detail: { ...opening.detail, [key]: value } }));
      return { id: 'opening-kind', title: t('opening.details'), rows: kindRows(type, opening.detail, { t, length, refused: (why) => app.status(why, true), set }) };
    };

    const id = ids[0];
    const wall = wallsHere.find((each) => each.id === id);
    // A foreign wall ends the search here, as its properties are not edited from this panel.
    if (wall) return wall.foreign ? null : wallRows(wall);
    const opening = wallsHere.flatMap((each) => openingsIn(each)).find((each) => each.id === id);
    if (!opening || opening.foreign) return null;
    const own = openingProps(opening);
    const additions = opening.kind !== 'window' || opening.library ? [] : additionSections(opening, {
      t, units, length,
      refused: (why) => app.status(why, true),
      set: (changes) => change(opening.typeName, changeOpening(opening.guid, changes)),
    });
    // An opening with neither settings nor additions gives an empty list, not null.
    return [...(own ? [own] : []), ...additions];
  };
}
