/// Putting dormers on roofs: the pointer shows where the front, the sides and the valley would lie. A picked one is
/// moved by its front, and its sizes stand in the properties panel.

import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { SectionContent } from '../core/state';
import { fmtPitch, lenMark, parsePitch } from '../core/units';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { DORMER_KINDS, dormerShape, type DormerShape, type DormerSpec } from './dormer-shape';
import { changeDormer, DORMER_DEFAULTS, DORMER_PSET, placeDormer, readDormers, removeDormers, usualPitch, type Dormer, type DormerChanges } from './dormers';
import { carryingHere, spotGrip } from './roofs-here-ui';
import type { Carrying } from './roofs-of-others';

const [dormerIcon] = iconNames('dormer');

/**
 * Callers tell the two forms apart by testing for 'error', whose value is a text key and not a
 * finished sentence.
 */
type Found = { placed: Carrying; shape: DormerShape } | { error: string };

/// The roof under a point with the dormer's shape on it, or why it has none.
function shapeAt(roofs: readonly Carrying[], dormer: DormerSpec): Found {
  // The first roof that can hold the dormer wins, so the order of the list decides where roofs
  // overlap. If none can, the answer starts as the general "not here" key and gives way to a more
  // telling one.
  let error = 'comforts.dm.nohere';
  for (const placed of roofs) {
    const shape = dormerShape(placed, dormer);
    if (!('error' in shape)) return { placed, shape };
    // This key only says that the point lies on no side of that roof, so it must not hide a real
    // reason from another one. If one roof gives dormerface and another dormerhigh, the user reads
    // dormerhigh, whichever comes first.
    if (shape.error !== 'comforts.err.dormerface') ({ error } = shape);
  }
  return { error };
}

/**
 * A misfit leaves a bad mark at the pointer with its reason beside it, and no outline.
 */
function showShape(overlay: OverlayRecord, found: Found, at: Point, { t, units }: DrawKit, height: number): void {
  if ('error' in found) {
    overlay.bad = true;
    overlay.points.push(at);
    overlay.hud = { p: at, text: t(found.error) };
    return;
  }
  const { cut, footprint, ridge } = found.shape;
  overlay.walls.push(cut);
  // The remainder closes the ring: with five corners, the last segment runs from corner 4 back to
  // corner 0. A shed has four corners and no ridge.
  overlay.dashed.push(...footprint.map((p, i) => [...p, ...footprint[(i + 1) % footprint.length]]));
  if (ridge) overlay.lines.push([...ridge[0], ...ridge[1]]);
  overlay.hud = { p: at, text: `${t('comforts.dm.height')} ${lenMark(height, units)}` };
}

export function dormerTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // A copy, since the options write into it. Changing the shared defaults would also shift what
  // usualPitch gives for a gable. The copy lives as long as the tool, so sizes carry over from one
  // click to the next.
  const settings = { ...DORMER_DEFAULTS };
  const roofs = carryingHere(kit);
  const options = createOptions(kit, () => {
    const { choice, length, number, flag } = fieldsOf(settings);
    const kind = choice('kind', t('comforts.dm.kind'), DORMER_KINDS.map((each) => [each, t(`comforts.dm.${each}`)]));
    return [
      {
        ...kind,
        set(value: string) {
          const next = value as DormerSpec['kind'];
          // The pitch follows the kind only while it is still the usual one: a gable at 30 turns
          // into a shed at 8, but a pitch of 25 that was typed in stays. The comparison needs the
          // old kind, so it has to come before the assignment below.
          if (settings.pitch === usualPitch(settings.kind)) settings.pitch = usualPitch(next);
          settings.kind = next;
        },
      } as typeof kind,
      length('width', t('struct.width'), 500),
      length('height', t('comforts.dm.height'), 400),
      number('pitch', t('roof.pitch'), 0, 79, '°'),
      length('overhang', t('roof.overhang'), 0),
      flag('window', t('comforts.dm.window')),
    ];
  });
  return spotTool(kit, {
    tool: 'dormer',
    face: () => ({ label: t('comforts.dormer'), icon: dormerIcon, hint: t('comforts.dm.hint') }),
    options,
    snaps: true,
    // The shape is worked out again at the clicked point, with the same settings as the preview. A
    // misfit ends as a status message before any operation starts, and a fit also tells which roof
    // the dormer belongs to.
    click(at) {
      const { commit, status } = kit();
      const found = shapeAt(roofs(), { ...settings, at });
      if ('error' in found) return status(t(found.error), true);
      commit(placeDormer({ ...settings, roof: found.placed.roof.guid, at }), { label: t('comforts.dormer'), verb: t('model.verb.placed') });
    },
    show: (overlay, at) => showShape(overlay, shapeAt(roofs(), { ...settings, at }), at, kit(), settings.height),
  });
}

