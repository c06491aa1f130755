/// The plan editor on a model with one storey, without the rooms that know of buildings: a tool draws posts on it.

import '../../../bim/plan/plan.css';
import type { HalvynContext, ModelEntry, Tool } from '../../../bim/core/state';
import * as engine from '../../../bim/ifc/engine';
import { IfcEditor, type EditorChange } from '../../../bim/model/editor';
import { IfcModel } from '../../../bim/model/ifc-model';
import { touchedBy } from '../../../bim/model/touched';
import { createDrawMode } from '../../../bim/plan/draw/draw-mode';
import type { DrawExtension } from '../../../bim/plan/draw/kit';
import { newBuilding } from '../../../bim/write/new-building';
import { op } from '../../../bim/write/operation';
import { createStage } from '../../../shell/workspace/stage';

const stage = createStage();
document.body.append(stage.element);
const ifc = await IfcModel.create(engine);
/**
 * The storey is written as IFC text in memory and loaded from its bytes, so the page needs no
 * model file. Its height of 3000 is in millimetres.
 */
const model = await ifc.load(new TextEncoder().encode(newBuilding({ name: 'Field', levels: [{ name: 'Ground', elevation: 0, height: 3000 }] })));
const editor = new IfcEditor(engine, ifc);
const entry = { mi: 0, name: 'Field', ifc, model, editor } as ModelEntry;
const heard: Record<string, ((value: unknown) => unknown)[]> = {};
/**
 * Holds just the members that draw mode is given here. The cast through `unknown` below switches
 * off the type check, so the compiler won't report a member that draw mode comes to need and this
 * object lacks.
 */
const app = {
  stage, models: [entry],
  ST: { editor, viewer: { selection: new Set(), selectedWhole: new Set(), controls: new EventTarget(), view() {} } },
  t: (key: string) => key,
  cur: () => entry,
  entryOf: () => entry,
  status: (text: string) => console.log(text),
  select: () => {},
  guard: (work: () => unknown) => work(),
  take(tool: Tool | null) {
    // The tool in hand is ended while `app.tool` still names it; the new one is stored afterwards.
    app.tool?.end(false);
    app.tool = tool;
  },
  tool: null as Tool | null,
  on: (event: string, listener: (value: unknown) => unknown) => void (heard[event] ??= []).push(listener),
  async afterEdit(how: 'done', change: EditorChange) {
    // Listeners run one after another, each awaited before the next. Other events can be
    // registered, but only `edit` is ever called here.
    for (const listener of heard.edit ?? []) await listener({ entry, change, how, touched: touchedBy(ifc.api, ifc.mid, change) });
  },
};
stage.show('plan');
const plan = createDrawMode(app as unknown as HalvynContext);

const posts: [number, number][] = [];
const post: DrawExtension = {
  tools: ['post'],
  click(p) {
    const at = plan.kit.snapAt(p, { shiftKey: false }).p;
    // The snapped place goes into this list, not into the entity, which gets just an id and a
    // name. The plan symbol is drawn from the list.
    posts.push(at);
    plan.kit.commit(op((w) => ({ id: w.makeNamed('IFCBUILDINGELEMENTPROXY', { GlobalId: w.guid(), Name: w.L('Post') }), ids: [] })), { label: 'Post' });
  },
  scene(scene) {
    // A post at [1000, 2000] becomes a square from 950 to 1050 by 1950 to 2050, with a thin line
    // through its middle.
    for (const [i, [x, y]] of posts.entries()) scene.symbols.push({ key: `post:${i}`, poly: [[x - 50, y - 50], [x + 50, y - 50], [x + 50, y + 50], [x - 50, y + 50]], thin: [[x - 50, y, x + 50, y]] });
  },
};
plan.extend(post);
await plan.kit.refresh();

const tools = { plan, editor, posts };
declare global {
  var planAlone: typeof tools;
}
// Set after the awaited refresh, so whoever waits for `planAlone` finds a plan that has been
// refreshed once.
globalThis.planAlone = tools;
