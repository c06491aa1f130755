/// Runs scripts beside the page, one after the other. The page answers their tool calls.

import wasm from 'wasmoon/dist/glue.wasm?url';
import { runLua, type ScriptTool } from './lua';
import { paced } from './output';
import { type LoadRecord, watchedFetch } from './runtimes';

export type ToScript =
  | { t: 'ready'; python: string } // makes an interpreter ready
  | { t: 'run'; source: string; tools: ScriptTool[]; inputs: Record<string, unknown>; python?: string; hold?: number } // address of the interpreter's folder, and the line to rest at
  | { t: 'answer'; id: number; value?: unknown; fault?: string }
  | { t: 'go'; hold: number };
export type FromScript =
  | { t: 'call'; id: number; tool: string; args: unknown }
  | { t: 'print'; text: string }
  | { t: 'held'; line: number }
  | ({ t: 'load' } & LoadRecord)
  | { t: 'end'; fault?: string };

const say = (message: FromScript) => postMessage(message);
// Wrapped once, when the worker starts, so that what later code loads through the global fetch is
// reported to the page.
globalThis.fetch = watchedFetch(globalThis.fetch, (record) => say({ t: 'load', ...record }));

/**
 * Calls that the page has yet to answer, by id: `call` adds one, and the answer with the same id
 * takes it out.
 */
const waiting = new Map<number, { done(value: unknown): void; fail(error: Error): void }>();
let calls = 0;
/**
 * Ends the rest that `held` began, and hands over the next line to rest at.
 */
let goOn: ((hold: number) => void) | null = null;

// A run waits inside this handler, which leaves the worker free to receive the answer and go
// messages that the run is waiting for.
onmessage = async ({ data }: MessageEvent<ToScript>) => {
  if (data.t === 'go') return goOn?.(data.hold);
  if (data.t === 'ready') return void (await import('./python')).loadPython(data.python).catch(() => {}); // the run will say why
  if (data.t === 'answer') {
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    // Compared with undefined, so an empty fault text still fails the call. An id that is not
    // waiting does nothing.
    return data.fault === undefined ? call?.done(data.value) : call?.fail(new Error(data.fault));
  }
  const { print, flush } = paced((text) => say({ t: 'print', text }));
  const call = (tool: string, args: unknown) =>
    new Promise<unknown>((done, fail) => {
      // Printed text is sent first, so the page has it before the call that followed it.
      flush();
      waiting.set(++calls, { done, fail });
      say({ t: 'call', id: calls, tool, args });
    });
  const held = (line: number) =>
    new Promise<number>((done) => {
      flush();
      goOn = done;
      say({ t: 'held', line });
    });
  try {
    // Without a line to rest at, or with 0, the spread adds nothing and Python gets no `held`.
    if (data.python) await (await import('./python')).runPython({ ...data, call, print, base: data.python, ...(data.hold && { held }) });
    else await runLua({ ...data, call, print, wasm: new URL(wasm, location.href).href });
    flush();
    say({ t: 'end' });
  } catch (error) {
    flush();
    say({ t: 'end', fault: error instanceof Error ? error.message : String(error) });
  }
};
