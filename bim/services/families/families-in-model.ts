/// The products that a model keeps on its project: an index, and a row for each. Equipment and valves are built from
/// those of the model read last.

import { t } from '../../../shell/texts/i18n';
import type { IfcFile } from '../../ifc/model';
import { op, refuse } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { builtOf, changePieces, productOf, readEquipment } from '../equipment/equipment';
import { addKinds, familyCheck, str } from '../equipment/kinds';
import { regenMep } from '../runs/regen';
import { readFirst, readRuns } from '../runs/store';
import { products, type InlineProduct } from '../runs/valves';
import { projectOf } from '../specs/specs-in-model';
import { cleanFamily, FAMILY_LIMITS, inlineFrame, placeInline, planHull, sizeFits, type Family } from './family';

/**
 * Each product lies here whole, as JSON under `F_` and its id. Both set names are stored in
 * models, so a changed name would leave products saved earlier unread.
 */
const FAMILIES_PSET = 'Orvane_MepFamilies';
const INDEX_PSET = 'Orvane_MepFamilyIndex';

/**
 * Shared by the whole module and replaced as one by modelFamilies. The hooks for equipment and
 * runs below get no writer and look only here, so the model has to be read before they are asked.
 */
let held: { file: IfcFile | null; index: string; families: ReadonlyMap<string, Family> } = { file: null, index: '', families: new Map() };

/**
 * Empty or broken text gives null, which cleanFamily turns down, so one bad row is skipped and
 * does not stop the reading.
 */
const json = (text: string): unknown => {
  try {
    return JSON.parse(text || 'null');
  } catch {
    return null;
  }
};

/// The index names each product with its revision, so that undo is noticed without reading the bodies.
export function modelFamilies(w: ModelWriter): ReadonlyMap<string, Family> {
  const [project] = w.index.ofType('IFCPROJECT');
  // A model without a project or without an index set gives an empty index, and from that an empty
  // map.
  const index = w.index.derive('mep families', ['IFCPROPERTYSET', 'IFCPROPERTYSINGLEVALUE', 'IFCRELDEFINESBYPROPERTIES'], () =>
    project === undefined || !w.index.withText('IFCPROPERTYSET', 'Name', INDEX_PSET).length ? '' : (ownSet(w, project, INDEX_PSET)?.text('Index') ?? ''),
  );
  // Both must match, as two files can have the same index text. An unchanged model gets the same
  // Family objects again, on which the `known` map below relies.
  if (held.file === w.file && held.index === index) return held.families;
  const rows = json(index);
  const set = Array.isArray(rows) && rows.length ? ownSet(w, project, FAMILIES_PSET) : null;
  const families = new Map<string, Family>();
  for (const row of set && Array.isArray(rows) ? rows.slice(0, FAMILY_LIMITS.families) : []) {
    // A row whose body is absent reads as empty text, fails cleanFamily for want of a name, and is
    // left out.
    const found = cleanFamily(json(set?.text(`F_${String((row as { id?: unknown }).id)}`) ?? ''));
    if (!found.error) families.set(found.family.id, found.family);
  }
  held = { file: w.file, index, families };
  return families;
}

/**
 * The revision is what makes this text differ when only a body or a port has changed; without it
 * modelFamilies would go on returning the old state.
 */
const indexOf = (families: Iterable<Family>) => JSON.stringify([...families].map(({ id, name, role, rev }) => ({ id, name, role, rev })));

// products.of sees only what is held, so the run store is given this read to do first.
readFirst.push((w) => void modelFamilies(w));

// As equipment

familyCheck.has = (id) => held.families.get(id)?.role === 'equipment';
productOf.read = ({ family }) => held.families.get(String(family)) ?? null;

/**
 * Positions are flat triples, so axis 1 reads items 1, 4, 7 and so on. cleanFamily lets no body
 * through without points, which would give -Infinity here.
 */
const extent = ({ positions }: Family['body'], axis: number) => {
  let [from, to] = [Infinity, -Infinity];
  for (let i = axis; i < positions.length; i += 3) [from, to] = [Math.min(from, positions[i]), Math.max(to, positions[i])];
  return to - from;
};

addKinds({
  oem: {
    fields: [['family', 'fam', '']],
    cls: ['IFCUNITARYEQUIPMENT', 'IFCUNITARYEQUIPMENTTYPE', 'NOTDEFINED', 'IFCENERGYCONVERSIONDEVICE', 'IFCUNITARYEQUIPMENTTYPE', 'NOTDEFINED'],
    // Sizes, outline and ports all come from the held product, and the values give just its id. A
    // product that is no longer held is refused.
    build(values) {
      const { body, ports } = held.families.get(str(values, 'family')) ?? refuse('mep.oem.err.gone');
      return {
        w: extent(body, 0), d: extent(body, 1), h: extent(body, 2),
        solids: [],
        mesh: body,
        plan: [{ type: 'poly', layer: '0', color: null, closed: true, pts: planHull(body).map(([x, y]) => [x, y]) }],
        ports: ports.map(({ x, y, z, axis, name, kind, system, direction, shape, size, h, nominal }) => ({
          name, kind, system, direction, shape, size, ...(h !== undefined && { h }), ...(nominal && { nominal }), at: [x, y, z], axis: [axis[0], axis[1], axis[2]],
        })),
      };
    },
  },
});

