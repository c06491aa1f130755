/// Holes in walls that hold neither door nor window, and the extras that any opening may have: a shaped head, a
/// finished reveal, a lintel.

import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { predefinedType } from '../../write/elements';
import { ownSet } from '../../write/own-sets';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { inPlacement } from '../foreign-walls';
import { hasShape } from '../shape';
import type { Head, Lintel, Reveal, Wall, WallOpening } from '../wall';
import { lintelOf } from '../wall-edit';
import { readWalls } from '../wall-model';
import { boxCorners, OPENING_PSET, ownPlace, readHead, SHAPE_PSET, WALL_OPENING } from './opening-records';
import { makeOpening, placeOpening, reachAcross, writeCut } from './cuts';
import { headProblem } from './heads';

/**
 * A null means that the opening has no such extra. `through` is the wall thickness that the
 * opening was last written for, by which `followThickness` tells whether the cut is out of date.
 */
export interface Extras {
  head: Head | null;
  reveal: Reveal | null;
  lintel: Lintel | null;
  through: number | null;
}

/**
 * Lengths in millimetres. The offset runs along the wall from its start; the sill counts from the
 * same level as the wall's `baseOffset`, not from the foot of the wall.
 */
export interface HoleSpec {
  offset: number;
  width: number;
  height: number;
  sill: number;
  head?: Head | null;
  reveal?: Reveal | null;
  lintel?: (Omit<Lintel, 'guid' | 'material'> & Partial<Pick<Lintel, 'guid' | 'material'>>) | null;
}

/**
 * Lengths may overshoot a limit by this much, so that rounding does not get an opening refused.
 */
const SLACK = 0.5; // mm

/// Refuses an opening that does not fit its wall, with the reason that comes first.
export function checkOpening(wall: Wall, { offset, width, height, sill, head, reveal, lintel }: HoleSpec): void {
  // The top of a shaped wall is not one height, so the two checks against `wall.height` are left
  // out for it; those along its length and at its foot still hold.
  const shaped = hasShape(wall.shape);
  // With a base offset of -200 and a sill of 0 the hole starts 200 above the foot. In a wall 2800
  // high it may then be 2600 high, while 2601 is refused.
  const bottom = sill - wall.baseOffset;
  const inside = offset >= -SLACK && offset + width <= wall.len + SLACK && bottom >= -SLACK;
  // Written as a negated comparison so that NaN is refused too; a plain `width < 50` would let it
  // pass. The sum catches a sill or offset that is not finite.
  if (!(width >= 50 && height >= 50) || !Number.isFinite(offset + sill) || !inside) refuse('wshape.err.nofit');
  if (!shaped && bottom + height > wall.height + SLACK) refuse('wshape.err.nofit');
  const problem = headProblem(head, width, height);
  if (problem) refuse(problem);
  const depth = reveal?.depth ?? null;
  // A reveal without a depth is allowed; a given depth must be above zero and no more than the
  // wall's thickness.
  if (depth !== null && !(depth > 0 && depth <= wall.t + SLACK)) refuse('wshape.err.revealdepth');
  if (!lintel) return;
  const { bearing } = lintel;
  if (head?.kind === 'circle') refuse('wshape.err.lintelcircle');
  // The lintel is drawn as one straight box, which could not follow a curved or slanting wall.
  if (wall.bulge || wall.shape?.slant) refuse('wshape.err.lintelwall');
  if (!(lintel.height >= 20 && bearing >= 0)) refuse('wshape.err.lintelsize');
  // The bearings must lie in the wall as well: an offset of 100 with a bearing of 150 would begin
  // at -50.
  if (offset - bearing < -SLACK || offset + width + bearing > wall.len + SLACK) refuse('wshape.err.lintelends');
  if (!shaped && bottom + height + lintel.height > wall.height + SLACK) refuse('wshape.err.lintelhigh');
}

// Reading

