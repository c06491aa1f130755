/// Pictures of a 3D view in more pixels than the page shows. The view is put back as it was, whatever happens.

const MOST = 8192; // px of the longer side

/// What is needed of the renderer.
export interface Drawing {
  domElement: HTMLCanvasElement;
  getPixelRatio(): number;
  setPixelRatio(ratio: number): void;
  setSize(w: number, h: number, layout?: boolean): void;
}

export interface PictureRequest {
  renderer: Drawing;
  render(): void; // one frame
  scale?: number; // 1 for the pixels that the page shows
  overlays?: readonly (HTMLCanvasElement | null)[]; // laid over it
  drawOverlay?(g: CanvasRenderingContext2D, ratio: number): void; // instead: draws the marks anew, so that they stay sharp
  type?: string;
  quality?: number; // of types that lose something
}

/// How many pixels a picture has for each of the page's.
export function pictureRatio(ratio: number, scale: number, w: number, h: number): number {
  return Math.min(ratio * (scale > 0 ? scale : 1), MOST / Math.max(w, h, 1));
}

export async function viewImage({ renderer, render, scale = 1, overlays = [], drawOverlay, type = 'image/png', quality }: PictureRequest): Promise<Blob> {
  const { domElement } = renderer;
  const before = renderer.getPixelRatio();
  const w = domElement.clientWidth || Math.round(domElement.width / before);
  const h = domElement.clientHeight || Math.round(domElement.height / before);
  const ratio = pictureRatio(before, scale, w, h);
  const size = (each: number) => {
    renderer.setPixelRatio(each);
    renderer.setSize(w, h, false);
  };
  const canvas = document.createElement('canvas');
  try {
    size(ratio);
    render();
    [canvas.width, canvas.height] = [domElement.width, domElement.height];
    const g = canvas.getContext('2d')!;
    g.drawImage(domElement, 0, 0); // in the task that drew it: its buffer isn't kept
    if (drawOverlay) {
      g.save();
      drawOverlay(g, ratio);
      g.restore();
    } else for (const each of overlays) if (each?.width && each.height) g.drawImage(each, 0, 0, canvas.width, canvas.height);
  } finally {
    size(before);
    render();
  }
  return new Promise((resolve, reject) => canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('The picture could not be made.'))), type, quality));
}
