/// Runs scripts for the panel, in a worker beside the page. All that a run draws is one undo step, and a run that fails or
/// is stopped leaves the model as it was.

import type { HalvynApi } from '../../shell/addons/api';
import type { Answers } from './headers';
import type { LoadRecord } from './runtimes';
import type { FromScript, ToScript } from './script.worker';
import { describeTools, fitEmpty, helpOf, type Language } from './tools';

const LONGEST = 120_000; // ms of a run

export interface Run {
  source: string;
  language: Language;
  name: string; // of the undo step
  offset?: number; // lines of the editor before the source
  inputs?: Answers;
  hold?: number; // the line before which it rests
}

export interface Sink {
  print(text: string): void;
  load(record: LoadRecord): void;
  held(line: number): void;
}

/// A run that was ended from outside.
export class Stopped extends Error {}

export function scriptHost(api: HalvynApi, { print, load, held }: Sink) {
  const { t } = api;
  let worker: Worker | null = null;
  let stop: ((why: string) => void) | null = null;
  let resting = false;
  let timer = 0;
  const watch = () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => stop?.(t('late', { n: LONGEST / 1000 })), LONGEST);
  };
  const start = () => new Worker(new URL('./script.worker.ts', import.meta.url), { type: 'module' });
  const dismiss = () => {
    worker?.terminate();
    worker = null;
  };
  api.onDeactivate(() => {
    stop?.(t('stopped'));
    dismiss();
  });

  const run = async ({ source, language, name, offset = 0, inputs = {}, hold }: Run): Promise<void> => {
    const stopped = new Promise<never>((_, fail) => (stop = (why) => fail(new Stopped(why))));
    stopped.catch(() => {});
    let python: string | undefined;
    try {
      const tools = await api.draw.tools();
      if (language === 'python') python = (await import('./python-files')).pythonFolder();
      await api.model.steps(name, () => {
        const own = (worker ??= start());
        watch();
        const answer = (message: ToScript) => own.postMessage(message);
        const ended = new Promise<void>((done, fail) => {
          own.onerror = ({ message }) => fail(new Stopped(t('crashed', { why: message || t('run.worker-stopped') })));
          own.onmessage = async ({ data }: MessageEvent<FromScript>) => {
            if (data.t === 'print') print(data.text);
            else if (data.t === 'load') load(data);
            else if (data.t === 'held') {
              resting = true;
              clearTimeout(timer); // the person takes their time
              held(data.line);
            } else if (data.t === 'end') return data.fault === undefined ? done() : fail(new Error(data.fault));
            else {
              const { id, tool, args } = data;
              const schema = tools.find((each) => each.name === tool)?.inputSchema;
              try {
                answer({ t: 'answer', id, value: await api.draw.run(tool, fitEmpty(schema, args) as Record<string, unknown>) });
              } catch (error) {
                answer({ t: 'answer', id, fault: error instanceof Error ? error.message : String(error) });
              }
            }
          };
        });
        // empty lines in front give lines in messages the numbers that they have in the editor
        const script = '\n'.repeat(offset) + source;
        answer({ t: 'run', source: script, python, inputs, hold, tools: describeTools(tools).map((entry) => ({ name: entry.name, args: entry.args.map((arg) => arg.name), help: helpOf(entry, language) })) });
        return Promise.race([ended, stopped]);
      });
    } catch (error) {
      if (error instanceof Stopped) dismiss(); // it may still run
      throw error;
    } finally {
      if (worker && python) {
        // a script may have changed what the next one imports: that one gets an interpreter of its own, ready by then
        dismiss();
        worker = start();
        worker.postMessage({ t: 'ready', python } satisfies ToScript);
      }
      clearTimeout(timer);
      stop = null;
      resting = false;
    }
  };
  return {
    run,
    get busy() {
      return stop !== null;
    },
    get resting() {
      return resting;
    },
    /// Lets a resting run go on to another line.
    goOn(hold: number) {
      resting = false;
      watch();
      worker?.postMessage({ t: 'go', hold } satisfies ToScript);
    },
    stop: () => stop?.(t('stopped')),
  };
}
