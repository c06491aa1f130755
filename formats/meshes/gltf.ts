/// Reads glTF 2.0, as text with its data in it or as a binary container. Nothing is fetched: data in files that lie beside
/// it are missing. Compressed meshes are refused, by the name of their compression.

import { refuse } from '../../base/refusal';
import { fromBase64 } from '../dwg/bits/text';
import { DEEPEST, type Look, type MeshScene, type Note, noteOn, type Piece, type SceneNode, type Shape } from './scene';

type Json = Record<string, unknown>;

const GLB = 0x46546c67;
const [JSON_CHUNK, BIN_CHUNK] = [0x4e4f534a, 0x004e4942];
const PACKED = /draco|meshopt/i;
/**
 * Checked before memory is taken. As each number takes eight bytes, the longest list fills 64 MiB;
 * at three numbers a point that is 2,796,202 points.
 */
const MOST = 1 << 23; // numbers of one list
const WIDTHS: Readonly<Record<string, number>> = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4 };

/// How a number stands in the data, and what a normalised one is divided by.
const NUMBERS: Readonly<Record<number, { size: number; most: number; get(data: DataView, at: number): number }>> = {
  5120: { size: 1, most: 127, get: (data, at) => data.getInt8(at) },
  5121: { size: 1, most: 255, get: (data, at) => data.getUint8(at) },
  5122: { size: 2, most: 32767, get: (data, at) => data.getInt16(at, true) },
  5123: { size: 2, most: 65535, get: (data, at) => data.getUint16(at, true) },
  5125: { size: 4, most: 4294967295, get: (data, at) => data.getUint32(at, true) },
  5126: { size: 4, most: 1, get: (data, at) => data.getFloat32(at, true) },
};

/**
 * Typed as never, so that it can stand behind ?? or in a conditional and the compiler drops the
 * missing case from the type.
 */
const broken = (): never => refuse('m3d.io.unread');
/**
 * Anything that isn't an object becomes an empty record, so that chains of reads on malformed
 * input end in undefined instead of throwing. Arrays pass as they are.
 */
const record = (value: unknown): Json => (typeof value === 'object' && value !== null ? (value as Json) : {});
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
/**
 * An absent value takes the fallback, but one that is present and no whole number from 0 up (-4,
 * 1.5, "12") refuses the file.
 */
const countOr = (value: unknown, otherwise: number): number => (value === undefined ? otherwise : isCount(value) ? value : broken());

/// The JSON record, and the data of a binary container.
function opened(bytes: Uint8Array): { json: Json; held: Uint8Array | null } {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let [text, held]: [Uint8Array | null, Uint8Array | null] = [bytes, null];
  // Fewer than 12 bytes can't hold a container's header, so they are tried as text.
  if (bytes.length >= 12 && data.getUint32(0, true) === GLB) {
    text = null;
    // Chunks follow the 12-byte header, each with 8 bytes of length and type before its data. With
    // a length of 20, the first one's data are bytes 20 to 39 and the next chunk begins at 40.
    // Fewer than 8 bytes left at the end are ignored.
    for (let at = 12; at + 8 <= bytes.length; ) {
      const [length, type] = [data.getUint32(at, true), data.getUint32(at + 4, true)];
      const chunk = bytes.subarray(at + 8, at + 8 + length);
      // subarray stops at the end of the data without an error, so a chunk that came out short
      // shows that its length ran past the end.
      if (chunk.length < length) broken();
      // The first chunk of a type counts; later ones of the same type are passed over.
      if (type === JSON_CHUNK) text ??= chunk;
      if (type === BIN_CHUNK) held ??= chunk;
      at += 8 + length;
    }
  }
  try {
    // Without a JSON chunk broken() throws within the try. The catch swallows that, and the last
    // line refuses with the same key.
    const json: unknown = JSON.parse(new TextDecoder().decode(text ?? broken()));
    // The version has to be a text: "2" and "2.0" pass, "20" and the number 2 don't.
    if (/^2(\.|$)/.test(textOf(record(record(json).asset).version))) return { json: json as Json, held };
  } catch {
    // no JSON
  }
  return broken();
}

