/// The walls of one open model with their doors and windows, kept from edit to edit: only walls that a change
/// touched are read again.
/// The first reading is done in slices, the storey shown first.

import type { ModelEntry } from '../../core/state';
import type { Touched } from '../../model/touched';
import { readLevels, shareLevels } from '../../model/levels';
import type { EditorChange } from '../../model/editor';
import { readOpenings } from '../openings/opening-records';
import type { Opening, Wall } from '../wall';
import { readWalls, WALL_CLASSES } from '../wall-model';
import { ModelWriter } from '../../write/writer';
import { withHoles } from '../openings/holes';

const SLICE = 15; // walls read at once
const BUSY = 8; // ms of reading after which the page gets its turn

export class WallRecords {
  private readonly records = new Map<number, Wall>(); // by line id
  private readonly holes = new Map<number, readonly Opening[]>(); // by the wall's line id
  private lists: { all: Wall[]; byStorey: Map<number, Wall[]> } | null = null;
  private run = 0;

  constructor(private readonly entry: ModelEntry) {}

  get all(): readonly Wall[] {
    return this.listed().all;
  }

  on(storey: number): readonly Wall[] {
    return this.listed().byStorey.get(storey) ?? [];
  }

  openingsIn(wall: Wall): readonly Opening[] {
    return this.holes.get(wall.id) ?? [];
  }

  get openings(): readonly Opening[] {
    return this.all.flatMap((wall) => this.openingsIn(wall));
  }

  private listed() {
    if (this.lists) return this.lists;
    const all = [...this.records.values()].sort((a, b) => a.id - b.id);
    const byStorey = new Map<number, Wall[]>();
    for (const wall of all) {
      const there = byStorey.get(wall.storey);
      if (there) there.push(wall);
      else byStorey.set(wall.storey, [wall]);
    }
    return (this.lists = { all, byStorey });
  }

  /// Reads everything. `more` is called when a storey's walls are complete: that of `first` before all others.
  async load(first: number, pause: () => Promise<unknown>, more: () => void): Promise<void> {
    const run = ++this.run;
    this.records.clear();
    this.holes.clear();
    this.lists = null;
    const { storeyOf } = this.entry.model;
    let w = this.writer();
    let { version } = w.file;
    let since = performance.now();
    /// False when a newer reading has begun meanwhile.
    const turn = async () => {
      if (performance.now() - since > BUSY) {
        await pause();
        since = performance.now();
        if (w.file.version !== version) ({ version } = (w = this.writer()).file);
      }
      return run === this.run;
    };
    // what all walls are read with, one after the other
    for (const prepare of [() => readLevels(w), () => w.storeyOf(), () => w.hostIndex()]) {
      prepare();
      if (!(await turn())) return;
    }
    const ids = WALL_CLASSES.flatMap((name) => w.index.ofType(name));
    const shown = ids.filter((id) => storeyOf.get(id) === first);
    const rest = ids.filter((id) => storeyOf.get(id) !== first);
    for (const part of [shown, rest]) {
      for (let at = 0; at < part.length; at += SLICE) {
        const walls = this.readWalls(part.slice(at, at + SLICE), w);
        if (!(await turn())) return;
        this.readOpenings(walls, w);
        if (!(await turn())) return;
      }
      more();
    }
  }

  /// After an edit. False when so much changed that all must be read again.
  change({ drawn, gone, moved, storeys, everything }: Touched, change: EditorChange | undefined): boolean {
    if (storeys || everything || !change) return false;
    const ids = new Set([...drawn, ...gone, ...moved, ...idsOf(change)]);
    // a door that went to another wall leaves one that nothing else tells of
    for (const [wall, openings] of this.holes) if (openings.some(({ id }) => ids.has(id))) ids.add(wall);
    const file = this.entry.ifc.api.file(this.entry.ifc.mid);
    const walls = [...ids].filter((id) => this.records.has(id) || WALL_CLASSES.includes(file.type(id) ?? ''));
    if (!walls.length) return true;
    this.lists = null;
    for (const id of walls) {
      this.records.delete(id);
      this.holes.delete(id);
    }
    this.read(walls.filter((id) => file.has(id)));
    return true;
  }

  private read(ids: readonly number[]): void {
    if (!ids.length) return;
    const w = this.writer();
    this.readOpenings(this.readWalls(ids, w), w);
  }

  private readWalls(ids: readonly number[], w: ModelWriter): Wall[] {
    const walls = withHoles(w, readWalls(seeingOnly(w, new Set(ids))));
    for (const wall of walls) this.records.set(wall.id, wall);
    this.lists = null;
    return walls;
  }

  private readOpenings(walls: readonly Wall[], w: ModelWriter): void {
    for (const { id } of walls) this.holes.delete(id); // an edit may have read them while the rest was still coming
    for (const opening of readOpenings(w, null, walls)) this.holes.set(opening.wall, [...(this.holes.get(opening.wall) ?? []), opening]);
    this.lists = null;
  }

  private writer(): ModelWriter {
    return new ModelWriter(this.entry.editor.W, this.entry.ifc.api, this.entry.ifc.mid);
  }
}

function idsOf({ id, ids = [], children = [] }: EditorChange): number[] {
  return [...(typeof id === 'number' ? [id] : []), ...ids, ...children.flatMap(idsOf)];
}

/// A writer for reading that knows of some walls only, so that the common reader reads just them.
function seeingOnly(w: ModelWriter, ids: ReadonlySet<number>): ModelWriter {
  const { index } = w;
  const ofType = (type: string) => {
    if (!WALL_CLASSES.includes(type)) return index.ofType(type);
    return [...ids].filter((id) => w.file.type(id) === type);
  };
  const few = Object.create(w, { index: { value: Object.create(index, { ofType: { value: ofType } }) } }) as ModelWriter;
  shareLevels(w, few);
  return few;
}
