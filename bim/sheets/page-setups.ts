/// The project's page setups. Sets of sheets name the one that they are printed through, and follow its name.

import { refuse } from '../../base/refusal';
import { cleanPageSetups, copySetups, setupToPlot, upsertSetup, type PageSetup, type PageSetups, type PaperSizes } from '../../formats/plot-styles/page-setups';
import type { PlotSettings } from '../../formats/dwg/objects';
import { op } from '../write/operation';
import { parsed, rowTexts, writeRows } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { readSets, SETS_PSET, type SheetSet } from './sheet-sets';

const PSET = 'Orvane_PageSetups';

export const readPageSetups = (w: ModelWriter, papers: PaperSizes): PageSetups => cleanPageSetups(parsed(rowTexts(w, PSET).get('setups') ?? ''), papers);

const store = (w: ModelWriter, { setups, model }: PageSetups) => writeRows(w, PSET, [['setups', setups.length ? { setups, model } : null]]);

/// Sets that name a setup go over to another name, or to none.
function renameInSets(w: ModelWriter, from: string, to: string): void {
  const sets = readSets(w);
  if (!from || from === to || !sets.some(({ setup }) => setup === from)) return;
  writeRows(w, SETS_PSET, [['sets', { sets: sets.map((set): SheetSet => (set.setup === from ? { ...set, setup: to || undefined } : set)) }]]);
}

/// Adds a setup, or changes the one of the name `before`.
export const savePageSetup = (setup: PageSetup, before: string, papers: PaperSizes) =>
  op((w) => {
    const taken = upsertSetup(readPageSetups(w, papers), setup, before, papers);
    if (!taken.ok) return refuse(`pset.err.${taken.error}`);
    renameInSets(w, before, taken.setup.name);
    return store(w, taken.store);
  });

export const deletePageSetup = (name: string, papers: PaperSizes) =>
  op((w) => {
    const { setups, model } = readPageSetups(w, papers);
    renameInSets(w, name, '');
    return store(w, { setups: setups.filter((each) => each.name !== name), model: model === name ? '' : model });
  });

/// The setup that views are printed with when nothing else is chosen; empty for none.
export const setViewSetup = (name: string, papers: PaperSizes) => op((w) => store(w, { ...readPageSetups(w, papers), model: name }));

export const takePageSetups = (setups: readonly PageSetup[], papers: PaperSizes) => op((w) => store(w, copySetups(readPageSetups(w, papers), setups, papers).store));

/// What a CAD drawing carries of them.
export interface PlotNames {
  named: PlotSettings[];
  space?: PlotSettings; // for model space
  sheets?: PlotSettings; // for each layout, in place of its sheet's own
}

export function plotNames({ setups, model }: PageSetups, forSheets: string | undefined, styleSheetOf: (style: string) => string): PlotNames {
  const plot = (name: string | undefined, inModel: boolean) => {
    const setup = setups.find((each) => each.name === name);
    return setup && setupToPlot(setup, { styleSheet: styleSheetOf(setup.style), model: inModel });
  };
  return { named: setups.map(({ name }) => plot(name, name === model)!), space: plot(model, true), sheets: plot(forSheets, false) };
}
