/// The worker that writes one DWG file.

import { speak } from '../../../formats/dwg/messages';
import type { DrawingModel } from '../../../formats/dwg/model';
import { writeDwg } from '../../../formats/dwg/write/write';
import { unpack } from '../read/model-pack';
import type { WriteReply, WriteRequest } from './write-drawing';

const answer = (reply: WriteReply, transfer: Transferable[] = []) => postMessage(reply, { transfer });

addEventListener('message', ({ data }: MessageEvent<WriteRequest>) => {
  if (data.words) speak(data.words.strings);
  try {
    const { bytes, report } = writeDwg(unpack(data.model) as DrawingModel, { version: data.version, preview: data.preview });
    answer({ bytes, report }, [bytes.buffer as ArrayBuffer]);
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) });
  }
});
