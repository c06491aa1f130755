/// A board as one IPC-2581 document: layers, stackup, pad stacks, parts, nets and what each layer shows.

import { anticlockwise, clockwise, type Point, type Polygon } from '../geometry/plane';
import type { Board, Part, Via, WorldPad } from '../board/board';
import { artwork, type ArtLayer, type Feature } from '../fabrication/artwork';
import { decimals, fileBase, MAKER, NO_DATE } from '../fabrication/numbers';
import { partsList } from '../parts/list';
import { exampleStackup } from '../signal/stackup';
import { element, escapeXml } from './xml';

/**
 * Also goes into the names of shapes, pad stacks and line widths, so sizes that agree after this
 * rounding share one definition.
 */
const number = (value: number): string => decimals(value, 6);

/// Pad stacks shared by all pads and vias that are alike, with the shapes that they refer to.
export class PadStacks {
  /**
   * The finished pad stacks in the order in which they were first asked for.
   */
  readonly definitions: string[] = [];
  /**
   * Filled by shapeOf for pad stacks, package pins and grown pads alike, then written out as the
   * standard dictionary. An id that is referred to but absent here would lead nowhere.
   */
  readonly shapes = new Map<string, string>(); // the standard primitives by their ids
  private readonly known = new Set<string>();

  /**
   * The copper layers from top to bottom: the first one decides which pads count as top, and a
   * drilled stack gets a pad on each of them.
   */
  constructor(private readonly layers: readonly string[]) {}

  /// The name of a pad's stack, or of a via's, defined when it is met for the first time.
  nameOf(pad: WorldPad, isVia = false, via?: Pick<Via, 'dia' | 'drill'>): string {
    const drill = isVia && via ? via.drill : pad.drill;
    // Only a pad without a hole needs a side in its name, since a drilled one reaches through the
    // layers. A pad whose first layer is not the top one counts as bottom.
    const side = drill > 0 ? '' : pad.layers[0] === this.layers[0] ? '_T' : '_B';
    const bare = !isVia && drill > 0 && !pad.plated;
    // The name has to hold whatever the definition depends on, because a known name is returned
    // without looking at the pad again. If two different pads came to the same name, the second
    // would silently get the stack of the first.
    const name = isVia && via ? `VIA_${number(via.dia)}_${number(via.drill)}` : `PS_${pad.shape}_${number(pad.w)}x${number(pad.h)}_${number(drill)}${side}${bare ? '_N' : ''}`;
    if (this.known.has(name)) return name;
    this.known.add(name);
    // A via brings no shape of its own and is taken as a circle of its outer diameter.
    const shape = isVia && via ? this.shapeOf({ shape: 'circle', w: via.dia, h: via.dia }) : this.shapeOf(pad);
    const hole = { name: `H_${name}`, diameter: number(drill), platingStatus: bare ? 'NONPLATED' : 'PLATED', plusTol: 0, minusTol: 0, x: 0, y: 0 };
    // A stack without a hole leaves out the hole definition and lists only the pad's own layers; a
    // drilled one lists the copper layers given to the constructor.
    this.definitions.push(
      [
        `  <PadStack name="${escapeXml(name)}">`,
        ...(drill > 0 ? [`   ${element('PadstackHoleDef', hole)}`] : []),
        ...(drill > 0 ? this.layers : pad.layers).map((layerRef) => `   ${element('PadstackPadDef', { layerRef, padUse: 'REGULAR', xOffset: 0, yOffset: 0 }, element('StandardPrimitiveRef', { id: shape }))}`),
        '  </PadStack>',
      ].join('\n'),
    );
    return name;
  }

  /// The id of a shape grown on all sides.
  shapeOf({ shape, w, h }: Pick<WorldPad, 'shape' | 'w' | 'h'>, grow = 0): string {
    // Growth counts on both sides: a width of 1 grown by 0.1 becomes 1.2. A negative growth would
    // shrink the shape in the same way.
    const [width, height] = [w, h].map((size) => number(size + 2 * grow));
    // The id is made from the same rounded sizes as the element, so meeting a shape again stores
    // the same text under the same id. A circle goes by its width and ignores the height.
    const [id, made] =
      shape === 'circle'
        ? [`CIRCLE_${width}`, element('Circle', { diameter: width })]
        : shape === 'oval'
          ? [`OVAL_${width}x${height}`, element('Oval', { width, height })]
          : [`RECT_${width}x${height}`, element('RectCenter', { width, height })];
    this.shapes.set(id, made);
    return id;
  }
}

