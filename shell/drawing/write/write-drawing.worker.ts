/// The worker that writes one DWG or DXF file.

import { speak } from '../../../formats/dwg/messages';
import type { DrawingModel } from '../../../formats/dwg/model';
import { modelDxf } from '../../../formats/dxf/write';
import { writeDwg } from '../../../formats/dwg/write/write';
import { unpack } from '../read/model-pack';
import type { WriteReply, WriteRequest, WrittenDrawing } from './write-drawing';

const answer = (reply: WriteReply, transfer: Transferable[] = []) => postMessage(reply, { transfer });

/**
 * Gives a DXF the same report shape as a DWG. The counts of skipped items are added up, so 2 of
 * one kind and 3 of another give 5, and the other parts stay empty.
 */
function dxfOf(model: DrawingModel): WrittenDrawing {
  const { text, skipped } = modelDxf(model);
  const lost = Object.values(skipped).reduce((sum, n) => sum + n, 0);
  return { bytes: new TextEncoder().encode(text), report: { notes: [], skipped: lost, renamed: { blocks: {} }, tables: { tables: 0, styles: 0, fieldCells: 0 } } };
}

addEventListener('message', ({ data }: MessageEvent<WriteRequest>) => {
  if (data.words) speak(data.words.strings);
  try {
    const model = unpack(data.model) as DrawingModel;
    const { bytes, report } = data.version === 'dxf' ? dxfOf(model) : writeDwg(model, { version: data.version, preview: data.preview });
    // The buffer is moved to the page, so `bytes` is empty here once the answer is sent.
    answer({ bytes, report }, [bytes.buffer as ArrayBuffer]);
  } catch (error) {
    // Only the message crosses over. The page knows a failure by its `error` key and makes a new
    // Error from it.
    answer({ error: error instanceof Error ? error.message : String(error) });
  }
});
