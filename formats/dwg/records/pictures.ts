/// Entities that show something from elsewhere: pictures, PDF pages, embedded documents, views of the model;
/// and lights.

import type { BitReader } from '../bits/reader';
import type { ImageEntity, Viewport } from '../entities';
import type { EntityDecoders } from './decoder';
import { list, type HandleReader, type ReadContext, type Rec } from './record';

const LARGEST_OLE = 64_000_000; // bytes

/**
 * Each decoder reads its fields in stream order, and object literals evaluate their properties
 * from top to bottom, so reordering properties changes what every later field reads. readEntity
 * spreads the result over the common fields.
 */
export const pictures = {
  IMAGE: imageData,
  WIPEOUT: imageData,

  // A clip point takes two raw doubles, 128 bits, so a count of 3 needs 384 bits left; otherwise
  // list throws a DataError and readEntity keeps the entity as UNKNOWN.
  PDFUNDERLAY: (r, h) => ({
    normal: r.BD3(),
    insertion: r.BD3(),
    rotation: r.BD(),
    scale: r.BD3(),
    flags: r.RC(),
    contrast: r.RC(),
    fade: r.RC(),
    clip: list(r, r.BL(), 128, () => r.RD2()),
    def: h.text(),
  }),

  VIEWPORT(r, h, _rec, { ver, names }) {
    const view: Omit<Viewport, 'type' | 'handle' | 'layer'> = { center: r.BD3(), width: r.BD(), height: r.BD() };
    if (ver < 15) {
      h.next(); // its header record; what it shows is in the extended data
      return view;
    }
    view.viewTarget = r.BD3();
    view.viewDirection = r.BD3();
    view.twist = r.BD();
    view.viewHeight = r.BD();
    view.lensLength = r.BD();
    view.frontClip = r.BD();
    view.backClip = r.BD();
    view.snapAngle = r.BD();
    view.viewCenter = r.RD2();
    view.snapBase = r.RD2();
    view.snapSpacing = r.RD2();
    view.gridSpacing = r.RD2();
    view.circleZoom = r.BS();
    if (ver >= 21) r.BS(); // grid major
    // Only the count stands in the data; the handles it counts are taken from h further down.
    const frozen = r.BL();
    view.status = r.BL();
    r.TV(); // style sheet
    r.RC(); // render mode
    r.bits(2);
    for (let i = 0; i < 3; i++) r.BD3(); // its coordinate system
    r.BD();
    r.BS();
    if (ver >= 18) r.BS(); // shade plot
    if (ver >= 21) {
      r.B(); // lighting
      r.RC();
      r.BD();
      r.BD();
      r.CMC();
    }
    // Layer names resolve here because readRecords reads the table records before the entities. A
    // layer without an entry shows as its handle, 0x1F as "1F".
    view.frozenLayers = h.hrefs(frozen).map((layer) => names.get(layer) ?? layer.toString(16).toUpperCase());
    const clip = h.text();
    if (clip) view.clipBoundary = clip;
    h.hrefs(ver < 18 ? 3 : ver < 21 ? 2 : 6);
    return view;
  },

  OLE2FRAME(r, _h, _rec, { ver }) {
    const flags = r.BS();
    const mode = ver >= 15 ? r.BS() : undefined;
    const dataLength = r.BL();
    // A negative length reads nothing, but dataLength keeps the value as stored.
    const bytes = r.bytes(Math.max(0, dataLength));
    if (ver >= 15) r.RC();
    // Above LARGEST_OLE the data is left out, while dataLength still tells its size.
    return { flags, mode, dataLength, data: dataLength > 0 && dataLength <= LARGEST_OLE ? bytes.slice() : undefined };
  },

  LIGHT(r) {
    const light = {
      lightVersion: r.BL(),
      name: r.TV(),
      lightType: r.BS(),
      status: r.B() === 1,
      lightColor: r.CMC(),
      plotGlyph: r.B() === 1,
      intensity: r.BD(),
      position: r.BD3(),
      target: r.BD3(),
      attenuationType: r.BS(),
      useAttenuationLimits: r.B() === 1,
      attenuationStart: r.BD(),
      attenuationEnd: r.BD(),
      hotspot: r.BD(),
      falloff: r.BD(),
      castShadows: r.B() === 1,
      shadowType: r.BS(),
      shadowMapSize: r.BS(),
      shadowMapSoftness: r.RC(),
    };
    return light;
  },
} satisfies EntityDecoders;

function imageData(r: BitReader, h: HandleReader, _rec: Rec, { ver }: ReadContext): Omit<ImageEntity, 'type' | 'handle' | 'layer'> {
  const place = { classVersion: r.BL(), insert: r.BD3(), u: r.BD3(), v: r.BD3(), size: r.RD2() };
  const look = { displayFlags: r.BS(), clipping: r.B() === 1, brightness: r.RC(), contrast: r.RC(), fade: r.RC() };
  const clipMode = ver >= 24 ? r.B() === 1 : undefined;
  const clipType = r.BS();
  // Type 1 has no count in the stream: two points follow directly, 256 bits. For other types the
  // count is read first.
  const clip = list(r, clipType === 1 ? 2 : r.BL(), 128, () => r.RD2());
  // The two handles must be taken in this order; a null one gives undefined but still uses its
  // place.
  return { ...place, ...look, clipMode, clipType, clip, def: h.text(), defReactor: h.text() };
}
