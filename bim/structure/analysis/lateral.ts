/// Wind and earthquake on the floors of a building. Their load cases stand with the others; their forces are worked out
/// with the frame, so that they follow whatever changes in the model.

import { baseOf, elf, floorWeights, GROUNDS, IMPORTANCE, spread, suggestFloors, windStories, type Elf, type Floor, type Load } from '../../../engines/structure';
import type { FrameRecord } from './frame';
import { MADE_CASES, type AnalysisCase, type AnalysisSettings, type MadeCase } from './settings';

/**
 * The order of floors holds throughout: entry k of a direction's levels, and of each array in
 * forces, belongs to floors[k]. quake is null when no seismic case is in use or the spectrum
 * values are not both above zero.
 */
export interface Storeys {
  floors: Floor[];
  quake: Record<'X' | 'Y', Elf> | null; // along each direction
  forces: Map<string, number[]>; // of each load case that is made: N on each floor
}

export const quakes = ({ lateral: { SDS, SD1 } }: AnalysisSettings): boolean => SDS > 0 && SD1 > 0;
/**
 * A made case whose name starts with E depends on the spectrum values, the others on the wind
 * speed.
 */
const isOn = (settings: AnalysisSettings, made: MadeCase): boolean => (made.startsWith('E') ? quakes(settings) : settings.lateral.speed > 0);
export const groundsOf = ({ design: { code } }: AnalysisSettings): readonly string[] => GROUNDS[code === 'asce-aisc' ? code : 'en'];

/// The load cases that the settings ask for; the person's own stay. Cases that were there already stay as they are.
export function withLateralCases(before: AnalysisSettings, next: AnalysisSettings, nameOf: (made: MadeCase) => string): AnalysisSettings {
  // Cases without made are the person's and pass untouched; a made one goes as soon as its wind or
  // earthquake is switched off.
  const kept = next.cases.filter(({ made }) => !made || isOn(next, made));
  const ids = new Set(kept.map(({ id }) => id));
  // Only a change from off to on adds a case. Raising the speed from 0 to 30 brings the wind cases
  // in; going from 30 to 35 adds nothing, so one that the person deleted meanwhile does not come
  // back. An id that is already taken gets an M behind it.
  const added = MADE_CASES.filter((made) => isOn(next, made) && !isOn(before, made) && !kept.some((each) => each.made === made)).map((made): AnalysisCase => ({
    id: ids.has(made) ? `${made}M` : made, name: nameOf(made), kind: made.startsWith('E') ? 'seismic' : 'wind', selfWeight: 0, loads: [], made,
  }));
  return { ...next, cases: [...kept, ...added] };
}

export function withLateral(frame: FrameRecord, settings: AnalysisSettings): FrameRecord {
  const { model } = frame;
  const floors = suggestFloors(model, ({ light }) => !light);
  const wanted = settings.cases.filter(({ made }) => made);
  // Without floors the frame comes back with no storeys, and a note counts the cases that get no
  // forces.
  if (!floors.length) return wanted.length ? { ...frame, notes: [...frame.notes, { key: 'frame.note.no-floors', n: wanted.length }] } : frame;

  const { SDS, SD1, S1, R, Tx, Ty, risk, system, speed, ground, rigid } = settings.lateral;
  const base = baseOf(model);
  const places = new Map(model.nodes.map((node) => [node.id, node]));
  const on = floors.map(({ nodes }) => nodes.map((id) => places.get(id)!));
  // Weights are worked out only when a seismic case will use them, with the dead cases at factor
  // 1.
  const weights = quakes(settings) && wanted.some(({ kind }) => kind === 'seismic') ? floorWeights(model, floors, settings.cases.flatMap(({ id, kind }) => (kind === 'dead' ? [{ case: id, f: 1 }] : []))) : null;
  const along = (T: number) => elf({ levels: floors.map(({ id, z }, at) => ({ id, z, w: weights!.floors[at] })), base, SDS, SD1, S1, R, Ie: IMPORTANCE[risk], system, T: T || null });
  const quake = weights && { X: along(Tx), Y: along(Ty) };
  // Folding, rather than Math.min(...values), keeps clear of the engine's limit on arguments when
  // a model has very many nodes.
  const extent = (values: readonly number[]): readonly [number, number] => [values.reduce((a, b) => Math.min(a, b), Infinity), values.reduce((a, b) => Math.max(a, b), -Infinity)];
  const sides = { X: extent(model.nodes.map(({ x }) => x)), Y: extent(model.nodes.map(({ y }) => y)) };
  const top = extent(model.nodes.map(({ z }) => z))[1] - base;

  const forces = new Map<string, number[]>();
  const loads = new Map<string, Load[]>();
  for (const { id, made } of wanted) {
    // The name carries the rest: its second letter is the direction, and a final 1 gives the
    // positive sign, anything else the negative.
    const dir = made![1] as 'X' | 'Y';
    const across = dir === 'X' ? 'Y' : 'X';
    const sign = made!.endsWith('1') ? 1 : -1;
    if (made!.startsWith('E')) {
      if (!quake) continue;
      forces.set(id, quake[dir].levels.map(({ Fx }) => Fx));
      // as if the weight lay a twentieth of the floor's width to one side
      loads.set(id, quake[dir].levels.flatMap(({ Fx }, at) => {
        // The width is measured across the force: on a floor 20 000 wide the offset is 1000, to
        // the side that sign picks.
        const [from, to] = extent(on[at].map(({ x, y }) => (dir === 'X' ? y : x)));
        return spread(on[at], (node) => weights.nodes.get(node) ?? 0, dir, Fx, { off: sign * 0.05 * (to - from) });
      }));
    } else {
      const [from, to] = sides[across];
      // Heights count from the base. A ground that is not in the list of the chosen code, as may
      // be left from another code, is not passed on.
      const found = windStories({
        code: settings.design.code === 'asce-aisc' ? 'asce-aisc' : 'en', speed, ground: groundsOf(settings).includes(ground) ? ground : '',
        floors: floors.map(({ z }) => z - base), top, width: to - from, depth: sides[dir][1] - sides[dir][0],
      }).map((F) => sign * F);
      forces.set(id, found);
      // Nodes weigh equally here, and the place is the middle of the whole building's width, not
      // of this floor's.
      loads.set(id, found.flatMap((F, at) => spread(on[at], () => 1, dir, F, { place: (from + to) / 2 })));
    }
  }
  // The given frame is not changed, but the loads in its cases are carried over, so calling this
  // on its own result would add the forces a second time. Rigid floors replace any diaphragms that
  // the model has.
  return {
    ...frame,
    storeys: { floors, quake, forces },
    model: {
      ...model,
      cases: model.cases.map((each) => (loads.has(each.id) ? { ...each, loads: [...each.loads, ...loads.get(each.id)!] } : each)),
      ...(rigid ? { diaphragms: floors.map(({ id, nodes }) => ({ id, nodes })) } : {}),
    },
  };
}
