/// Placing areas: parts of a storey that are measured apart from its rooms, within the boundaries of one scheme.

import { loopAt } from '../../base/loops';
import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { fmtArea } from '../core/units';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { areaLoops } from './areas';
import { schemeChoices, type AreaSettings } from './boundary-tools-ui';
import { placeArea } from './room-ops';
import { nextRoomNumber } from './room-tools';
import type { Spaces } from './rooms-here-ui';

const [areaIcon] = iconNames('chart-area-line');

/**
 * `kit` and `spaces` are functions, called again on each click or hover, so level, units and areas
 * are those of that moment.
 */
export function areaTool(kit: () => DrawKit, spaces: Spaces, scheme: AreaSettings): DrawExtension {
  const { t } = kit();
  // Lives as long as the tool, so name and type carry over from one placed area to the next.
  const settings = { name: '', number: '', type: '' };
  const options = createOptions(kit, () => {
    const { text } = fieldsOf(settings);
    return [
      fieldsOf(scheme).choice('scheme', t('spaces.f.scheme'), schemeChoices(t)),
      text('name', t('room.name'), t('spaces.name.any')),
      text('number', t('room.number'), '1'),
      text('type', t('spaces.f.type'), t('spaces.type.any')),
    ];
  });
  // An area counts as being here when it has the chosen scheme and its seed lies in the same loop
  // as `p`, so the pointer needn't be near the seed. Outside every loop there is no area either.
  const under = (p: Point) => {
    const { bounds, areas } = spaces();
    const loop = loopAt(areaLoops(bounds, scheme.scheme), p) ?? null;
    return { loop, area: (loop && areas.find((each) => each.scheme === scheme.scheme && loopAt([loop], each.seed))) ?? null };
  };

  return spotTool(kit, {
    tool: 'area',
    face: () => ({ label: t('spaces.area'), icon: areaIcon, hint: t('spaces.hint.area') }),
    options,
    click(p) {
      const { commit, status, select, kb, level, units } = kit();
      const { loop, area } = under(p);
      // A loop that already holds an area of this scheme gets no second one; the click selects the
      // one it has.
      if (area) {
        select([kb + area.id]);
        return status(t('spaces.area.have', { name: area.name || area.number || t('spaces.area') }));
      }
      // Without a level, or when the commit fails, the number isn't used up.
      if (!level || !commit(placeArea({ storey: level.guid, seed: p, scheme: scheme.scheme, ...settings }), { label: settings.name || t('spaces.area'), verb: t('model.verb.placed') })) return undefined;
      settings.number = nextRoomNumber(settings.number);
      options.refresh();
      const named = t(`spaces.scheme.${scheme.scheme}`);
      // An area is placed even where no loop closes around the point; the message then says that
      // it is open, instead of giving a size.
      return status(loop ? t('spaces.area.placed', { area: fmtArea(loop.area, units), scheme: named }) : t('spaces.area.open', { scheme: named }), !loop);
    },
    show(overlay, p) {
      const { loop } = under(p);
      if (!loop) return;
      overlay.walls.push(loop.poly);
      overlay.hud = { p, text: fmtArea(loop.area, kit().units) };
    },
  });
}
