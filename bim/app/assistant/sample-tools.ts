/// Tools on a small building of two storeys, for tests.

import { createDispatcher, type ToolDefinition } from '../../../base/tool-dispatcher';
import { openBuilding } from '../../building/sample-building';
import type { HalvynContext } from '../../core/state';
import { buildingTools } from './building-tools';

export type Answer = Record<string, unknown>;

export async function toolSite(...sets: ((core: () => { app: HalvynContext }) => ToolDefinition[])[]) {
  const { editor, w } = await openBuilding([0, 3000]);
  const { api, mid } = w();
  const entry = { editor, ifc: { api, mid }, model: { keyBase: 0, classOf: new Map(), batches: [] } }; // without the elements of other programs
  const app = { ST: { busy: false, modelUi: null }, cur: () => entry, edit: (change: (on: typeof editor) => void) => change(editor), status() {} };
  const tools = createDispatcher();
  for (const set of [buildingTools, ...sets]) tools.add(...set(() => ({ app: app as unknown as HalvynContext })));
  /// What a tool answers, or what it says when it refuses.
  const call = async (name: string, args: Answer = {}): Promise<Answer> => {
    const { isError, content, structuredContent } = await tools.call(name, args);
    return isError ? { refused: String(content[0].text) } : structuredContent!;
  };
  const steps = () => editor.changes.map(({ label }) => label.replace('Assistant: ', ''));
  return { call, steps, w, editor };
}
