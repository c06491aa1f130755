/// The 3D view alone on a page, for page tests and for looking at it while building it:
/// `npx vite --config tests/page/view3d/vite.config.ts`, then ?model=house, ?model=50000 for so many boxes, or
/// ?file=ADDRESS of an IFC file that the server can reach.

import { Viewer3D } from '../../../bim/view3d/viewer';
import { boxes, house, modelOf } from './house';
import { openIfc } from './open';

const query = new URLSearchParams(location.search);
document.documentElement.dataset.space = query.get('space') ?? 'paper';
const viewer = new Viewer3D(document.getElementById('stage')!);
viewer.onEdgesReady = () => (document.body.dataset.edges = 'ready');
const file = query.get('file');
const wanted = query.get('model') ?? 'house';
if (file) void open(file);
else if (wanted !== 'none') viewer.setModel(modelOf(Number(wanted) ? boxes(Number(wanted)) : house()));

async function open(address: string): Promise<void> {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  viewer.previewStart();
  viewer.setModel(modelOf(await openIfc(bytes, (pieces) => viewer.previewPieces(pieces))));
}

const tools = { viewer, boxes, house, modelOf, open };
declare global {
  var view3d: typeof tools;
}
globalThis.view3d = tools;
