/// Where pictures stand in the 3D view: a plan on the floor of its level, a photograph before the front that it shows, and
/// what belongs to a section in its plane.

import { along, dot, mul as times } from '../../base/plane';
import type { HalvynContext } from '../core/state';
import { apply, invert, mul } from '../ifc/geometry/math';
import type { DrawKit } from '../plan/draw/kit';
import { viewerToFrame } from '../views/drawings/view-frame';
import { pictureCorners, type StoredPicture } from './pictures';
import type { Pictures3d } from './pictures-3d';
import { paintDrawing, type ShownDrawing } from './shown-drawing';

const MOST = 4096; // pixels each way
const BEFORE = 400; // mm from the front
const ABOVE = 10; // mm over the floor

/// Gives what brings the 3D view in step. `shownOf` answers nothing for a picture that is still being read.
export function picturesIn3d(app: HalvynContext, kit: () => DrawKit, all: () => readonly StoredPicture[], shownOf: (picture: StoredPicture) => ShownDrawing | { light: ImageBitmap } | null | undefined): () => Promise<void> {
  const { ST } = app;
  let standing: Pictures3d | null = null;
  const images = new WeakMap<object, OffscreenCanvas>();

  const imageOf = (picture: StoredPicture): OffscreenCanvas | null => {
    const shown = shownOf(picture);
    if (!shown) return null;
    let image = images.get(shown);
    if (!image) {
      const { w, h, layersOff } = picture;
      const k = Math.min(1, MOST / Math.max(w, h));
      image = new OffscreenCanvas(Math.max(1, w * k), Math.max(1, h * k));
      const ctx = image.getContext('2d')!;
      ctx.scale(k, k);
      if ('drawing' in shown) paintDrawing(ctx, shown, { scale: k, sight: [0, 0, w, h], off: layersOff, dark: false });
      else ctx.drawImage(shown.light, 0, 0, w, h);
      images.set(shown, image);
    }
    return image;
  };

  const cornersOf = (picture: StoredPicture): number[][] | null => {
    const entry = app.cur();
    const frame = picture.view ? ST.drawing?.frameOf(picture.view) : null;
    const toPlan = entry && (frame || !picture.view) && viewerToFrame(kit().writer(), { storey: frame ? frame.storey : picture.storey });
    const back = toPlan && invert(toPlan);
    if (!back) return null;
    const placed = ST.viewer.modelMatrix(entry.mi);
    const matrix = placed ? mul(placed, back) : back;
    const corners = pictureCorners(picture);
    if (!frame) return corners.map(([x, y]) => apply(matrix, x, y, ABOVE));
    const { right, dir, o, line } = frame;
    const walls = (kit().S.data?.walls ?? []).flatMap(({ a, b }) => [dot(a, dir), dot(b, dir)]);
    const depth = line || !walls.length ? dot(o, dir) : Math.min(...walls) - BEFORE;
    return corners.map(([x, y]) => apply(matrix, ...along(times(right, x), dir, depth), y));
  };

  return async () => {
    const wanted = all().filter(({ in3d, hidden }) => in3d && !hidden);
    if (!wanted.length && !standing) return;
    standing ??= new (await import('./pictures-3d')).Pictures3d(ST.viewer);
    standing.show(wanted.flatMap((picture) => {
      const [corners, image] = [cornersOf(picture), imageOf(picture)];
      return corners && image ? [{ guid: picture.guid, corners, image, opacity: picture.opacity }] : [];
    }));
  };
}