/**
 * The first group of the form must hold the base64 text. An address that doesn't match gives null,
 * and the caller decides whether that is fatal: for numbers it is, for a picture it isn't.
 */
const dataOf = (uri: string, form: RegExp): Uint8Array | null => {
  const found = form.exec(uri);
  try {
    return found && fromBase64(found[1].replace(/\s+/g, ''));
  } catch {
    return null; // cut off somewhere
  }
};

/**
 * Reading starts at the nodes of the scene and goes down from there to shapes, materials and
 * numbers, each when first asked for. The maps in this closure keep what was read, so that an
 * object used twice is the same object in the result. A mesh that no node read here shows is not
 * looked at, and not counted.
 */
export function readGltf(bytes: Uint8Array): MeshScene {
  const { json, held } = opened(bytes);
  // A bad index or an entry that is no object gives null, not a refusal, since some callers can go
  // on without it; the others add ?? broken().
  const of = (list: string, index: unknown): Json | null => {
    const found = isCount(index) ? listOf(json[list])[index] : undefined;
    return typeof found === 'object' && found !== null ? (found as Json) : null;
  };
  /// Those that a file can do without have their data in the usual place, too.
  const refusePacked = (names: readonly unknown[]) => {
    const name = names.find((each) => PACKED.test(textOf(each)));
    if (name) refuse('m3d.io.packed', { name });
  };
  // Must come before the rest: a required compression is refused by its name, where reading on
  // might end in the general refusal for broken files.
  refusePacked(listOf(json.extensionsRequired));
  const notes: Note[] = [];

  // ---- data

  const buffers = new Map<unknown, Uint8Array | null>();
  const buffer = (index: unknown): Uint8Array | null => {
    // Asks has(), not get(), because null is a result to keep as well: data that lie elsewhere or
    // are damaged aren't decoded again.
    if (!buffers.has(index)) {
      const given = of('buffers', index);
      buffers.set(index, given && (given.uri === undefined ? (index === 0 ? held : null) : dataOf(textOf(given.uri), /^data:[^,]*;base64,([A-Za-z0-9+/=\s]*)$/)));
    }
    return buffers.get(index)!;
  };

  /// So many groups of numbers from a place in a view of the data.
  const numbers = (out: Float64Array, index: unknown, offset: number, type: unknown, width: number, normalized = false): void => {
    // The length of the list passed as out sets how many groups are read, so the caller must have
    // sized it as groups times width.
    const [view, number] = [of('bufferViews', index) ?? broken(), NUMBERS[type as number] ?? broken()];
    const data = buffer(view.buffer) ?? broken();
    // A stride of 0 or none means that the groups stand close together: three floats then step by
    // 12 bytes.
    const [start, length, step] = [countOr(view.byteOffset, 0), countOr(view.byteLength, 0), countOr(view.byteStride, 0) || width * number.size];
    const count = out.length / width;
    // The last group needs its own size, not a whole stride. Three groups of three floats with a
    // stride of 16 need 2 * 16 + 12 = 44 bytes, not 48. An empty list passes whatever its offset
    // is.
    if (start + length > data.length || (count && offset + (count - 1) * step + width * number.size > length)) broken();
    // A DataView reads at any offset, where a typed array over the same bytes would demand an
    // aligned one.
    const bits = new DataView(data.buffer, data.byteOffset + start, length);
    for (let i = 0; i < count; i++) {
      for (let k = 0; k < width; k++) {
        const value = number.get(bits, offset + i * step + k * number.size);
        // Signed kinds reach one further below zero than above: the byte -128 gives -128 / 127,
        // about -1.008, and is held at -1. Floats have a most of 1 and stay as they are.
        out[i * width + k] = normalized && number.most > 1 ? Math.max(value / number.most, -1) : value;
      }
    }
  };

  const accessors = new Map<string, Float64Array>();
  const accessor = (index: unknown, width: number): Float64Array => {
    // The list that is kept is handed to each caller that asks again, and goes into the pieces as
    // it is. Nobody may write into it; turning the picture places over makes a new list.
    const key = `${index} ${width}`;
    const known = accessors.get(key);
    if (known) return known;
    const given = of('accessors', index) ?? broken();
    const count = countOr(given.count, 0);
    if (WIDTHS[textOf(given.type)] !== width) broken();
    if (count * width > MOST) refuse('m3d.io.too_large', { n: MOST });
    // Starts as zeros, and these remain the values when the accessor names no view. Sparse changes
    // are then laid over them.
    const out = new Float64Array(count * width);
    if (given.bufferView !== undefined) numbers(out, given.bufferView, countOr(given.byteOffset, 0), given.componentType, width, given.normalized === true);
    if (given.sparse) {
      // some values are other ones than in the view
      const { count: some, indices, values } = record(given.sparse);
      // Held to the length of the list itself, so that a made-up number of changes can't ask for
      // more memory than the limit above allows.
      const places = new Float64Array(Math.min(countOr(some, 0), count));
      numbers(places, record(indices).bufferView, countOr(record(indices).byteOffset, 0), record(indices).componentType, 1);
      // Checked before the copying below, where set() would throw a plain RangeError for a place
      // beyond the end.
      if (places.some((place) => place >= count)) broken();
      const changed = new Float64Array(places.length * width);
      numbers(changed, record(values).bufferView, countOr(record(values).byteOffset, 0), given.componentType, width, given.normalized === true);
      // With a width of 3, a change at place 4 overwrites the numbers 12 to 14.
      places.forEach((place, i) => out.set(changed.subarray(i * width, i * width + width), place * width));
    }
    // Float data can hold NaN and infinities. They are stopped here, before the list is kept, so
    // that later steps can count on finite numbers.
    if (!out.every(Number.isFinite)) broken();
    accessors.set(key, out);
    return out;
  };

  // ---- materials

  const looks = new Map<unknown, { look: Look; tc: number } | undefined>();
  // Gives undefined for a piece without a material or with an index that leads nowhere. That
  // answer is kept too, hence has().
  const lookOf = (index: unknown): { look: Look; tc: number } | undefined => {
    if (looks.has(index)) return looks.get(index);
    const material = of('materials', index);
    const metal = record(material?.pbrMetallicRoughness);
    const texture = record(metal.baseColorTexture);
    const image = of('images', of('textures', texture.index)?.source);
    const colour = colourOf(metal.baseColorFactor);
    // The spreads leave colour and picture out altogether when there is none, instead of setting
    // them to undefined.
    const found = material && {
      look: { ...(colour && { colour }), ...(image && { picture: { name: textOf(image.name) || textOf(material.name) || 'texture', bytes: imageBytes(image) } }) },
      tc: isCount(texture.texCoord) ? texture.texCoord : 0,
    };
    looks.set(index, found ?? undefined);
    return looks.get(index);
  };
  const imageBytes = ({ bufferView, uri }: Json): Uint8Array | null => {
    // an address elsewhere is not fetched
    if (!Number.isInteger(bufferView)) return dataOf(textOf(uri), /^data:image\/[a-z]+;base64,([A-Za-z0-9+/=\s]+)$/);
    const view = of('bufferViews', bufferView);
    const data = view && buffer(view.buffer);
    const start = view?.byteOffset ?? 0;
    // A range that doesn't fit gives null: a damaged picture costs the picture, not the whole
    // file. What is returned is a view into the buffer, not a copy.
    return data && isCount(start) && isCount(view.byteLength) && start + view.byteLength <= data.length ? data.subarray(start, start + view.byteLength) : null;
  };

  // ---- shapes

  const pieceOf = (given: unknown): Piece[] => {
    const { attributes, indices, material, mode = 4, extensions } = record(given);
    const place = record(attributes).POSITION;
    if (place === undefined) return [];
    // An optional compression is no obstacle while the positions have a view of their own. Without
    // one the points would all come out as zeros, so a packed piece is refused here.
    if (of('accessors', place)?.bufferView === undefined) refusePacked(Object.keys(record(extensions)));
    const points = accessor(place, 3);
    const count = points.length / 3;
    // Without indices the points are used as they come: four points give 0, 1, 2, 3.
    const order = indices === undefined ? Float64Array.from({ length: count }, (_, i) => i) : accessor(indices, 1);
    // Indices go through the same reader as other numbers, so fractions and negative values are
    // possible and must be caught before they pick points.
    if (order.some((i) => i >= count || !isCount(i))) broken();
    const known = lookOf(material);
    // Places are read only when the material has a picture, from the set that its texture names. A
    // picture without bytes counts, too.
    const places = known?.look.picture && record(attributes)[`TEXCOORD_${known.tc}`];
    const look = known && { look: known.look };
    if (mode === 0) {
      noteOn(notes, 'm3d.io.points');
      return [];
    }
    if (mode === 1 || mode === 2 || mode === 3) return [{ points, triangles: [], lines: linesOf(order, mode) }];
    if (mode !== 4 && mode !== 5 && mode !== 6) return broken();
    return [{ points, triangles: trianglesOf(order, mode), ...look, ...(places !== undefined && { places: upright(accessor(places, 2)) }) }];
  };
  const shapes = new Map<unknown, Shape>();
  const shapeOf = (index: unknown): Shape => {
    let shape = shapes.get(index);
    if (!shape) {
      const mesh = of('meshes', index) ?? broken();
      // Two nodes with the same mesh index get this one Shape object, and the size of the map is
      // the number of geometries reported.
      shapes.set(index, (shape = { name: textOf(mesh.name), pieces: listOf(mesh.primitives).flatMap(pieceOf) }));
    }
    return shape;
  };

  // ---- nodes

  const nodes = new Map<unknown, SceneNode | null>(); // null while its own nodes are read: none stands within itself
  // Returns a list of one node or none, so that flatMap drops what can't be shown. Roots have
  // depth 0, and a node at depth 65 is noted and left out. It isn't kept in the map, so a shorter
  // way to it can still succeed.
  const nodeOf = (index: unknown, depth: number): SceneNode[] => {
    const there = nodes.get(index);
    if (there !== undefined) return there ? [there] : [];
    if (depth > DEEPEST) {
      noteOn(notes, 'm3d.io.too_deep');
      return [];
    }
    const given = of('nodes', index) ?? broken();
    // Has to be set before the children are read. A child that names this node again then finds
    // null and is dropped, where it would otherwise recurse until the depth limit.
    nodes.set(index, null);
    const node: SceneNode = { name: textOf(given.name), m: nodeMatrix(given), shapes: given.mesh === undefined ? [] : [shapeOf(given.mesh)], nodes: listOf(given.children).flatMap((child) => nodeOf(child, depth + 1)) };
    nodes.set(index, node);
    return [node];
  };
  const within = new Set(listOf(json.nodes).flatMap((node) => listOf(record(node).children)));
  // Without a usable scene, the nodes that are nobody's child are the roots. If node 0 has the
  // child 1 and node 2 stands alone, 0 and 2 are shown.
  const shown = of('scenes', json.scene ?? 0)?.nodes ?? listOf(json.nodes).flatMap((_, i) => (within.has(i) ? [] : [i]));
  // The order in this literal matters: reading the nodes fills shapes, so its size must be taken
  // after them.
  return { nodes: listOf(shown).flatMap((index) => nodeOf(index, 0)), metres: 1, up: 'y', notes, geometries: shapes.size };
}

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/**
 * A matrix of 16 finite numbers wins over the three parts; any other matrix is ignored and the
 * parts are used. The result scales first, then turns, then moves, and stands column by column.
 */
