/// The masses in the plan: their outlines on the storeys through which they stand, what the properties panel says of
/// a picked one, and its grips.

import { anticlockwise, centroidOf, polygonArea } from '../../../base/plane';
import type { SectionContent } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { fmtArea } from '../../core/units';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import type { Outlined } from '../../floors/floor-grips-ui';
import { polyProblem } from '../../plan/geometry/space-geometry';
import { LIMITS, MASS_PSET, readOptionSets, removeMassOptions, renameOption, reshapeOption, setCurrentOption, solidOf, type MassOption, type OptionSet } from './mass-options';
import { toPlan, toWorld } from './mass-tool-ui';

/**
 * Ties masses to the general handling of owned elements: they are told by their property set and
 * removed through removeMassOptions.
 */
export const massKinds: OwnKind[] = [{ kind: 'mass', className: 'IFCBUILDINGELEMENTPROXY', pset: MASS_PSET, label: 'mass.tool', remove: removeMassOptions }];

export const massesHere = (kit: () => DrawKit) => reading(kit, (w): OptionSet[] => readOptionSets(w), []);

/**
 * Works out the picture anew from the sets for each scene. Both sets and hidden are functions, so
 * a change in either shows at the next build without making the extension again.
 */
export function massPicture(kit: () => DrawKit, sets: () => readonly OptionSet[], hidden: (option: MassOption) => boolean): DrawExtension {
  const all = () => sets().flatMap(({ options }) => options);
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      // Registers every option, also those hidden or not on this storey, which the scene below
      // leaves out.
      for (const { id } of all()) keys.add(keyBase + id);
    },
    scene(scene) {
      const { kb, level, units } = kit();
      // Cuts just above the storey's floor. A body from 0 to 3000 is in the plan of the storey at
      // 0, where z is 1, but not in that at 3000, where z is 3001 and the body has ended.
      const z = (level?.elevation ?? 0) + 1;
      for (const option of all()) {
        const bodies = solidOf(option).filter(({ z0, h }) => z0 <= z && z < z0 + h);
        if (hidden(option) || !bodies.length) continue;
        const rings = bodies.map(({ pts }) => toPlan(kit(), pts));
        // Each edge is one flat list of four numbers, from a point to the next. The remainder
        // joins the last point to the first, so a ring of four points gives four edges.
        const edges = rings.flatMap((ring) => ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]));
        // The option that counts is drawn solid and the others dashed. Both can be picked along
        // the same edges.
        scene.symbols.push({ key: kb + option.id, ...(option.current ? { lines: edges } : { dashed: edges }), pickLines: edges });
        const area = bodies.reduce((sum, { pts }) => sum + Math.abs(polygonArea(pts)), 0);
        // The area in the label sums all bodies cut at this height, while the room's shape and the
        // label's place come from the first one alone.
        scene.rooms.push({ key: kb + option.id, poly: rings[0], at: centroidOf(rings[0]), label: [option.option, fmtArea(area, units)] });
      }
    },
  };
}

/// The outline of a mass's main body, for its grips.
export function massOutline(kit: () => DrawKit, sets: () => readonly OptionSet[], id: number): Outlined | null {
  const option = sets().flatMap(({ options }) => options).find((each) => each.id === id);
  if (!option) return null;
  // Relies on solidOf putting the main body first. The others have no grips but must be passed on
  // when reshaping, as the new list of bodies is given whole.
  const [main, ...others] = solidOf(option);
  return {
    id,
    guid: option.guid,
    label: option.option,
    points: toPlan(kit(), main.pts),
    // Points come back in plan coordinates and are turned to the world's before their direction is
    // set. The spread keeps the main body's other fields, its base and height among them.
    reshape: (points) => reshapeOption(option.guid, { bodies: [{ ...main, pts: anticlockwise(toWorld(kit(), points)) }, ...others] }),
    problem: (points) => (polyProblem(points) ? 'spaces.err.outline' : null),
  };
}

export function massSection(kit: DrawKit, sets: readonly OptionSet[], ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, units } = kit;
  const found = sets.flatMap(({ set, options }) => options.filter(({ id }) => ids.has(id)).map((option) => ({ ...option, set })));
  // Shows the section only when everything picked is a mass: with two ids of which one is a mass,
  // found has 1 entry against 2 and the result is null.
  if (!found.length || found.length !== ids.size) return null;
  type One = (typeof found)[number];
  const name = found[0].option;
  const shape = rowsOf<One, { floors?: number; floorHeight?: number }>(kit, found, name, ({ guid }, changes) => reshapeOption(guid, changes));
  const names = rowsOf<One, { name?: string; set?: string }>(kit, found, name, ({ guid }, changes) => renameOption(guid, changes));
  const current = rowsOf<One, boolean>(kit, found, name, ({ guid }) => setCurrentOption(guid));
  // For one mass that doesn't count yet the row is a switch. Otherwise it is plain text, and for
  // several it says yes only when all of them count.
  const counts = found.every((one) => one.current);
  // Sums over the picked masses in m², then goes to mm² for fmtArea: 200 and 150 m² become 350 ×
  // 1e6.
  const measured = (label: string, value: (one: One) => number) => ({ label: t(label), value: fmtArea(found.reduce((sum, one) => sum + value(one), 0) * 1e6, units) });
  // The floor height isn't read from a field of its own but divided out: 12000 high with 4 floors
  // shows 3000.
  return [{
    id: MASS_PSET,
    title: t('mass.tool'),
    rows: [
      ...(found.length === 1 ? [names.text('mass.option', ({ option }) => option, (option) => ({ name: option }))] : []),
      names.text('mass.set', ({ set }) => set, (set) => ({ set })),
      counts || found.length > 1 ? { label: t('mass.counts'), value: t(counts ? 'prop.yes' : 'prop.no') } : current.flag('mass.counts', (one) => one.current, (on) => on),
      shape.number('mass.floors', ({ floors }) => floors, (floors) => ({ floors }), [1, LIMITS.floors]),
      shape.length('mass.floorheight', ({ height, floors }) => height / floors, (floorHeight) => ({ floorHeight }), 1000),
      measured('mass.footprint', ({ footprint_m2 }) => footprint_m2),
      measured('mass.grossarea', ({ gross_m2 }) => gross_m2),
      measured('mass.envelope', ({ envelope_m2 }) => envelope_m2),
    ],
  }];
}