export const dormersHere = (kit: () => DrawKit) => reading(kit, (w) => readDormers(w), []);

export function dormerPicture(kit: () => DrawKit, dormers: () => readonly Dormer[]): DrawExtension {
  const roofs = carryingHere(kit);
  // This gives a list so that it can go straight into shapeAt. It is empty when the carrying roof
  // is not among those at hand.
  const hostOf = ({ roof }: Dormer) => roofs().filter(({ roof: { guid } }) => guid === roof);
  // Keys are ids shifted by kb. A key of the dormer's slab, wall or window leads to the dormer
  // itself.
  const mine = (key: number) => dormers().find(({ id, parts }) => [id, ...parts].includes(key - kit().kb));
  const held = () => {
    const keys = kit().selectedKeys();
    const dormer = keys.length ? mine(keys[0]) : undefined;
    // The grip exists only when the whole selection belongs to one dormer whose roof is at hand.
    // Dormers are compared by identity, so dormers() has to return the same objects from call to
    // call.
    if (!dormer || !keys.every((key) => mine(key) === dormer) || !hostOf(dormer).length) return null;
    return {
      at: dormer.at,
      // Only the dormer's own roof is tried, because changeDormer keeps the roof when it gets a
      // new place. Over a neighbouring roof the preview therefore shows an error.
      show: (overlay: OverlayRecord, at: Point) => showShape(overlay, shapeAt(hostOf(dormer), { ...dormer, at }), at, kit(), dormer.height),
      drop(at: Point) {
        const { commit, t, kb } = kit();
        // There is no check of the shape here: changeDormer fits it again and refuses a place that
        // does not work.
        commit(changeDormer(dormer.guid, { at }), { label: t('comforts.dormer'), verb: t('model.verb.moved'), select: [kb + dormer.id] });
      },
    };
  };
  return {
    tools: [],
    ...spotGrip(kit, held),
    /// Seen from the storey below its roof, a dormer is overhead.
    scene(scene) {
      const { kb, S } = kit();
      if (S.kind === 'rcp') return;
      for (const dormer of dormers()) {
        const [placed] = hostOf(dormer);
        const shape = placed && dormerShape(placed, dormer);
        // A dormer without a host, or one that no longer fits it, stays in the model but is not
        // drawn. With no host, placed is undefined and so is shape.
        if (!shape || 'error' in shape) continue;
        const { footprint, ridge } = shape;
        const sides = footprint.map((p, i) => [...p, ...footprint[(i + 1) % footprint.length]]);
        scene.symbols.push({ key: kb + dormer.id, guid: dormer.guid, poly: footprint, dashed: [...sides, ...(ridge ? [[...ridge[0], ...ridge[1]]] : [])], pickLines: sides, roof: true });
      }
    },
    pick(key) {
      const dormer = mine(key);
      return dormer ? { kind: 'dormer', guid: dormer.guid, label: kit().t('comforts.dormer') } : null;
    },
    // Several picked parts of one dormer all carry its guid, so duplicates are taken out first.
    remove: (items) => removeDormers([...new Set(items.map(({ guid }) => guid))]),
  };
}

export function dormerSection(kit: DrawKit, dormers: readonly Dormer[], ids: ReadonlySet<number>): SectionContent[] | null {
  const found = dormers.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  // One id that belongs to no dormer, such as a wall selected along with it, is enough to drop the
  // section.
  if (!found.length || ![...ids].every((id) => found.some((one) => one.id === id || one.parts.includes(id)))) return null;
  const { t, units } = kit;
  // Each row sends only the field it edits. Choosing another kind therefore leaves the pitch out,
  // and changeDormer puts in the usual one: a gable at 35 becomes a shed at 8, unlike in the tool,
  // where a typed pitch survives.
  const rows = rowsOf<Dormer, DormerChanges>(kit, found, t('comforts.dormer'), ({ guid }, changes) => changeDormer(guid, changes));
  return [{
    id: DORMER_PSET,
    title: t('plan.size'),
    rows: [
      rows.choice('comforts.dm.kind', ({ kind }) => kind, DORMER_KINDS.map((each) => [each, t(`comforts.dm.${each}`)]), (kind) => ({ kind: kind as DormerSpec['kind'] })),
      rows.length('struct.width', ({ width }) => width, (width) => ({ width })),
      rows.length('comforts.dm.height', ({ height }) => height, (height) => ({ height })),
      rows.text('roof.pitch', ({ pitch }) => fmtPitch(pitch, units), (text) => ({ pitch: parsePitch(text) })),
      rows.length('roof.overhang', ({ overhang }) => overhang, (overhang) => ({ overhang }), 0),
      rows.length('comforts.dm.wall', ({ wall }) => wall, (wall) => ({ wall }), 20),
      rows.flag('comforts.dm.window', (one) => one.window, (window) => ({ window })),
    ],
  }];
}