export function readExtras(w: ModelWriter, opening: number): Extras {
  // The same set serves doors, windows and holes; an opening without it is plain.
  const set = ownSet(w, opening, SHAPE_PSET);
  if (!set) return { head: null, reveal: null, lintel: null, through: null };
  // Rounding to a millionth takes off the noise of unit conversion. A length of 0 stands for none,
  // which is why the values below turn it into null.
  const length = (name: string) => Math.round(set.length(name, 0) * 1e6) / 1e6;
  const finish = set.text('RevealFinish');
  return {
    head: readHead(w, opening),
    reveal: finish ? { finish, depth: length('RevealDepth') || null } : null,
    lintel: length('LintelHeight') ? { height: length('LintelHeight'), bearing: length('LintelBearing'), material: set.text('LintelMaterial'), guid: set.text('Lintel') } : null,
    through: length('Through') || null,
  };
}

/// The holes of some walls, in the order of the model's opening elements.
export function readWallOpenings(w: ModelWriter, walls: readonly Wall[] = readWalls(w)): WallOpening[] {
  const { voids } = w.hostIndex();
  return walls
    .flatMap((wall) =>
      (voids.get(wall.id) ?? []).flatMap((id): WallOpening[] => {
        // Openings cut for doors and windows are found among the voids too, but do not carry this
        // kind.
        if (ownSet(w, id, OPENING_PSET)?.text('Kind') !== WALL_OPENING) return [];
        const place = ownPlace(w, id, wall);
        const lp = w.read.r(id, 'ObjectPlacement');
        if (!place || lp === undefined) return [];
        const basics = { id, guid: w.guidOf(id) ?? '', wall: wall.id, wallGuid: wall.guid, storey: wall.storey, lp, kind: WALL_OPENING };
        return [{ ...basics, ...place, ...readExtras(w, id) }];
      }),
    )
    .sort((a, b) => a.id - b.id);
}

// Writing

/// Makes a hole in a wall and gives its opening element.
export function putOpening(w: ModelWriter, wall: Wall, spec: HoleSpec, guid?: string): number {
  // a lintel given with it is that of another opening
  const opening = { ...spec, lintel: spec.lintel ? { ...spec.lintel, guid: '' } : null };
  // Checked before anything is made, so that a refused hole leaves no element behind.
  checkOpening(wall, opening);
  const id = makeOpening(w, wall, opening, { guid, name: t('wshape.opening') });
  writeHole(w, id, wall, opening);
  return id;
}

/// Writes the cut of a hole, its rows and its extras.
export function writeHole(w: ModelWriter, id: number, wall: Wall, opening: HoleSpec): void {
  // New and existing holes both come through here, so it has to bring place, cut and extras up to
  // date together. It does not check the fit; callers that change the measures do that first.
  placeOpening(w, id, wall, opening);
  writeCut(w, id, wall, opening, WALL_OPENING);
  writeExtras(w, id, wall, opening);
}

export function writeExtras(w: ModelWriter, id: number, wall: Wall, { head, reveal, lintel, ...place }: HoleSpec): void {
  // Comes first because the rows below store the lintel's GlobalId. It is called without a lintel
  // too, to remove one that the opening had before.
  const lintelGuid = writeLintel(w, id, wall, { ...place, lintel });
  const old = w.defNamed(id, SHAPE_PSET);
  const finish = reveal?.finish ?? '';
  // The old set goes as a whole, or an arch turned into a half round would keep its `Rise`.
  if (old) w.dropProduct([old.def]);
  // A plain opening gets no set, and so no `Through`; `followThickness` has to measure its body
  // instead.
  if (!head && !finish && !lintel) return;
  const length = (mm: number) => w.round(w.u(mm));
  // IFC wants a positive length measure to be above zero. The bearing may be 0, so it is a plain
  // length measure.
  const rows: (Row | false | null | undefined)[] = [
    ['Head', 'IFCLABEL', head?.kind ?? 'flat'],
    ['Through', 'IFCPOSITIVELENGTHMEASURE', length(wall.t)],
    head?.kind === 'arch' && ['Rise', 'IFCPOSITIVELENGTHMEASURE', length(head.rise ?? 0)],
    head?.kind === 'rounded' && ['Radius', 'IFCPOSITIVELENGTHMEASURE', length(head.radius ?? 0)],
    finish !== '' && ['RevealFinish', 'IFCLABEL', finish],
    finish !== '' && !!reveal?.depth && ['RevealDepth', 'IFCPOSITIVELENGTHMEASURE', length(reveal.depth)],
    lintel && ['LintelHeight', 'IFCPOSITIVELENGTHMEASURE', length(lintel.height)],
    lintel && ['LintelBearing', 'IFCLENGTHMEASURE', length(lintel.bearing)],
    lintel && ['LintelMaterial', 'IFCLABEL', lintel.material ?? ''],
    lintel && ['Lintel', 'IFCIDENTIFIER', lintelGuid],
  ];
  w.upsertPset(id, SHAPE_PSET, rows.filter((row): row is Row => !!row));
}

