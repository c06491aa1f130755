/// Texts of a 3D view as pictures: every distinct text is drawn once, in white, into a page that all its uses
/// share. The material gives it its colour.

const PAGE = 2048; // px, wide and high
const ROW = 64;
const FONT = 44; // px
const CAPITALS = 0.716; // of the type's size

export interface TextPlace {
  page: number;
  u0: number;
  v0: number;
  u1: number;
  v1: number;
  width: number; // in text heights: a capital letter is 1 high
  ascent: number;
  descent: number;
}

export class TextPages {
  readonly canvases: HTMLCanvasElement[] = [];
  private readonly places = new Map<string, TextPlace>();
  private x = 0;
  private y = PAGE; // the first text opens a page

  place(text: string): TextPlace {
    let place = this.places.get(text);
    if (place) return place;
    let ctx = this.canvases[this.canvases.length - 1]?.getContext('2d');
    const measured = (ctx ?? this.page()).measureText(text).width;
    const wide = Math.min(PAGE, Math.ceil(measured) + 8);
    if (this.x + wide > PAGE) [this.x, this.y] = [0, this.y + ROW];
    if (this.y + ROW > PAGE) {
      ctx = this.page();
      [this.x, this.y] = [0, 0];
    }
    ctx ??= this.canvases[this.canvases.length - 1].getContext('2d')!;
    const squeeze = Math.min(1, (PAGE - 8) / Math.max(1, measured)); // a text longer than the page is drawn narrower
    ctx.save();
    ctx.translate(this.x + 4, this.y + 46);
    ctx.scale(squeeze, 1);
    ctx.fillText(text, 0, 0);
    ctx.restore();
    const unit = FONT * CAPITALS;
    place = {
      page: this.canvases.length - 1,
      u0: this.x / PAGE,
      v0: 1 - (this.y + ROW) / PAGE,
      u1: (this.x + wide) / PAGE,
      v1: 1 - this.y / PAGE,
      width: wide / squeeze / unit,
      ascent: 46 / unit,
      descent: (ROW - 46) / unit,
    };
    this.x += wide;
    this.places.set(text, place);
    return place;
  }

  private page(): CanvasRenderingContext2D {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = PAGE;
    const ctx = canvas.getContext('2d')!;
    ctx.font = `${FONT}px Helvetica, Arial, "Liberation Sans", sans-serif`;
    ctx.fillStyle = '#ffffff';
    this.canvases.push(canvas);
    [this.x, this.y] = [0, 0];
    return ctx;
  }
}
