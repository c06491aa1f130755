/// The export for outside assistants, into a file inside the folders that the person gave them.

import { Refusal } from '../../../base/refusal';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { AssistantFiles } from '../../core/assistant/files';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import type { UsdFormat } from './bim-usd';
import type { UsdExport } from './make-usd';

/**
 * Serves twice: as the enum of the schema and as the endings that are looked for in a path.
 */
const FORMATS: UsdFormat[] = ['usda', 'usdc', 'usdz'];

export function usdTool(app: HalvynContext, files: AssistantFiles): ToolDefinition {
  return {
    name: 'usd_export',
    title: 'Export as OpenUSD',
    description:
      'Writes the open models as one OpenUSD scene, in metres and with Z up: levels, elements with their properties, meshes and colours. ' +
      'usda is text, usdc binary, usdz a package. Without a path it gets the model’s name, in the first folder that assistants may use.',
    group: 'export',
    inputSchema: {
      type: 'object',
      properties: {
        format: { type: 'string', enum: FORMATS, description: 'Without it the path’s ending counts, else usda.' },
        path: { type: 'string', minLength: 1, maxLength: 4096, description: 'A file inside the folders that the person gave assistants. A relative path begins in the first of them.' },
        overwrite: { type: 'boolean', default: false, description: 'true = replace a file that is there already.' },
      },
      additionalProperties: false,
    },
    async run({ format: given, path: to, overwrite }, { signal, progress }) {
      const named = to as string | undefined;
      // A given format wins, then the path's ending in any case, then usda. So 'Tower.USDZ'
      // without a format gives usdz.
      const format = (given as UsdFormat | undefined) ?? FORMATS.find((each) => named?.toLowerCase().endsWith(`.${each}`)) ?? 'usda';
      // Catches a contradiction, such as format usdc with 'a.usda', and also a path without a
      // known ending: 'house' falls back to usda and is refused, as it doesn't end in .usda.
      if (named && !named.toLowerCase().endsWith(`.${format}`)) throw new ToolError('invalid_argument', `A .${format} file ends in .${format}.`);
      // Asked even when a path is given. The line below relies on it when it takes the name of the
      // current model.
      if (!app.cur()) throw new ToolError('not_open', 'Open an IFC model in the 3D view first.', { retry: 'after_change' });
      // Only the last ending goes: 'house.v2.ifc' becomes 'house.v2.usda'.
      const path = named ?? `${app.cur()!.name.replace(/\.\w+$/, '')}.${format}`;
      await files.resolve(path); // refuses before the work, not after it
      const { data, report } = await held(app, async () =>
        (await import('./make-usd')).makeUsd(app, format, (part) => {
          // Cancelling works through the progress reports: what is thrown here ends the export. An
          // abort between two reports takes effect at the next one.
          signal.throwIfAborted();
          progress(part, 1);
        }),
      );
      // A text result is encoded first, so that the size in the answer counts bytes and not
      // characters: an 'é' counts as two.
      const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data;
      const made = { format, bytes: bytes.length, report };
      // Anything but a plain true, a missing value included, leaves an existing file protected by
      // what write does without overwriting. The path in the answer is the one that write gives
      // back, not the one that was asked for.
      return { ...made, path: await files.write(path, bytes, overwrite === true) };
    },
  };
}

/// Runs a task as the application's one action, so that nothing is edited meanwhile. What goes wrong is the
/// assistant's to know.
async function held(app: HalvynContext, task: () => Promise<UsdExport>): Promise<UsdExport> {
  // Collects how the task ended. Success and failure are both pushed, so the promise that guard
  // gets doesn't reject and the error reaches the assistant from here. If the list is still empty
  // after guard, the task has not run to an end, which counts as busy.
  const ends: ({ made: UsdExport } | { error: unknown })[] = [];
  await app.guard(() => task().then((made) => ends.push({ made }), (error: unknown) => ends.push({ error })));
  const [end] = ends;
  if (!end) throw new ToolError('busy', 'The person is busy in Halvyn: try again when they finish.');
  // A Refusal is turned into words for the assistant. Other errors, the one from an abort
  // included, go on unchanged.
  if ('error' in end) throw end.error instanceof Refusal ? new ToolError('failed', wordsOf(end.error)) : end.error;
  return end.made;
}