export function nodeMatrix({ matrix, translation = [0, 0, 0], rotation = [0, 0, 0, 1], scale = [1, 1, 1] }: Json): number[] {
  if (Array.isArray(matrix) && matrix.length === 16 && matrix.every(isNumber)) return [...matrix];
  const numbers = (list: unknown, count: number): number[] => {
    // Takes exactly the wanted number of entries: longer lists are cut, while a short one such as
    // [1, 2] for a translation gets an undefined third entry and is refused.
    const given = Array.from({ length: count }, (_, i) => listOf(list)[i]);
    return given.every(isNumber) ? given : refuse('m3d.io.a_node_transform_is_not_a');
  };
  const [[tx, ty, tz], [x, y, z, w], [sx, sy, sz]] = [numbers(translation, 3), numbers(rotation, 4), numbers(scale, 3)];
  // The turn is written out for a quaternion of length one. A quarter turn about z has z = w = √½:
  // the first column becomes 0, 1, 0 times sx, so x points where y was.
  return [
    ...[(1 - 2 * (y * y + z * z)) * sx, 2 * (x * y + z * w) * sx, 2 * (x * z - y * w) * sx, 0],
    ...[2 * (x * y - z * w) * sy, (1 - 2 * (x * x + z * z)) * sy, 2 * (y * z + x * w) * sy, 0],
    ...[2 * (x * z + y * w) * sz, 2 * (y * z - x * w) * sz, (1 - 2 * (x * x + y * y)) * sz, 0],
    ...[tx, ty, tz, 1],
  ];
}

