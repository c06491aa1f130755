/// Saves the open drawing as a DWG file of a version that the next program can open.

import type { DrawingModel } from '../../formats/dwg/model';
import type { Preview } from '../../formats/dwg/write/sections';
import { busy } from '../../shell/busy/busy';
import { menu } from '../../shell/dialogs/menu';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { VERSIONS } from './versions';
import { writeDrawing } from '../../shell/drawing/write/write-drawing';

const THUMBNAIL = 256; // px, the longer side

export interface SavedCopy {
  name: string;
  notes: string[]; // what the version could not hold
}

/// Asks for the version below a button, then writes and saves. `saved` is told afterwards.
export function chooseVersion(app: HalvynContext, button: Element, what: { name: string; format: string; model: DrawingModel; picture: HTMLCanvasElement }, saved: (copy: SavedCopy) => void): void {
  const items = VERSIONS.map(([version, year]) => ({
    label: t(version === what.format ? 'dwg.save.own' : 'dwg.save.version', { year }),
    action: () => app.guard(async () => saveAs(version, year)),
  }));
  menu(button, t('dwg.save'), items);

  async function saveAs(version: string, year: string): Promise<void> {
    const name = `${what.name.replace(/\.(dwg|dxf)$/i, '')}${version === what.format ? '' : ` (${year})`}.dwg`;
    const { bytes, report } = await busy({ title: t('dwg.save.busy', { file: name }), cancel: true }, async ({ signal }) =>
      writeDrawing(what.model, version, await thumbnail(what.picture, version), signal),
    );
    const written = await app.host.download(bytes, name, 'image/vnd.dwg');
    if (!written) return;
    app.status(t(report.notes.length ? 'dwg.save.noted' : 'dwg.save.done', { file: written }), false, true);
    saved({ name: written, notes: report.notes });
  }
}

/// What file lists show: a PNG since R2013, before that a bitmap.
async function thumbnail(picture: HTMLCanvasElement, version: string): Promise<Preview | null> {
  const scale = THUMBNAIL / Math.max(picture.width, picture.height, 1);
  const [width, height] = [picture.width, picture.height].map((size) => Math.round(size * scale));
  if (!width || !height) return null;
  const canvas = h('canvas', { width, height });
  const context = canvas.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, width, height);
  if (version < 'AC1027') return { code: 2, data: bitmap(context.getImageData(0, 0, width, height)) };
  const png = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'));
  return png && { code: 6, data: new Uint8Array(await png.arrayBuffer()) };
}

/// A bitmap of 24 bits without its file header: rows from the bottom up, each on a multiple of four bytes.
export function bitmap({ width, height, data }: Pick<ImageData, 'width' | 'height' | 'data'>): Uint8Array {
  const row = Math.ceil((width * 3) / 4) * 4;
  const out = new Uint8Array(40 + row * height);
  const view = new DataView(out.buffer);
  view.setUint32(0, 40, true);
  view.setInt32(4, width, true);
  view.setInt32(8, height, true);
  view.setUint16(12, 1, true);
  view.setUint16(14, 24, true);
  view.setUint32(20, row * height, true);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = ((height - 1 - y) * width + x) * 4;
      for (let i = 0; i < 3; i++) out[40 + y * row + x * 3 + i] = data[from + 2 - i];
    }
  }
  return out;
}