/**
 * The record is typed by the kinds of layers, so a kind added to the artwork does not compile
 * until it has a function here.
 */
const FUNCTIONS: Record<ArtLayer['kind'], string> = { copper: 'SIGNAL', mask: 'SOLDERMASK', paste: 'SOLDERPASTE', legend: 'SILKSCREEN', profile: 'BOARD_OUTLINE', apart: 'ROUT' };
const SIDES = { top: 'TOP', bottom: 'BOTTOM', inner: 'INTERNAL', all: 'ALL' };

export function writeIpc2581(board: Board, { date = NO_DATE }: { date?: string } = {}): string {
  const art = artwork(board);
  // This object and `widths` are filled while the parts of the step are being made. The
  // dictionaries stand near the top of the document but can be written only after that, which is
  // why the pieces are gathered first and joined at the end.
  const stacks = new PadStacks(board.layers);
  const widths = new Set<string>();
  const name = fileBase(board.name);
  // Besides giving the text, this registers the shapes and line widths that the features refer to.
  const shown = art.map((layer) => element('LayerFeature', { layerRef: layer.name }, layer.features.map((feature) => setOf(feature, stacks, widths)).join('')));
  const packages = packagesOf(board, stacks);
  const components = board.parts.map((part) => componentOf(part, board));
  const pads = board.items().filter((item) => item.kind === 'pad');
  // Plated and bare drilled pads go in together with the vias, each as a reference to a stack that
  // holds the hole. nameOf asks for a pad even when naming a via, hence noPad.
  const through = [...board.vias.map((via) => drilled(stacks.nameOf(noPad, true, via), via.net, via.x, via.y)), ...pads.filter(({ pad }) => pad.drill).map(({ pad, net }) => drilled(stacks.nameOf(pad), net, pad.x, pad.y))];
  // The names are not used here; the call is made for its effect. Pads without a hole have not
  // been given a stack so far, while drilled ones are already known and add nothing.
  for (const { pad } of pads) stacks.nameOf(pad);
  // Holes that belong to no pad or via have no stack, so diameter and plating are written on the
  // spot. One without an id is named by its index: the third becomes hole2.
  const bare = board.holes.map(({ x, y, drill, plated, id = '' }, i) =>
    element('Set', {}, element('Hole', { name: id || `hole${i}`, diameter: number(drill), platingStatus: plated ? 'PLATED' : 'NONPLATED', plusTol: 0, minusTol: 0, x: number(x), y: number(y) })));

  // Drilled pads, vias and bare holes share this one layer, which spans from the first copper
  // layer to the last. Its name is used in the layer list, the layer itself and its features, so
  // it is kept in one place.
  const drillLayer = { name: 'Drill', layerFunction: 'DRILL', side: 'ALL', polarity: 'POSITIVE' };
  const span = element('Span', { fromLayer: board.layers[0], toLayer: board.layers[board.layers.length - 1] });
  // Reads the stack definitions, so it has to come after the calls that name stacks. The outline
  // is turned anticlockwise and cutouts clockwise whatever way the board holds them. Nets are
  // listed once, in the order of their first pad, and the empty net is left out.
  const step = [
    ...stacks.definitions,
    element('Datum', { x: 0, y: 0 }),
    element('Profile', {}, polygon('Polygon', anticlockwise(board.outline)) + board.cutouts.map((loop) => polygon('Cutout', clockwise(loop))).join('')),
    ...packages,
    ...components,
    ...[...new Set(pads.map(({ net }) => net))].filter(Boolean).map((net) =>
      element('LogicalNet', { name: net }, pads.filter((pad) => pad.net === net).map(({ ref, num }) => element('PinRef', { componentRef: ref, pin: num })).join(''))),
    ...shown,
    element('LayerFeature', { layerRef: drillLayer.name }, [...through, ...bare].join('')),
  ].join('\n');

  // One entry for each line of the parts list, with its references inside. The list's key stands
  // in when there is no part number.
  const bom = partsList(board).map(({ key, refs, qty, part, value }) =>
    element('BomItem', { OEMDesignNumberRef: part || key, quantity: qty, category: 'ELECTRICAL' }, refs.map((ref) => {
      // The references come from a list made of this same board, so the part is taken to be there.
      const placed = board.part(ref)!;
      return element('RefDes', { name: ref, packageRef: placed.footprint, populate: 'true', layerRef: outerOf(placed, board) });
    }).join('') + element('Characteristics', { category: 'ELECTRICAL' }, element('Textual', { definitionSource: MAKER.vendor, textualCharacteristicName: 'VALUE', textualCharacteristicValue: value }))));
  // Only copper goes on from the example stackup, numbered from 1 at the top; dielectrics are left
  // out, while the overall thickness written below is that of the whole board.
  const stackup = exampleStackup(board.copper, board.thickness).layers.filter(({ type }) => type === 'copper');
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<IPC-2581 revision="C" xmlns="http://webstds.ipc.org/2581">',
    element('Content', { roleRef: 'Owner' }, [
      element('FunctionMode', { mode: 'FABRICATION' }), element('StepRef', { name }),
      ...[...art.map((layer) => layer.name), drillLayer.name].map((layer) => element('LayerRef', { name: layer })),
      element('BomRef', { name }),
      element('DictionaryStandard', { units: 'MILLIMETER' }, [...stacks.shapes].map(([id, shape]) => element('EntryStandard', { id }, shape)).join('')),
      element('DictionaryLineDesc', { units: 'MILLIMETER' }, [...widths].map((width) => element('EntryLineDesc', { id: `LINE_${width}` }, element('LineDesc', { lineEnd: 'ROUND', lineWidth: width }))).join('')),
    ].join('\n')),
    element('LogisticHeader', {}, element('Role', { id: 'Owner', roleFunction: 'SENDER' }) + element('Enterprise', { id: 'Unknown', code: 'NONE' }) + element('Person', { name: 'Unknown', enterpriseRef: 'Unknown', roleRef: 'Owner' })),
    element('HistoryRecord', { number: 1, origination: date, software: MAKER.application, lastChange: date },
      element('FileRevision', { fileRevisionId: 1, comment: '' }, element('SoftwarePackage', { name: MAKER.application, revision: MAKER.version, vendor: MAKER.vendor }, element('Certification', { certificationStatus: 'SELFTEST' })))),
    element('Bom', { name }, [element('BomHeader', { assembly: name, revision: 'A' }, element('StepRef', { name })), ...bom].join('\n')),
    `<Ecad name="${escapeXml(name)}">`,
    element('CadHeader', { units: 'MILLIMETER' }),
    '<CadData>',
    ...art.map((layer) => element('Layer', { name: layer.name, layerFunction: FUNCTIONS[layer.kind], side: SIDES[layer.side], polarity: 'POSITIVE' })),
    element('Layer', drillLayer, span),
    element('Stackup', { name: 'Stackup', overallThickness: number(board.thickness), tolPlus: 0, tolMinus: 0, whereMeasured: 'METAL' },
      element('StackupGroup', { name: 'Copper', thickness: number(board.thickness), tolPlus: 0, tolMinus: 0 }, stackup.map(({ name: layer, thickness }, i) => element('StackupLayer', { layerOrGroupRef: layer, thickness: number(thickness), tolPlus: 0, tolMinus: 0, sequence: i + 1 })).join(''))),
    `<Step name="${escapeXml(name)}">`,
    step,
    '</Step>',
    '</CadData>',
    '</Ecad>',
    '</IPC-2581>',
    '',
  ].join('\n');
}

