/// The open model as the plan editor reads it: levels, walls with what sits in them, and the elements laid by
/// room, all in millimetres. Nothing in it refers back to the writer.

import { readDerived, type DerivedElements } from '../../spaces/derive';
import { readLevels, type Level } from '../../model/levels';
import { readReportAs, type ReportedAs } from '../../model/report-as';
import type { Niche, Opening, Wall } from '../../walls/wall';
import { withHoles } from '../../walls/openings/holes';
import { readNiches } from '../../walls/openings/niches';
import { readRoofWindows, type RoofWindow } from '../../roofs/roof-windows';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { ModelWriter } from '../../write/writer';
import type { ModelHandle } from '../../write/operation';
import { siteOf, type SiteLocation } from '../../model/site';

export interface ModelSnapshot {
  levels: Level[]; // from the lowest up
  walls: readonly Wall[]; // with the holes that hold no door or window
  openings: readonly Opening[];
  readonly niches: readonly Niche[];
  readonly roofWindows: readonly RoofWindow[];
  readonly site: SiteLocation | null;
  derived: DerivedElements;
  unitMm: number;
  v4: boolean; // IFC4 or later
  readonly reported: ReadonlyMap<number, ReportedAs> | null; // by line id; null when it can't be read
}

/// Reads the whole model at once.
export function snapshotModel(editor: ModelHandle): ModelSnapshot {
  const w = writerOf(editor);
  const walls = withHoles(w, readWalls(w));
  return {
    levels: readLevels(w), walls, openings: readOpenings(w, null, walls), roofWindows: readRoofWindows(w), niches: readNiches(w, null, walls),
    site: siteOf(w.api, w.mid), derived: readDerived(w), unitMm: w.unitMm, v4: w.v4, reported: readReportAs(w.api, w.mid),
  };
}

/// The same from records that are kept up to date already. What is seldom asked for is read when it is.
export function liveSnapshot(editor: ModelHandle, records: { all: readonly Wall[]; openings: readonly Opening[] }): ModelSnapshot {
  const w = writerOf(editor);
  let derived: DerivedElements | null = null;
  let niches: readonly Niche[] | null = null;
  let roofWindows: readonly RoofWindow[] | null = null;
  let site: SiteLocation | null | undefined;
  let reported: ReadonlyMap<number, ReportedAs> | null = null;
  return {
    levels: readLevels(w),
    get walls() {
      return records.all;
    },
    get openings() {
      return records.openings;
    },
    get niches() {
      return (niches ??= readNiches(w, null, records.all));
    },
    get roofWindows() {
      return (roofWindows ??= readRoofWindows(w));
    },
    get site() {
      return (site = site === undefined ? siteOf(w.api, w.mid) : site);
    },
    get reported() {
      return (reported ??= readReportAs(w.api, w.mid));
    },
    get derived() {
      return (derived ??= readDerived(w));
    },
    unitMm: w.unitMm,
    v4: w.v4,
  };
}

function writerOf({ W, api, mid }: ModelHandle): ModelWriter {
  if (mid === null) throw new Error('No model is open.');
  return new ModelWriter(W, api, mid);
}