// In runs

const known = new WeakMap<Family, InlineProduct | null>();
// Works out a product once for each Family object. A later reading makes new objects, so old
// entries lapse by themselves. Null is stored for one that cannot sit in a run, and undefined
// means not looked at yet.
products.of = (id) => {
  const family = id === undefined ? undefined : held.families.get(id);
  if (!family) return null;
  let product = known.get(family);
  if (product === undefined) {
    const frame = family.role === 'inline' ? inlineFrame(family) : null;
    product = frame?.ok
      ? {
          name: family.name, base: family.base, L: frame.L, stamp: `${family.id} ${family.rev}`,
          // Empty text means that it fits. Otherwise the warning gives the nominal size in inches
          // if the port has one, and its millimetres if not.
          misfit(sec) {
            const fit = sizeFits(family, sec);
            return fit.ok ? '' : t('mep.oem.warn.size', { name: family.name, have: fit.nominal ? `${fit.nominal}"` : `${fit.have} mm`, want: sec.label });
          },
          body(at, d, up) {
            // Cannot be null: this object is made only when inlineFrame accepted the same ports.
            const { map } = placeInline(family, at, d, up)!;
            const { positions, indices } = family.body;
            return { indices, positions: Array.from({ length: positions.length / 3 }, (_, i) => map([positions[3 * i], positions[3 * i + 1], positions[3 * i + 2]])).flat() };
          },
        }
      : null;
    known.set(family, product);
  }
  return product;
};
// Lists the products that can sit in a run, each with `pipe` or `duct` from its ports; equipment
// drops out as an empty list.
products.all = () =>
  [...held.families.values()].flatMap((family) => {
    const frame = family.role === 'inline' ? inlineFrame(family) : null;
    return frame?.ok ? [[family.id, family.name, frame.kind] as const] : [];
  });

// Keeping

/// Keeps a new product, or another state of one: what is built from it is made again.
export function saveFamily(given: Family) {
  // Checked outside the operation, so a faulty product throws on the call itself, before anything
  // is written.
  const checked = cleanFamily(given);
  if (checked.error) refuse(checked.error.key, checked.error.fill);
  const { family } = checked;
  return op((w) => {
    const project = projectOf(w);
    // A copy, because modelFamilies hands out the held map itself and an operation that fails must
    // not leave it altered.
    const families = new Map(modelFamilies(w));
    const old = families.get(family.id);
    // Only a new product counts against the limit; with 100 kept, one of them can still be
    // changed.
    if (!old && families.size >= FAMILY_LIMITS.families) refuse('mep.oem.err.many', { n: FAMILY_LIMITS.families });
    // read before the product changes: they remember where their connections were
    const placed = old ? readEquipment(w).filter(({ kind, values }) => kind === 'oem' && values.family === family.id) : [];
    // Called for what it works out from the old state and not for its result; after write the held
    // product is the new one.
    for (const eq of placed) builtOf(eq);
    const before = placed.map((eq) => ({ eq, to: { values: { family: family.id } } }));
    // The revision that came with the product is ignored: a new one gets 1, a changed one the old
    // number plus 1.
    families.set(family.id, { ...family, rev: (old?.rev ?? 0) + 1 });
    // Has to come before the rebuilding below, which takes the product from what write has just
    // read back.
    write(w, project, families, family.id);
    if (old) {
      changePieces(w, before, true);
      // The set makes each storey be rebuilt once, however many of its runs contain the product.
      for (const storey of new Set(readRuns(w).filter(({ valves }) => valves.some(({ fam }) => fam === family.id)).map(({ storey: at }) => at))) regenMep(w, storey);
    }
    return { id: project, ids: [] };
  });
}

export const removeFamily = (id: string) =>
  op((w) => {
    const project = projectOf(w);
    const families = new Map(modelFamilies(w));
    // Counts placed equipment and valves in runs together; a single use is enough to refuse.
    const uses = readEquipment(w).filter(({ kind, values }) => kind === 'oem' && values.family === id).length + readRuns(w).reduce((sum, { valves }) => sum + valves.filter(({ fam }) => fam === id).length, 0);
    if (uses) refuse('mep.oem.err.inuse', { n: uses });
    families.delete(id);
    write(w, project, families, id);
    return { id: project, ids: [] };
  });

function write(w: ModelWriter, project: number, families: ReadonlyMap<string, Family>, id: string): void {
  const family = families.get(id);
  // A removed product leaves its property with empty text, which is not read again because the
  // index no longer names it.
  w.upsertPset(project, FAMILIES_PSET, [[`F_${id}`, 'IFCTEXT', family ? JSON.stringify(family) : '']]);
  w.upsertPset(project, INDEX_PSET, [['Index', 'IFCTEXT', indexOf(families.values())]]);
  // Reads back at once, so that what is held matches the new index before anything is built from
  // it.
  modelFamilies(w);
}