/// Makes the lintel element match its opening: made, moved or removed. It gives its GlobalId.
function writeLintel(w: ModelWriter, opening: number, wall: Wall, { offset, width, height, sill, lintel }: HoleSpec): string {
  const known = lintelOf(w, opening);
  if (!lintel) {
    if (known !== null) w.dropProduct([known]);
    return '';
  }
  // The lintel starts one bearing before the hole and lies on its top. For an offset of 1000, a
  // bearing of 150, a sill of 900 and a height of 1200 in a wall with base offset 0, that is x =
  // 850 and z = 2100.
  const [x, z] = [offset - lintel.bearing, sill - wall.baseOffset + height];
  let id = known;
  // A new beam is placed relative to the wall's placement and put into its storey. An existing one
  // is only moved, so it keeps its GlobalId; there the base offset is added back, as a sill is
  // expected.
  if (id === null) {
    const guid = w.guid();
    const at = inPlacement(w, wall, { x, y: 0, z, ang: 0 });
    id = w.makeNamed('IFCBEAM', {
      GlobalId: guid,
      OwnerHistory: w.ownerHistory(),
      Name: w.L(t('wshape.lintel')),
      ObjectPlacement: w.H(w.placeAt(wall.lp, at.x, at.y, at.z, at.ang)),
      PredefinedType: predefinedType(w, 'IFCBEAM', 'LINTEL'),
    });
    w.noteGuid(guid, id);
    w.contain(id, wall.storey);
  } else placeOpening(w, id, { ...wall, bulge: 0, ts: undefined, te: undefined }, { offset: x, width: 0, sill: z + wall.baseOffset });
  // Drawn again in both cases, so that a changed width, bearing or wall thickness shows. The box
  // is centred on the wall's axis and fills its thickness.
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, -wall.t / 2, 0, width + 2 * lintel.bearing, wall.t / 2, lintel.height)])]);
  if (lintel.material) w.associateMaterial(id, w.material(lintel.material));
  return w.guidOf(id) ?? '';
}

/// Cuts the holes of a wall again that were made for another thickness.
export function followThickness(w: ModelWriter, wall: Wall, openings: readonly WallOpening[] = readWallOpenings(w, [wall])): number {
  const stale = openings.filter((opening) => {
    // The list handed in may hold holes of other walls.
    if (opening.wall !== wall.id) return false;
    if (opening.through !== null) return Math.abs(opening.through - wall.t) > SLACK;
    // a plain hole tells by its body how far it goes
    const across = (boxCorners(w, opening.id, wall) ?? []).map(([, y]) => y);
    // If no box can be read, `across` is empty and the difference becomes infinite, so the hole
    // counts as stale and is cut again.
    const [from, to] = reachAcross(wall, opening);
    return Math.abs(Math.max(...across) - Math.min(...across) - (to - from)) > SLACK;
  });
  // Writing a hole with extras also stores the new thickness as `Through`, so a second call finds
  // it up to date.
  for (const opening of stale) writeHole(w, opening.id, wall, opening);
  return stale.length;
}

/// The walls, each with its holes.
export function withHoles(w: ModelWriter, walls: readonly Wall[]): Wall[] {
  const holes = readWallOpenings(w, walls);
  if (!holes.length) return [...walls];
  // The walls given are left unchanged: one with holes is copied, one without is passed on as the
  // same object and gets no `holes`.
  return walls.map((wall) => {
    const own = holes.filter((hole) => hole.wall === wall.id);
    return own.length ? { ...wall, holes: own } : wall;
  });
}
