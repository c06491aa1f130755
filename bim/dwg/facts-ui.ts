/// The right panel of the drawing window: what is known of the drawing, or of the entity that was clicked.

import type { Color } from '../../formats/dwg/colors';
import type { Entity } from '../../formats/dwg/entities';
import type { DrawingModel } from '../../formats/dwg/model';
import { bulgePolyline } from '../../shell/drawing/curves';
import type { CompiledDrawing } from '../../shell/drawing/compiled';
import { mtextLines, plainText } from '../../shell/drawing/writing';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { amount, unitMark } from './units';
import { formatName } from './versions';

/**
 * A row whose value is undefined or empty is left out by `table`, so callers can list every fact
 * and let the missing ones drop away.
 */
type Row = [label: string, value: string | undefined];

const table = (title: string, rows: readonly Row[]): HTMLElement =>
  h('details', { class: 'section', open: true }, h('summary', null, title), rows.filter(([, value]) => value).map(([label, value]) => h('div', { class: 'property' }, h('span', { 'data-tip': label }, label), h('span', { class: 'fact' }, value ?? ''))));

/**
 * The size comes from the first space, so the compiled drawing must have at least one.
 */
export function drawingFacts(format: string, model: DrawingModel, drawing: CompiledDrawing): HTMLElement[] {
  const { minX, maxX, minY, maxY } = drawing.spaces[0].bounds;
  const mark = unitMark(model);
  const objects = Object.values(model.report.counts).reduce((sum, count) => sum + count, 0);
  // Bounds that are not finite give no size row, since their difference would be meaningless. A
  // drawing without a unit still gets its size, just without a mark.
  const parts = [
    table(t('dwg.drawing'), [
      [t('dwg.format'), formatName(format)],
      [t('dwg.units'), mark || t('dwg.unit.none')],
      [t('dwg.objects'), amount(objects)],
      [t('dwg.size'), Number.isFinite(minX) ? `${amount(maxX - minX)} × ${amount(maxY - minY)} ${mark}` : undefined],
    ]),
  ];
  // The reader's own notes come first, then a single line that joins everything the compiler left
  // out.
  const notes = [...model.report.notes, ...(drawing.notes.length ? [t('dwg.notes.skipped', { list: drawing.notes.join(', ') })] : [])];
  if (notes.length) parts.push(h('details', { class: 'section', open: true }, h('summary', null, t('dwg.notes')), notes.map((note) => h('p', { class: 'note' }, note))));
  return parts;
}

export function entityFacts(entity: Entity, model: DrawingModel): HTMLElement[] {
  const mark = unitMark(model);
  const { length, area } = measures(entity);
  // Any entity with a string value shows its text. MTEXT has its own formatting and several lines,
  // which are joined by blanks to fit one row.
  const text = 'value' in entity && typeof entity.value === 'string' ? (entity.type === 'MTEXT' ? mtextLines(entity.value).join(' ') : plainText(entity.value)) : undefined;
  // The `in` checks go by fields and not by types, so each kind of entity with a radius or a block
  // shows it. The squared sign is added only when there is a unit to square.
  const rows: Row[] = [
    [t('dwg.picked.layer'), entity.layer],
    [t('dwg.picked.color'), colourName(entity.color)],
    [t('dwg.picked.linetype'), entity.linetype ?? t('dwg.bylayer')],
    [t('dwg.picked.lineweight'), weightName(entity.lineweight)],
    [t('dwg.picked.text'), text],
    [t('dwg.picked.block'), 'block' in entity && typeof entity.block === 'string' ? entity.block : undefined],
    [t('dwg.picked.radius'), 'radius' in entity ? `${amount(entity.radius)} ${mark}` : undefined],
    [t('dwg.picked.length'), length === undefined ? undefined : `${amount(length)} ${mark}`],
    [t('dwg.picked.area'), area === undefined ? undefined : `${amount(area)} ${mark && `${mark}²`}`],
    [t('dwg.picked.handle'), entity.handle],
  ];
  const parts = [table(typeName(entity.type), rows)];
  // Attributes of a block reference get a table of their own, with their tags as labels.
  if ('attribs' in entity && entity.attribs.length) parts.push(table(t('dwg.picked.text'), entity.attribs.map(({ tag, value }): Row => [tag, plainText(value)])));
  return parts;
}

/// The seven colours that have a name are numbers 1 to 7 in every drawing.
function colourName({ index = 256, rgb, name }: Color = {}): string {
  // A name wins over an RGB value, and that over the index. With no colour at all the index
  // defaults to 256, which reads as by layer.
  if (name) return name;
  // Padding keeps leading zeros: 255 gives #0000FF and not #FF.
  if (rgb !== undefined) return `#${rgb.toString(16).padStart(6, '0').toUpperCase()}`;
  if (index === 0) return t('dwg.byblock');
  if (index === 256) return t('dwg.bylayer');
  return index < 8 ? t(`dwg.color.${index}`) : String(index);
}

/// Hundredths of a millimetre; below zero by layer, by block, or as the drawing's settings say.
const weightName = (weight = -1): string => (weight >= 0 ? `${amount(weight / 100)} mm` : t(weight === -1 ? 'dwg.bylayer' : weight === -2 ? 'dwg.byblock' : 'dwg.bydefault'));

/// "DIMENSION_LINEAR" reads better as "Dimension linear".
const typeName = (type: string) => type.charAt(0) + type.slice(1).toLowerCase().replaceAll('_', ' ');

/**
 * Results are in drawing units. A kind that is not handled gives an empty object, and its rows
 * disappear from the table.
 */
function measures(entity: Entity): { length?: number; area?: number } {
  switch (entity.type) {
    case 'LINE':
      return { length: Math.hypot(entity.end.x - entity.start.x, entity.end.y - entity.start.y, entity.end.z - entity.start.z) };
    case 'CIRCLE':
      return { length: 2 * Math.PI * entity.radius, area: Math.PI * entity.radius ** 2 };
    case 'ARC':
      // The remainder keeps the sign of its left side in JavaScript, so two full turns are added
      // first. From 350° to 10° this is -340 + 720 = 380, which leaves 20°.
      return { length: entity.radius * ((entity.endAngle - entity.startAngle + 4 * Math.PI) % (2 * Math.PI)) };
    case 'LWPOLYLINE':
    case 'POLYLINE_2D': {
      const points = bulgePolyline(entity.vertices, entity.closed);
      let [length, area] = [0, 0];
      // The points are a flat list of x and y, and each step joins a point to the one before it.
      // Fewer than two points leave both sums at zero.
      for (let i = 2; i < points.length; i += 2) {
        length += Math.hypot(points[i] - points[i - 2], points[i + 1] - points[i - 1]);
        // Shoelace formula: the unit square walked counter-clockwise sums to 0 + 0.5 + 0.5 + 0 =
        // 1, and clockwise to -1. Hence the absolute value below.
        area += (points[i - 2] * points[i + 1] - points[i] * points[i - 1]) / 2;
      }
      // An open line encloses nothing, so its sum is dropped and no area row appears.
      return entity.closed ? { length, area: Math.abs(area) } : { length };
    }
    default:
      return {};
  }
}
