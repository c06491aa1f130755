/// Reading a model's file: how far it is shows at once, and what its beginning has in it shows while the rest arrives.

import type { Arrived } from '../../base/desktop';
import { busy } from '../../shell/busy/busy';
import type { HostFile } from '../../shell/files/host-file';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { glimpse } from '../ifc/worker/open-async';

const LARGE = 20e6; // bytes; smaller files are there before anybody looks
const BEGINNING = 8e6; // bytes that show what the building is

export async function readAhead(app: HalvynContext, file: HostFile): Promise<Uint8Array> {
  const { viewer } = app.ST;
  const alone = !app.models.length;
  let looked = false;
  const look: Arrived = (part, size) => {
    if (looked || !alone || size < LARGE || part.length < BEGINNING) return;
    looked = true;
    if (!new TextDecoder('latin1').decode(part.slice(0, 256)).trimStart().startsWith('ISO-10303-21')) return;
    viewer.previewStart();
    const shows = viewer.previewing;
    void glimpse(part.slice(0, BEGINNING), (pieces) => viewer.previewPieces(pieces), () => !!shows && viewer.previewing === shows && !viewer.previewWhole);
  };
  return busy({ title: t('open.reading', { file: file.name }), sound: false, atOnce: true }, ({ progress }) =>
    file.bytes((part, size) => {
      if (size > LARGE) progress(part.length / size);
      look(part, size);
    }),
  );
}