/// glTF's colours are linear, and white is what programs write for none.
function colourOf(factor: unknown): string | undefined {
  const parts = [0, 1, 2].map((i) => {
    const value = listOf(factor)[i];
    const linear = isNumber(value) ? Math.max(0, Math.min(1, value)) : 1;
    // The sRGB curve, straight near black and a power above. A linear 0.5 gives about 0.735, so
    // 188 or "bc".
    return Math.round((linear <= 0.0031308 ? linear * 12.92 : 1.055 * linear ** (1 / 2.4) - 0.055) * 255);
  });
  // Compared after rounding, so a factor just short of white counts as none as well.
  return parts.every((part) => part === 255) ? undefined : `#${parts.map((part) => part.toString(16).padStart(2, '0')).join('')}`;
}

/// The file counts from the top of a picture.
const upright = (places: Float64Array): Float64Array => places.map((value, i) => (i % 2 ? 1 - value : value));

function trianglesOf(order: Float64Array, mode: 4 | 5 | 6): Int32Array {
  // Indices that don't fill a last triangle are dropped: of 7, the first 6 stay.
  if (mode === 4) return Int32Array.from(order.subarray(0, order.length - (order.length % 3)));
  const triangles = new Int32Array(Math.max(0, order.length - 2) * 3);
  // Each new point after the second adds a triangle. The points 0, 1, 2, 3 give 0 1 2 and 2 1 3 as
  // a strip, but 0 1 2 and 0 2 3 as a fan.
  for (let i = 0; i + 2 < order.length; i++) {
    // each second triangle of a strip runs the other way; all of a fan share the first point
    triangles.set(mode === 6 ? [order[0], order[i + 1], order[i + 2]] : i % 2 ? [order[i + 1], order[i], order[i + 2]] : [order[i], order[i + 1], order[i + 2]], i * 3);
  }
  return triangles;
}

function linesOf(order: Float64Array, mode: 1 | 2 | 3): number[] {
  if (mode === 1) return [...order.subarray(0, order.length - (order.length % 2))];
  const lines: number[] = [];
  for (let i = 0; i + 1 < order.length; i++) lines.push(order[i], order[i + 1]);
  // Mode 2 closes the line: 0, 1, 2 become 0 1, 1 2 and 2 0. With two points the closing line
  // would repeat the one already there.
  if (mode === 2 && order.length > 2) lines.push(order[order.length - 1], order[0]);
  return lines;
}