/**
 * Only fills the pad argument of nameOf when a via is named. With a via given, size and drill are
 * read from the via, so these values do not reach the document.
 */
const noPad: WorldPad = { x: 0, y: 0, w: 0, h: 0, rot: 0, shape: 'circle', drill: 0, plated: true, net: '', layers: [], prim: { k: 'poly', pts: [], r: 0 } };

const location = (x: number, y: number): string => element('Location', { x: number(x), y: number(y) });
/**
 * Gives nothing for a part or pad that is neither turned nor mirrored, and names the mirror only
 * when there is one. Callers put it in front of the location.
 */
const xform = (rotation: number, mirror = false): string => (rotation || mirror ? element('Xform', { rotation: number(rotation), ...(mirror && { mirror: 'true' }) }) : '');
/**
 * A side other than 'bottom' counts as top.
 */
const outerOf = ({ side }: Pick<Part, 'side'>, { layers }: Board): string => (side === 'bottom' ? layers[layers.length - 1] : layers[0]);

const steps = (points: readonly Point[]): string => points.map(([x, y], i) => element(i ? 'PolyStepSegment' : 'PolyBegin', { x: number(x), y: number(y) })).join('');
/**
 * Closes the loop by going back to its first point: a rectangle gives one PolyBegin and four
 * segments. The loop must not be empty.
 */
