/// Runs scripts beside the page, one after the other. The page answers their tool calls.

import wasm from 'wasmoon/dist/glue.wasm?url';
import { runLua, type ScriptTool } from './lua';

export type ToScript = { t: 'run'; source: string; tools: ScriptTool[]; python?: string } // address of the interpreter's folder
  | { t: 'answer'; id: number; value?: unknown; fault?: string };
export type FromScript = { t: 'call'; id: number; tool: string; args: unknown } | { t: 'print'; text: string } | { t: 'end'; fault?: string };

const say = (message: FromScript) => postMessage(message);
const waiting = new Map<number, { done(value: unknown): void; fail(error: Error): void }>();
let calls = 0;

onmessage = async ({ data }: MessageEvent<ToScript>) => {
  if (data.t === 'answer') {
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    return data.fault === undefined ? call?.done(data.value) : call?.fail(new Error(data.fault));
  }
  const call = (tool: string, args: unknown) =>
    new Promise<unknown>((done, fail) => {
      waiting.set(++calls, { done, fail });
      say({ t: 'call', id: calls, tool, args });
    });
  try {
    const print = (text: string) => say({ t: 'print', text });
    if (data.python) await (await import('./python')).runPython({ ...data, call, print, base: data.python });
    else await runLua({ ...data, call, print, wasm: new URL(wasm, location.href).href });
    say({ t: 'end' });
  } catch (error) {
    say({ t: 'end', fault: error instanceof Error ? error.message : String(error) });
  }
};
