/// Runs a script beside the page, which answers its tool calls.

import wasm from 'wasmoon/dist/glue.wasm?url';
import { runLua, type ScriptTool } from './lua';

export type ToScript = { t: 'run'; source: string; tools: ScriptTool[] } | { t: 'answer'; id: number; value?: unknown; fault?: string };
export type FromScript = { t: 'call'; id: number; tool: string; args: unknown } | { t: 'print'; text: string } | { t: 'end'; fault?: string };

const say = (message: FromScript) => postMessage(message);
/**
 * Calls that the page has yet to answer, by id. Answers may come in another order than the calls,
 * since each finds its own promise here.
 */
const waiting = new Map<number, { done(value: unknown): void; fail(error: Error): void }>();
let calls = 0;

onmessage = async ({ data }: MessageEvent<ToScript>) => {
  if (data.t === 'answer') {
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    // Only undefined means success, so a fault with an empty text still fails the call. An id that
    // is not waiting is passed over.
    return data.fault === undefined ? call?.done(data.value) : call?.fail(new Error(data.fault));
  }
  const call = (tool: string, args: unknown) =>
    new Promise<unknown>((done, fail) => {
      // The entry goes in before the message leaves, so an answer finds its promise.
      waiting.set(++calls, { done, fail });
      say({ t: 'call', id: calls, tool, args });
    });
  try {
    await runLua({ ...data, call, print: (text) => say({ t: 'print', text }), wasm: new URL(wasm, location.href).href });
    say({ t: 'end' });
  } catch (error) {
    say({ t: 'end', fault: error instanceof Error ? error.message : String(error) });
  }
};
