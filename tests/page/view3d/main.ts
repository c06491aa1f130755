/// The 3D view alone on a page, for page tests and for looking at it while building it:
/// `npx vite --config tests/page/view3d/vite.config.ts`, then ?model=house, ?model=village, ?model=50000 for so many boxes, or
/// ?file=ADDRESS of an IFC file that the server can reach.

import * as engine from '../../../bim/ifc/engine';
import { IfcModel } from '../../../bim/model/ifc-model';
import type { LoadedModel } from '../../../bim/model/types';
import type { State } from '../../../bim/core/state';
import { toggleSection } from '../../../bim/view3d/section/section-cut';
import { mountSectionPanel } from '../../../bim/view3d/section/section-ui';
import { mountViewCube } from '../../../bim/view3d/view-cube-ui';
import { Viewer3D } from '../../../bim/view3d/viewer';
import { english } from '../../../shell/texts/english';
import { init, t } from '../../../shell/texts/i18n';
import { fmtLen, lenMark } from '../../../shell/units/display';
import { boxes, house, modelOf, repeat } from './house';

// The texts come first, as the parts built below are handed t.
init('en', undefined, english);
const query = new URLSearchParams(location.search);
document.documentElement.dataset.space = query.get('space') ?? 'paper';
const stage = document.getElementById('stage')!;
const viewer = new Viewer3D(stage);
mountViewCube(viewer, stage, t);

const said = document.getElementById('said')!;
/**
 * Only the viewer and the mode are filled in. The cast hides that every other field of the state
 * is undefined on this page.
 */
const ST = { viewer, mode: 'ifc' } as State;
const app = { ST, t, status: (text: string) => (said.textContent = text) };
/**
 * Lengths are kept in millimetres but shown and typed in metres, with a comma or a point: "2,5"
 * becomes 2500.
 */
const metres = { text: (mm: number) => lenMark(mm, 'm'), num: (mm: number) => fmtLen(mm, 'm'), parse: (text: string) => parseFloat(text.replace(',', '.')) * 1000 };
const section = mountSectionPanel(app, stage, { lengths: metres, buildingTurn: () => Number(query.get('turn') ?? 0), boxMargin: () => 300 });
addEventListener('keydown', (event) => event.shiftKey && event.code === 'KeyX' && section.boxRoundPick());
// Leaves a mark on the body that a page test can wait for.
viewer.onEdgesReady = () => (document.body.dataset.edges = 'ready');
const file = query.get('file');
const wanted = query.get('model') ?? 'house';
// A file goes before a model. The word none leaves the view empty, and anything that is not a
// number, or is 0, falls back to the house.
if (file) void open(file);
else if (wanted === 'village') viewer.setModel(modelOf(repeat(house(), 100, [17, 16])));
else if (wanted !== 'none') viewer.setModel(modelOf(Number(wanted) ? boxes(Number(wanted)) : house()));

/**
 * The preview has to start before loading, since pieces arrive while the file is still being read.
 * The finished model is set at the end.
 */
async function open(address: string): Promise<LoadedModel> {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  const ifc = await IfcModel.create(engine);
  viewer.previewStart();
  const model = await ifc.load(bytes, { onPieces: (pieces) => viewer.previewPieces(pieces) });
  viewer.setModel(model);
  return model;
}

/**
 * Put on the global object, so that a test can build models and work the view from inside the
 * page.
 */
const tools = { ST, section, toggleSection: () => toggleSection(ST), viewer, boxes, house, modelOf, repeat, open };
declare global {
  var view3d: typeof tools;
}
globalThis.view3d = tools;
