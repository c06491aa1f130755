/// Halvyn's central state and its list of open models. A feature that keeps a field here declares it
/// itself, beside its code:
///
///   declare module '../app/state' {
///     interface State { measuring?: Measuring }
///   }

import type { AppContext } from '../../shell/context';
import type { IfcEditor } from '../model/editor';
import type { IfcModel } from '../model/ifc-model';
import type { LoadedModel } from '../model/types';
import type { Viewer3D } from '../view3d/viewer';

/// One open model. `mi` is the lowest index that no other open entry holds; it never changes while the
/// model is open, because every element key is built on it.
export interface ModelEntry {
  mi: number;
  name: string;
  size: number; // bytes
  tag: string; // identity of the opened model, by which copied elements know where they come from
  ifc: IfcModel;
  model: LoadedModel;
  editor: IfcEditor;
  link?: boolean; // a read-only linked model, never active
  visible?: boolean; // false when hidden in the models list
}

export interface State {
  viewer: Viewer3D;
  mode: 'ifc' | 'dwg' | null; // what kind of document is shown
  active: ModelEntry | null;
  // copied from the active entry, for the many readers that only know one model
  ifc: IfcModel | null;
  model: LoadedModel | null;
  editor: IfcEditor | null;
  ifcName: string;
  modelTag: string;
  busy: boolean; // a guarded action runs
  leaving: boolean; // the page is about to be replaced
  selected: number | null; // element key
  pickToken: number; // raised whenever the selection is reset, so that late answers are dropped
}

/// What every feature of Halvyn is installed with.
export interface HalvynContext extends AppContext {
  ST: State;
  models: ModelEntry[];
  /// The active entry.
  cur(): ModelEntry | null;
  /// The open entry an element key belongs to.
  entryOf(key: number): ModelEntry | null;
  /// After a committed edit: views, panels, derived elements, problem sources and autosave follow.
  afterEdit(): Promise<void>;
}
