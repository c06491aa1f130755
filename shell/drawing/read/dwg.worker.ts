/// The worker that reads DWG files: one request, one model, packed for the way back.

import { worded } from '../../../formats/dwg/messages';
import { readDwg } from '../../../formats/dwg/read';
import { chunkBuffers, pack } from './model-pack';
import type { ReadReply, ReadRequest, WorkerStrings } from './read-dwg';

const answer = (reply: ReadReply, transfer: Transferable[] = []) => postMessage(reply, { transfer });

addEventListener('message', ({ data }: MessageEvent<ReadRequest>) => {
  const { id, bytes, opts } = data;
  // Comes before the reading, so that messages made during it, errors included, find their words.
  speak(data.words);
  try {
    const model = readDwg(bytes, opts);
    // The head is sent before packing starts, so the page can show it while the model is still on
    // its way.
    answer({ id, head: { version: model.version, entities: model.blocks.reduce((sum, { entities }) => sum + entities.length, 0) } });
    if (!data.pack) return answer({ id, model });
    const packed = pack(model);
    // The buffers are handed over, not copied: nothing here may touch the packed model after this
    // call.
    answer({ id, packed }, chunkBuffers(packed));
  } catch (error) {
    answer({ id, error: error instanceof Error ? error.message : String(error) });
  }
});

/// Gives the reader's messages the person's language.
function speak(words: WorkerStrings | null): void {
  if (!words) return;
  const { strings } = words;
  Object.assign(globalThis, {
    wjI18n: {
      // Own keys only: an inherited name such as toString is not a text.
      has: (key: string) => Object.hasOwn(strings, key),
      t: (key: string, fills: Readonly<Record<string, string | number | null | undefined>> = {}) => worded(strings[key], fills),
    },
  });
}
