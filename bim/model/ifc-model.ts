/// One open IFC model on an engine: it opens a file's bytes into display batches and answers what the file
/// says about its project, its storeys and its classes. Several open models share one engine.

import { runInSlices, type Steps } from '../../base/slices';
import { type IfcAPI, nextTurn } from '../ifc/api';
import type * as Engine from '../ifc/engine';
import { openIfcAsync, streamPieces } from '../ifc/worker/open-async';
import type { LineValue, SpatialNode, ValueRecord } from '../ifc/types';
import { prepareLineIndex } from '../write/line-index';
import { BatchBuilder } from './batches';
import { restoreDrawnClasses } from './report-as';
import { KEY_SPAN, type LoadedModel, type Storey } from './types';
import type { Piece } from '../ifc/meshes';

export type EngineModule = typeof Engine;
export { KEY_SPAN };

const SLICE = 8; // ms of work before the page gets its turn

export interface ProjectNames {
  name?: string;
  longName?: string;
  phase?: string;
  application?: string;
  author?: string;
  timestamp?: string;
}

export interface Spatial {
  storeys: Storey[];
  storeyOf: Map<number, number>;
  tree?: SpatialNode;
}

export interface LoadOptions {
  keyBase?: number;
  /// Kept over a reload, so that the model doesn't jump when its first element changed.
  coordination?: ArrayLike<number>;
  /// The caller's bytes may be moved away.
  transfer?: boolean;
  onProgress?: (done: number, total: number) => void;
  onPieces?: (pieces: Piece[], keyBase: number) => void;
  onNotes?: (notes: string[]) => void;
}

export class IfcModel {
  modelID: number | undefined;

  private constructor(
    readonly IfcEngine: EngineModule,
    readonly api: IfcAPI,
  ) {}

  static async create(engine: EngineModule, path?: string, options?: Parameters<IfcAPI['Init']>[0]): Promise<IfcModel> {
    const api = new engine.IfcAPI();
    if (path) api.SetWasmPath(path, true);
    await api.Init(options);
    return new IfcModel(engine, api);
  }

  static sharing(other: IfcModel): IfcModel {
    return new IfcModel(other.IfcEngine, other.api);
  }

  /// The id of the open model. Asking without one is a mistake of the caller.
  get mid(): number {
    if (this.modelID === undefined) throw new Error('No model is open');
    return this.modelID;
  }

  close(): void {
    if (this.modelID === undefined) return;
    try {
      this.api.CloseModel(this.modelID);
    } catch {
      // closed already
    }
    this.modelID = undefined;
  }

  async load(bytes: Uint8Array, { keyBase = 0, coordination, transfer, onProgress, onPieces, onNotes }: LoadOptions = {}): Promise<LoadedModel> {
    const file = await openIfcAsync(bytes, { transfer });
    if (file.maxId >= KEY_SPAN) throw new Error(`The file numbers its lines up to ${file.maxId}, which is more than can be told apart`);
    const mid = this.api.AdoptModel(file, coordination ? { COORDINATION_MATRIX: coordination } : { COORDINATE_TO_ORIGIN: true });
    this.modelID = mid;
    const live = () => this.modelID === mid && this.api.models.has(mid);
    const go = () => {
      if (!live()) throw new Error('closed');
    };
    const { storeys, storeyOf } = await this.spatial();
    // the page has little else to do while the workers mesh
    const prepared = this.prepare(mid);
    const builder = new BatchBuilder(keyBase, storeyOf);
    const arrived: Piece[][] = [];
    let taking: Promise<void> | null = null;
    let seen = -1;
    // a worker may hand in more at once than the page can take without a stop
    const take = async () => {
      await nextTurn();
      let until = performance.now() + SLICE;
      for (let pieces = arrived.shift(); pieces; pieces = arrived.shift()) {
        for (const piece of pieces) {
          if (performance.now() > until) {
            await nextTurn();
            until = performance.now() + SLICE;
          }
          go();
          builder.add(piece);
          if (piece.pass !== 0 || piece.index === seen) continue;
          seen = piece.index;
          if (seen % 200 === 0) onProgress?.(seen + 1, piece.total);
        }
        onPieces?.(pieces, keyBase);
      }
      taking = null;
    };
    await streamPieces(this.api, mid, {
      live,
      onNotes,
      onPieces: (pieces) => {
        arrived.push(pieces);
        if (!taking) (taking = take()).catch(() => {}); // a failure is met below
      },
    });
    await taking;
    await prepared;
    go();
    try {
      // not before: the workers read the file as it came
      restoreDrawnClasses(this.IfcEngine, this.api, mid);
    } catch {
      // such elements keep the class that the file says
    }
    const { classOf, types } = await runInSlices(this.classes(), nextTurn, SLICE);
    const batches = await runInSlices(builder.finishing(), nextTurn, SLICE);
    go();
    return { modelID: mid, keyBase, storeys, storeyOf, batches, classOf, types };
  }

