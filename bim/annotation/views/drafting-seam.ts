/// What the rest of the application asks of drafting views: the list of views, the tabs above the stage and the list
/// of scales. Refusals come in words, nothing when it is done.

import type { SheetInput } from '../../views/plans/view-tools-ui';

export interface DraftingViews {
  /// Shows a view on the stage. False when it is gone.
  open(id: string): boolean;
  change(id: string, change: { name?: string; scale?: number }): string | null;
  edit(id: string): void;
  duplicate(id: string): void;
  askDelete(id: string): void;
  /// What sheets can show of them. Scenes are built when they are first asked for.
  sheetInput(): SheetInput[];
  takeSymbol(set: string, key: string): void; // a plan symbol, to be placed
}

declare module '../../core/state' {
  interface State {
    drafting?: DraftingViews;
  }
}
