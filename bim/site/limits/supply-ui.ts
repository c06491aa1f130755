/// Where the mains reach the site: the tool that places a connection, its sign in the plan, its rows in the properties.

import { iconNames } from '../../../shell/icons/icon';
import type { SectionContent } from '../../core/state';
import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { marksPicture } from './marks';
import { addUtility, changeUtility, readUtilities, removeUtilities, UTILITY_KINDS, UTILITY_PSET, UTILITY_UNITS, type Utility, type UtilityChange, type UtilityKind } from './supply';

/**
 * Shows supply connections in the plan and lets them be placed and edited. The reader brings each
 * position from world to storey axes for the sign, and the tool sends a clicked point back to
 * world axes before committing it. Both the tool and the properties take their units from the
 * table of the kind, so a kind without units gets no capacity field.
 */
const [plugIcon] = iconNames('plug-connected');
/**
 * Half the length of the cross's arms as well as the circle's radius, so the arms end on the
 * circle. The label's distance is derived from it too.
 */
const RADIUS = 300; // mm

export const utilityKind: OwnKind = { kind: 'utility', className: 'IFCANNOTATION', pset: UTILITY_PSET, label: 'utility.name', remove: removeUtilities };

export const utilitiesHere = (kit: () => DrawKit) =>
  reading(
    kit,
    (w, level): Utility[] => {
      // World to plan is the inverse of the storey's placement; without an inverse, positions stay
      // in world axes.
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      // A connection without a position keeps its null and stays in the list, so it can still be
      // edited in the properties though it has no sign.
      return readUtilities(w).map((each) => ({ ...each, at: each.at && pointThrough(toPlan)(each.at) }));
    },
    [],
  );

/**
 * The capacity is rounded to two decimals for the label only: 2.456 L/s reads "2.46 L/s". Zero
 * counts as not stated and is left out along with its unit.
 */
const words = ({ name, capacity, unit }: Utility) => [name, capacity ? `${Math.round(capacity * 100) / 100} ${unit}` : ''].filter(Boolean).join(' ');

export const utilityPicture = (kit: () => DrawKit, utilities: () => readonly Utility[], shown: () => boolean): DrawExtension =>
  marksPicture(kit, 'utility', utilities, shown, (each) => {
    if (!each.at) return null;
    const [x, y] = each.at;
    // The four ends as flat x, y pairs: left, right, then the two on the vertical arm. The same
    // list serves for drawing and for picking.
    const cross = [[x - RADIUS, y, x + RADIUS, y, x, y - RADIUS, x, y + RADIUS]];
    // Needed before the result is built, because the label shifts right with its length: ten
    // characters put it 1.4 × 300 + 10 × 75 = 1170 mm from the centre.
    const text = words(each);
    return {
      lines: cross, pickLines: cross, arcs: [{ c: [x, y], r: RADIUS, a0: 0, a1: 2 * Math.PI }], color: 'layer-blue',
      texts: [{ at: [x + 1.4 * RADIUS + text.length * 75, y], text, size: 250 }],
    };
  });

const choices = (units: readonly string[]) => units.map((each) => [each, each] as const);
const kinds = ({ t }: DrawKit) => UTILITY_KINDS.map((kind) => [kind, t(`utility.${kind}`)] as const);

export function utilityTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // Lives as long as the tool, so kind and capacity carry over from one click to the next.
  const settings = { kind: 'water' as UtilityKind, capacity: 0 };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, number } = fieldsOf(settings);
    // Undefined for `data`, which has no units, and then the capacity field is left out. Otherwise
    // this is the kind's first unit, the same one `addUtility` falls back on, so the number is
    // stored in the unit shown beside it.
    const [unit] = UTILITY_UNITS[settings.kind];
    return [choice('kind', t('utility.kind'), kinds(kit())), ...(unit ? [number('capacity', t('utility.capacity'), 0, 1e6, unit)] : [])];
  });
  return spotTool(kit, {
    tool: 'utility',
    snaps: true,
    face: () => ({ label: t('utility.name'), icon: plugIcon, hint: t('utility.hint') }),
    options,
    // `toWorld` works on lists, hence the point is wrapped and taken out again. A capacity left
    // over from another kind does no harm for `data`, since writing resets it to 0.
    click: (p) => void kit().commit(addUtility({ ...settings, at: toWorld(kit(), [p])[0] }), { label: t(`utility.${settings.kind}`), verb: t('model.verb.placed') }),
    show: (overlay, p) => void overlay.points.push(p),
  });
}

export function utilitySection(kit: DrawKit, utilities: readonly Utility[], ids: ReadonlySet<number>): SectionContent[] | null {
  const picked = utilities.filter(({ id }) => ids.has(id));
  // Null unless all that is selected are connections, so an edit can't reach only a part of the
  // selection.
  if (!picked.length || picked.length !== ids.size) return null;
  const { t } = kit;
  const rows = rowsOf<Utility, UtilityChange>(kit, picked, picked[0].name, ({ guid }, change) => changeUtility(guid, change));
  const [{ kind }] = picked;
  // Capacity and unit are offered only when all picked share one kind that has units. The unit
  // choices come from that single kind; for water and power together no one list would fit.
  const measured = picked.every((each) => each.kind === kind) && UTILITY_UNITS[kind].length > 0;
  return [{
    id: UTILITY_PSET,
    title: t('utility.name'),
    rows: [
      rows.choice('utility.kind', (each) => each.kind, kinds(kit), (value) => ({ kind: value as UtilityKind })),
      ...(measured
        ? [rows.number('utility.capacity', (each) => each.capacity, (capacity) => ({ capacity }), [0, 1e9]), rows.choice('utility.unit', (each) => each.unit, choices(UTILITY_UNITS[kind]), (unit) => ({ unit }))]
        : []),
      rows.text('utility.reference', (each) => each.reference, (reference) => ({ reference })),
      rows.text('utility.note', (each) => each.note, (note) => ({ note: note.slice(0, 400) })),
    ],
  }];
}
