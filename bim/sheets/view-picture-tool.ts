/// The tool by which an outside assistant sees a view of the project: a plan, a section, an elevation or a sheet.

import { ToolError, type ToolDefinition } from '../../base/tool-dispatcher';
import type { DrawList } from '../../formats/pdf/draw-list';
import { displayUnit } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import type { SheetDesk } from './desk';
import { cleanRegion, cropSvg, resolveView, type NamedView, type Region, type ViewNames, type ViewRequest } from './view-picture';

const PAGE = 400; // mm, the longer side of what is drawn for a picture
/**
 * Blank margin in mm, kept on all four sides, so the page is 2 × 6 = 12 mm wider and higher than
 * the padded drawing.
 */
const EDGE = 6;
const PIXELS = { usual: 1200, most: 2400 };
const KINDS = { level: 'plan', section: 'section', elevation: 'elevation' } as const;

/**
 * A run goes from names to one resolved view, from there to a draw list on a page in mm, then to
 * an SVG cut to the wanted part, and last to PNG bytes in base64. The `desk` is handed in as a
 * function and called only once the request has proved good, so a wrong name or region costs no
 * loading.
 */
export function viewPictureTool(app: HalvynContext, desk: () => Promise<SheetDesk>): ToolDefinition {
  const named = (what: string) => ({ type: 'string' as const, maxLength: 200, description: `The name of ${what}.` });
  return {
    name: 'view_picture',
    title: 'Picture of a view',
    description:
      'Draws a level’s plan, a section, an elevation or a sheet as a PNG, whole or cut to a region. Without a name it is the plan on screen. ' +
      'A region is in the view’s own units: millimetres of the plan or elevation, or millimetres on the paper of a sheet, y upwards. The answer says what the picture shows.',
    group: 'read',
    inputSchema: {
      type: 'object',
      properties: {
        level: named('a level, for its plan'),
        section: named('a section'),
        elevation: named('an elevation, such as "North"'),
        sheet: named('a sheet: its number or title'),
        region: { type: 'array', items: { type: 'number' }, minItems: 4, maxItems: 4, description: '[x1, y1, x2, y2], two opposite corners.' },
        pixels: { type: 'integer', minimum: 100, maximum: PIXELS.most, default: PIXELS.usual, description: 'The picture’s longer side.' },
      },
      additionalProperties: false,
    },
    async run({ region: wanted, pixels, ...view }) {
      const { views } = app.ST;
      if (!app.cur() || !views) throw new ToolError('not_open', 'Open an IFC model first.', { retry: 'after_change' });
      const { levels, sheets } = views.now;
      // A key reads as a prefix, a colon and the ref; only the first colon splits it, so a ref may
      // hold colons itself. The `entry` objects made here are the ones put in `names`, and the
      // branch that draws finds the tab again by identity, so they must not be copied on the way.
      const tabs = views.elevationViews().map(({ key, name, kind }) => ({ kind, entry: { name, title: name, ref: key.slice(key.indexOf(':') + 1) } satisfies NamedView, key }));
      const names: ViewNames = {
        levels: levels.map(({ guid, name, title }) => ({ name, ref: guid, title: title ?? '' })),
        sections: tabs.filter(({ kind }) => kind === 'section').map(({ entry }) => entry),
        elevations: tabs.filter(({ kind }) => kind === 'elevation').map(({ entry }) => entry),
        sheets: sheets.map(({ id, number, title }) => ({ name: number || title, ref: id, title, number })),
      };
      const plan = app.ST.modelUi?.kit.S;
      // Levels go by guid in `names`, while the plan on screen knows its level by `id`, hence the
      // lookup. The region is checked first, so when both region and name are wrong the region is
      // what the caller hears about.
      const asked = told(() => ({ region: cleanRegion(wanted), ...resolveView(view as ViewRequest, names, levels.find(({ id }) => id === plan?.level)?.guid ?? null) }));
      const [made, { scaleFor }, { toSvg }] = await Promise.all([desk(), import('./compose'), import('../../formats/pdf/svg')]);
      const { kind, entry, region } = asked;
      let list: DrawList;
      let part: Region; // on the page
      let shown: Region; // in the view's own units
      if (kind === 'sheet') {
        // The ref came from this same `sheets` array, read before the first await, so the sheet is
        // found.
        list = await made.compose(sheets.find(({ id }) => id === entry.ref)!);
        part = shown = region ?? { x0: 0, y0: 0, x1: list.w, y1: list.h };
      } else {
        // The ratio is 0 because the scale can only be chosen once the cell has told its bounds.
        const placed = { kind: kind === 'level' ? KINDS.level : (tabs.find((each) => each.entry === entry)?.key.split(':')[0] ?? kind), ref: entry.ref, ratio: 0 };
        await made.sources.load([placed]);
        const cell = made.sources.cellOf(placed);
        if (!cell) throw new ToolError('not_found', `There is nothing to draw in ${entry.name}.`);
        const { bounds, pad = [0, 0, 0, 0] } = cell;
        // A region sets the scale for itself: the whole view may then need a page far larger than
        // 400 mm, but only the region's part is kept.
        const ratio = scaleFor((region ?? bounds).x1 - (region ?? bounds).x0, (region ?? bounds).y1 - (region ?? bounds).y0, [PAGE, PAGE], displayUnit());
        // From the view's mm to mm on the page. At ratio 100, with no pad, a point 5000 mm right
        // of `bounds.x0` lands at 5000 / 100 + 6 = 56.
        const at = ([x, y]: readonly [number, number]) => [(x - bounds.x0) / ratio + pad[0] + EDGE, (y - bounds.y0) / ratio + pad[1] + EDGE] as const;
        const [w, h] = [(bounds.x1 - bounds.x0) / ratio + pad[0] + pad[2] + 2 * EDGE, (bounds.y1 - bounds.y0) / ratio + pad[1] + pad[3] + 2 * EDGE];
        list = { w, h, items: cell.draw({ k: 1 / ratio, at }, ratio) };
        // Without a region the picture takes in the pads and margin too, while `shown` reports the
        // bounds alone.
        const [[x0, y0], [x1, y1]] = region ? [at([region.x0, region.y0]), at([region.x1, region.y1])] : [[0, 0], [w, h]];
        part = { x0, y0, x1, y1 };
        shown = region ?? bounds;
      }
      const [wide, high] = [part.x1 - part.x0, part.y1 - part.y0];
      const size = Number(pixels ?? PIXELS.usual) / Math.max(wide, high);
      // The longer side gets the pixels asked for: 300 × 150 mm at 1200 gives 1200 × 600. A very
      // thin strip would round to 0, which no canvas can turn into a picture, so each side is at
      // least 1.
      const [w, h] = [Math.max(1, Math.round(wide * size)), Math.max(1, Math.round(high * size))];
      const data = await png(cropSvg(toSvg(list), list.h, part, w, h), w, h);
      return { raw: true, content: [{ type: 'image', data, mimeType: 'image/png' }], structured: { kind, name: entry.name, region: [shown.x0, shown.y0, shown.x1, shown.y1].map(Math.round), pixels: [w, h] } };
    },
  };
}

/**
 * Turns a plain Error into one the caller can act on. The work must be synchronous: a promise that
 * fails later would slip past this catch.
 */
function told<T>(work: () => T): T {
  try {
    return work();
  } catch (error) {
    throw new ToolError('invalid_argument', error instanceof Error ? error.message : String(error));
  }
}

async function png(svg: string, w: number, h: number): Promise<string> {
  const image = new Image(w, h);
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await image.decode();
  const canvas = new OffscreenCanvas(w, h);
  const context = canvas.getContext('2d')!;
  // A canvas starts transparent, so white goes down before the drawing.
  context.fillStyle = '#fff';
  context.fillRect(0, 0, w, h);
  context.drawImage(image, 0, 0, w, h);
  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer());
  let text = '';
  // Spread bytes become arguments of one call, and engines limit how many they take, so they go in
  // runs of 32768.
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}
