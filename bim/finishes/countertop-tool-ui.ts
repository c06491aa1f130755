/// One click over a run of cabinets puts a top onto all of it.

import { polygonArea } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { SectionContent } from '../core/state';
import { fmtArea } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import type { OwnKind } from '../plan/tools/owned-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { changeCountertop, COUNTER_DEFAULTS, COUNTER_PSET, counterCabinets, counterRuns, placeCountertop, pointIn, readCountertops, removeCountertops, type Countertop } from './countertops';

const [counterIcon] = iconNames('countertop');

export const countertopKinds: OwnKind[] = ['IFCFURNITURE', 'IFCFURNISHINGELEMENT'].map((className) => ({ kind: 'countertop', className, pset: COUNTER_PSET, label: 'res.counter', remove: removeCountertops }));

export function countertopTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // One object for the option fields, the preview and the click, so the top is placed with the
  // values that the preview used.
  const settings = { ...COUNTER_DEFAULTS };
  const cabinets = reading(kit, (w, level) => counterCabinets(w, level), []);
  const options = createOptions(kit, () => {
    const { length } = fieldsOf(settings);
    return [length('overhang', t('res.counter.overhang'), 0), length('thickness', t('struct.thickness'))];
  });
  return spotTool(kit, {
    tool: 'countertop',
    // Asked for anew each time, so the hint changes once the level has cabinets to put a top on.
    face: () => ({ label: t('res.counter'), icon: counterIcon, hint: t(cabinets().length ? 'res.counter.hint' : 'res.counter.none') }),
    options,
    click(seed) {
      const { level, commit } = kit();
      // The click passes only the point, the level and the settings; `placeCountertop` finds the
      // run itself. Without a level nothing happens.
      if (level) commit(placeCountertop({ level: level.guid, seed, ...settings }), { label: t('res.counter'), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      // Runs are worked out with the current settings, so the outline follows a changed overhang.
      // The first one that holds the pointer is shown.
      const run = counterRuns(cabinets(), settings).find(({ poly }) => pointIn(p, poly));
      if (run) overlay.walls.push(run.poly);
      // The absolute value makes the area independent of the direction in which the outline runs.
      // Away from any run the text says that there is no place here.
      overlay.hud = { p, text: run ? fmtArea(Math.abs(polygonArea(run.poly)), kit().units) : t('res.counter.nohere') };
    },
  });
}

/**
 * Not bound to a level, unlike the cabinets above: the tops of the whole model are read.
 */
export const countertopsHere = (kit: () => DrawKit) => reading(kit, (w) => readCountertops(w), []);

export function countertopSection(kit: DrawKit, tops: readonly Countertop[], ids: ReadonlySet<number>): SectionContent[] | null {
  const found = tops.filter(({ id }) => ids.has(id));
  // Shown only when the selection is nothing but countertops: two tops and a wall give null, as
  // does an empty selection.
  if (!found.length || found.length !== ids.size) return null;
  // Each edit passes on just the changed value, for the countertop with that guid.
  const rows = rowsOf<Countertop, Partial<Countertop>>(kit, found, kit.t('res.counter'), ({ guid }, changes) => changeCountertop(guid, changes));
  return [{
    id: COUNTER_PSET,
    title: kit.t('plan.size'),
    rows: [rows.length('struct.thickness', ({ thickness }) => thickness, (thickness) => ({ thickness })), rows.length('res.counter.overhang', ({ overhang }) => overhang, (overhang) => ({ overhang }), 0)],
  }];
}

