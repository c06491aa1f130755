/// The 3D view alone on a page, for page tests and for looking at it while building it:
/// `npx vite --config tests/page/view3d/vite.config.ts`, then ?model=house or ?model=50000 boxes.

import { Viewer3D } from '../../../bim/view3d/viewer';
import { boxes, house, modelOf } from './house';

const query = new URLSearchParams(location.search);
document.documentElement.dataset.space = query.get('space') ?? 'paper';
const viewer = new Viewer3D(document.getElementById('stage')!);
const wanted = query.get('model') ?? 'house';
if (wanted !== 'none') viewer.setModel(modelOf(Number(wanted) ? boxes(Number(wanted)) : house()));
viewer.onEdgesReady = () => (document.body.dataset.edges = 'ready');

const tools = { viewer, boxes, house, modelOf };
declare global {
  var view3d: typeof tools;
}
globalThis.view3d = tools;