  /// Builds ahead what the first look at the model, the first click and the first edit ask for.
  private async prepare(mid: number): Promise<void> {
    if (await this.api.PrepareInverses(mid, { sliceMs: SLICE })) await prepareLineIndex(this.api.file(mid), nextTurn, SLICE);
  }

  /// Every element and space with its class, and how many there are of each.
  private *classes(): Steps<Pick<LoadedModel, 'classOf' | 'types'>> {
    const file = this.api.file(this.mid);
    const classOf = new Map<number, string>();
    const counts = new Map<string, number>();
    for (const top of ['IFCELEMENT', 'IFCSPACE']) {
      for (const id of file.ofType(top, true)) {
        yield;
        const name = file.schema.entity(file.type(id)!)!.name;
        // openings are holes, not things
        if (file.schema.isA(name.toUpperCase(), 'IFCFEATUREELEMENTSUBTRACTION')) continue;
        classOf.set(id, name);
        counts.set(name, (counts.get(name) ?? 0) + 1);
      }
    }
    const types = [...counts].map(([name, count]) => ({ name, count })).sort((a, b) => b.count - a.count || (a.name < b.name ? -1 : 1));
    return { classOf, types };
  }

  projectInfo(): ProjectNames {
    const { api, mid, IfcEngine: W } = this;
    const info: ProjectNames = {};
    const projects = api.GetLineIDsWithType(mid, W.IFCPROJECT);
    const project = projects.size() ? api.GetLine(mid, projects.get(0)) : null;
    if (project) {
      info.name = textOf(project.Name);
      info.longName = textOf(project.LongName);
      info.phase = textOf(project.Phase);
    }
    const header = api.GetHeaderLine(mid, W.FILE_NAME)?.arguments;
    if (header) {
      info.timestamp = textOf(header[1]);
      info.author = textOf(header[2]);
      info.application = [...new Set([textOf(header[4]), textOf(header[5])].filter(Boolean))].join(', ') || undefined;
    }
    return info;
  }

  /// Storeys from the lowest up, and which storey every element lies in.
  async spatial(): Promise<Spatial> {
    let tree: SpatialNode | undefined;
    try {
      tree = await this.api.properties.getSpatialStructure(this.mid, false);
    } catch {
      // a file without a project has no structure
    }
    return runInSlices(this.storeysIn(tree), nextTurn, SLICE);
  }

  private *storeysIn(tree: SpatialNode | undefined): Steps<Spatial> {
    const storeys: Storey[] = [];
    const storeyOf = new Map<number, number>();
    const open = tree ? [{ node: tree, storey: 0 }] : [];
    while (open.length) {
      yield;
      const { node, storey } = open.pop()!;
      let under = storey;
      if (node.type.toUpperCase() === 'IFCBUILDINGSTOREY') {
        under = node.expressID;
        storeys.push(this.storey(under));
        storeyOf.set(under, under);
      } else if (storey) storeyOf.set(node.expressID, storey);
      for (let i = node.children.length - 1; i >= 0; i--) open.push({ node: node.children[i], storey: under });
    }
    storeys.sort((a, b) => (a.elevation ?? 0) - (b.elevation ?? 0));
    return { storeys, storeyOf, tree };
  }

  private storey(id: number): Storey {
    const line = this.api.GetLine(this.mid, id);
    const elevation = plain(line?.Elevation);
    return {
      id,
      name: textOf(line?.Name) || textOf(line?.LongName) || `Storey ${id}`,
      ...(typeof elevation === 'number' ? { elevation } : {}),
    };
  }

  className(id: number): string {
    try {
      const file = this.api.file(this.mid);
      const type = file.type(id);
      return (type && file.schema.entity(type)?.name) || 'Unknown';
    } catch {
      return 'Unknown';
    }
  }

  fmt(value: LineValue): string {
    return fmt(value);
  }
}

/// A value as people read it.
export function fmt(value: LineValue): string {
  if (Array.isArray(value)) return value.map(fmt).join(', ');
  const inner = plain(value);
  if (inner === null || inner === undefined) return '';
  // a text that reads "T" is a text; only truth values become words
  if (typeof inner === 'boolean') return inner ? 'Yes' : 'No';
  if (typeof inner === 'number') return String(Number.isInteger(inner) ? inner : Math.round(inner * 1e4) / 1e4);
  return Array.isArray(inner) ? inner.map((one) => fmt(one)).join(', ') : String(inner);
}

function plain(value: LineValue): ValueRecord['value'] {
  if (value === null || value === undefined) return null;
  if (typeof value !== 'object') return value;
  if (Array.isArray(value)) return value.map((one) => plain(one) as string);
  return 'expressID' in value ? value.expressID : value.value;
}

function textOf(value: LineValue): string | undefined {
  const inner = plain(value);
  const text = Array.isArray(inner) ? inner.filter((one) => one !== null && one !== '').join(', ') : inner;
  return text === null || text === undefined || text === '' ? undefined : String(text);
}
