/// Adding a building to the open model: its name and levels in a dialog, its place with the pointer.

import type { Dispose } from '../../../base/dispose';
import { dispose } from '../../../base/dispose';
import type { Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { levelsProblem, stackLevels } from '../../write/new-building';
import type { HalvynContext } from '../../core/state';
import { invert, mul, scaling } from '../../ifc/geometry/math';
import type { DrawKit } from '../../plan/draw/kit';
import { lenMark, parseLen } from '../../core/units';
import { boxGhost } from '../modify/looks-ui';
import { planSpace } from '../../plan/plan-space';
import type { Placing } from '../modify/placing-tool-ui';
import { newBuildingOp, SHELL, type BuildingLevel } from './building-op';
import { describeBuildings, refusal, suggestOffset, type Footprint } from './buildings';

const [buildingIcon] = iconNames('building');
/**
 * 3048 mm is exactly 10 ft, so a drawing in feet or inches starts with a round height as well.
 */
const HEIGHT = { metric: 3000, imperial: 3048 }; // mm

/**
 * What the dialog gives back. It is spread into newBuildingOp together with the chosen point, so
 * its field names have to match those of BuildingSpec.
 */
interface Wanted {
  name: string;
  levels: BuildingLevel[];
  content: boolean;
}

/**
 * Registers the command and its ribbon button. The kit comes as a function and is asked at each
 * use, so units, level and writer are those of the moment and not those of the installation.
 */
export function installBuildings(app: HalvynContext, kit: () => DrawKit, place: (placing: Placing) => void): Dispose {
  const { t } = app;

  // Gives null unless the dialog was closed by its "place" button.
  const ask = async (): Promise<Wanted | null> => {
    const { units } = kit();
    const name = h('input', { class: 'input', value: t('building.new.name'), maxLength: 200 });
    const count = h('input', { class: 'input', type: 'number', min: '1', max: '200', value: '2' });
    const height = h('input', { class: 'input', value: lenMark(units.startsWith('ft') || units === 'in' ? HEIGHT.imperial : HEIGHT.metric, units) });
    const walls = h('input', { type: 'checkbox', checked: true });
    // Reads the fields afresh on each call: once for the check and once more for the result. An
    // emptied count is NaN and becomes 0 levels, which is left to levelsProblem to judge.
    const levels = () => stackLevels(Math.round(count.valueAsNumber) || 0, parseLen(height.value, units), (n) => (n ? t('new.level', { n }) : t('new.level.ground')));
    const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
    const accept = () => {
      const problem = levelsProblem(levels());
      if (problem) app.status(t(problem), true);
      return !problem;
    };
    const answer = await openDialog({
      title: t('building.add'),
      size: 'small',
      content: h('div', { class: 'stack' }, field('new.name', name), h('div', { class: 'fields' }, field('new.count', count), field('new.height', height)), h('label', { class: 'field check' }, walls, h('span', null, t('building.new.walls')))),
      buttons: [{ id: 'place', label: t('building.new.go') }],
      accept,
    }).closed;
    // The input elements keep their values after the dialog has closed, so the levels can still be
    // read from them here.
    return answer === 'place' ? { name: name.value, levels: levels(), content: walls.checked } : null;
  };

  const add = async () => {
    const wanted = await ask();
    // Asked for only after the dialog, because the current model may have changed while it was
    // open.
    const entry = app.cur();
    if (!wanted || !entry || !kit().S.level) return;
    const space = planSpace(app.ST.viewer, entry, kit().S.level);
    const w = kit().writer();
    // Leads from the shown plan to the model. Entries 12 and 13 are its shift, and 0, 1, 4 and 5
    // its turn, as inSite uses them below.
    const storey = w.storeyWorld(kit().S.level);
    // the batches are in the model's own view space, without the place that the person gave the model
    const own = space && mul(mul(storey, space.fromViewer), app.ST.viewer.modelMatrix(entry.mi) ?? scaling(1));
    // Without a way from the view to the model no building is known: nothing is refused then, and
    // the suggested place is the origin.
    const buildings = own ? describeBuildings(w, entry.model, own) : [];
    const footprints = new Map(buildings.flatMap(({ guid, name, hull }): [string, Footprint][] => (hull ? [[guid, { name, hull }]] : [])));
    const { width, depth } = SHELL;
    // the plan shown may lie otherwise than the site
    const inSite = ([x, y]: Point): Point => [storey[0] * x + storey[4] * y + storey[12], storey[1] * x + storey[5] * y + storey[13]];
    // The way back from the model to the plan. If the matrix can't be inverted, the point is taken
    // as it is.
    const back = invert(storey) ?? scaling(1);
    // Buildings without an outline are missing from the footprints but still count here, which
    // matters when none of them has one.
    const [sx, sy] = suggestOffset(footprints, { count: buildings.length });
    place({
      label: t('building.add'),
      icon: buildingIcon,
      hint: t('building.new.hint'),
      ghosts: [boxGhost({ x0: 0, y0: 0, x1: width, y1: depth })],
      edges: [],
      from: [0, 0],
      turns: false,
      beside: [back[0] * sx + back[4] * sy + back[12], back[1] * sx + back[5] * sy + back[13]],
      // Tells the tool whether the building was made. The pointer's point is in the plan and has
      // to pass through inSite before it is compared with footprints or stored.
      put(p) {
        const at = inSite(p);
        // The corners are added after the conversion because the building lies along the model's
        // axes. At [20000, 500] the tested outline reaches to [30000, 8500], even when no walls
        // are wanted.
        const there = refusal(footprints, { points: [[0, 0], [width, 0], [width, depth], [0, depth]].map(([x, y]): Point => [at[0] + x, at[1] + y]) });
        if (there) return (app.status(t('building.new.taken', { name: there.building || t('building.new.name') }), true), false);
        // The commit may give nothing, and then the tool stays. On success the message uses
        // made.name, since the operation may have numbered the wanted name.
        const made = kit().commit(newBuildingOp({ ...wanted, at }), { label: wanted.name, verb: t('model.verb.drew') });
        if (!made) return false;
        kit().setTool('select');
        app.status(t('building.new.done', { name: made.name }), false, true);
        return true;
      },
    });
  };

  // The returned disposer takes back both registrations. An empty reason from why means that the
  // command can run.
  return dispose(
    app.commands.add({ id: 'building.add', label: 'building.add', icon: buildingIcon, run: add, why: () => (app.cur() ? '' : t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'building.add', group: 'levels' }),
  );
}
