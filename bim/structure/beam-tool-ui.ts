/// Drawing beams from point to point, and showing those overhead in the plan.

import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { lineTool } from '../plan/tools/line-tool-ui';
import { bowed, placeBeams, setBeamCuts, shapeOf } from './beams';
import { memberFields, memberSpec, newMember } from './member-options-ui';
import { sectionSize } from './sections';

/**
 * Provides the tool that draws beams between two points, and the command that switches their cuts.
 * The tool keeps one settings object for its whole life: the option fields are built on it, and
 * preview and drawing both read it afresh, so a beam is placed with the bow and section last
 * shown.
 */
const [beamIcon] = iconNames('beam');

export function beamTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { ...newMember({ width: 200, depth: 400, usual: ['IPE300', 'W12x26'] }), topOffset: 0, bow: 0 };
  const options = createOptions(kit, () => [...memberFields(kit(), settings, false), fieldsOf(settings).length('topOffset', t('struct.offset'), -Infinity), fieldsOf(settings).length('bow', t('struct.bow'), -Infinity)]);
  const bulge = (a: Point, b: Point) => bowed(a, b, settings.bow);
  const spec = () => ({ ...memberSpec(kit(), settings), topOffset: settings.topOffset });
  return lineTool(kit, {
    tool: 'beam',
    least: 10,
    face: (drawing) => ({ label: t('model.beam'), icon: beamIcon, hint: t(drawing ? 'struct.hint.beam2' : 'struct.hint.beam') }),
    options,
    draw(a, b) {
      // Without a level nothing is placed. The result tells the line tool whether a beam was
      // really committed.
      const { level, commit } = kit();
      return !!level && !!commit(placeBeams({ storey: level.guid, segs: [{ a, b, bulge: bulge(a, b) }], ...spec() }), { label: t('model.beam'), verb: t('model.verb.drew') });
    },
    // The width comes from the section, so the outline matches the chosen profile.
    preview: (overlay, a, b) => void overlay.walls.push(shapeOf(a, b, bulge(a, b), sectionSize(kit().writer(), spec()).width)),
  });
}

export const cutBeams = (kit: DrawKit, cut: boolean) => kit.commit(setBeamCuts({ cut }), { label: kit.t('struct.cuts'), verb: kit.t('model.verb.changed') });