const polygon = (name: string, loop: Polygon): string => element(name, {}, steps([...loop, loop[0]]));

const drilled = (padstackDefRef: string, net: string, x: number, y: number): string => element('Set', net ? { net } : {}, element('Pad', { padstackDefRef }, location(x, y)));

function setOf(feature: Feature, stacks: PadStacks, widths: Set<string>): string {
  const attributes = feature.net ? { net: feature.net } : {};
  // What a layer shows is drawn with the bare shape and its growth, not with a pad stack, because
  // the opening in a mask may differ in size from the copper pad below it.
  if (feature.k === 'pad') {
    const { pad, grow, ref, num } = feature;
    const pin = ref ? element('PinRef', { componentRef: ref, pin: num }) : '';
    return element('Set', attributes, element('Pad', {}, xform(pad.rot) + location(pad.x, pad.y) + element('StandardPrimitiveRef', { id: stacks.shapeOf(pad, grow) }) + pin));
  }
  if (feature.k === 'area') {
    const contour = polygon('Polygon', feature.area.outer) + feature.area.holes.map((hole) => polygon('Cutout', hole)).join('');
    return element('Set', attributes, element('Features', {}, element('Contour', {}, contour)));
  }
  // The rounded text is both the entry in the set and the end of the id, so the reference made
  // here and the dictionary entry written later agree.
  const width = number(feature.width);
  widths.add(width);
  return element('Set', attributes, element('Features', {}, element('Polyline', {}, steps(feature.pts) + element('LineDescRef', { id: `LINE_${width}` }))));
}

/// One package for each footprint, with its pins as seen from above.
function packagesOf(board: Board, stacks: PadStacks): string[] {
  // A later entry of a Map replaces an earlier one, so going through the parts backwards leaves
  // the first part of each footprint as the model. For footprints A, B, A the packages come out as
  // B, A: ordered by last use, each made from its first part.
  const first = new Map(board.parts.toReversed().map((part) => [part.footprint, part]));
  return [...first].toReversed().map(([name, { courtyard: [x0, y0, x1, y1], pads }]) =>
    element('Package', { name, type: 'OTHER', pinOne: pads[0]?.num ?? '', pinOneOrientation: 'OTHER' }, [
      element('Outline', {}, polygon('Polygon', [[x0, y0], [x1, y0], [x1, y1], [x0, y1]]) + element('LineDesc', { lineEnd: 'ROUND', lineWidth: 0 })),
      ...pads.map((pad) => element('Pin', { number: pad.num, type: pad.drill ? 'THRU' : 'SURFACE', electricalType: 'ELECTRICAL' }, xform(pad.rot ?? 0) + location(pad.x, pad.y) + element('StandardPrimitiveRef', { id: stacks.shapeOf(pad) }))),
    ].join('')));
}

function componentOf(part: Part, board: Board): string {
  // One drilled pad is enough to make the whole part count as through-hole.
  const mountType = part.pads.some(({ drill }) => drill) ? 'THMT' : 'SMT';
  const attributes = { refDes: part.ref, packageRef: part.footprint, layerRef: outerOf(part, board), part: part.part || part.value || part.footprint, mountType };
  // The package is described once, as seen from above, so a part on the bottom needs the mirror to
  // come out right.
  return element('Component', attributes, xform(part.rot, part.side === 'bottom') + location(part.x, part.y));
}
