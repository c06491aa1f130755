/// The cells of a table, with the fields that a DWG file gives them. Each begins at its type (group 171); from the
/// 2007 form on its value stands in a part of its own behind the cell's other groups.

import type { CellOverrides, TableCell, TableContent } from '../dwg/objects';
import { canonicalBorders } from '../dwg/records/table-content';
import { type Groups, handle, plain, real } from './groups';

/// The groups of a border's colour, weight and visibility, and the flag of the first. Those of the others follow it
/// four and eight bits higher.
const SIDES = [['top', 0x40, 69], ['right', 0x80, 65], ['bottom', 0x100, 66], ['left', 0x200, 68]] as const;

export function tableContent(record: Groups): TableContent | undefined {
  const g = record.subclass('AcDbTable');
  const [rows, cols] = [g.int(91), g.int(92)];
  const starts: number[] = [];
  for (let at = g.find(171); at >= 0; at = g.find(171, at + 1)) starts.push(at);
  if (!(rows > 0 && cols > 0) || starts.length < rows * cols) return undefined;
  const heights = g.all(141).map(real);
  const widths = g.all(142).map(real);
  const table: TableContent = {
    columns: Array.from({ length: cols }, (_, i) => ({ width: widths[i] ?? 0 })),
    rows: Array.from({ length: rows }, (_, i) => ({ height: heights[i] ?? 0 })),
    cells: [],
    merged: [],
    style: g.handle(342),
  };
  for (let row = 0; row < rows; row++) {
    table.cells.push(
      Array.from({ length: cols }, (_, col) => {
        const at = row * cols + col;
        const cell = g.slice(starts[at], starts[at + 1]);
        const [width, height] = [cell.int(175, 1), cell.int(176, 1)];
        if (width > 1 || height > 1) table.merged.push({ top: row, left: col, bottom: row + height - 1, right: col + width - 1 });
        return tableCell(cell);
      }),
    );
  }
  canonicalBorders(table.cells);
  return table;
}

function tableCell(g: Groups): TableCell {
  const valueAt = g.find(301);
  const own = g.slice(0, valueAt < 0 ? undefined : valueAt);
  const cell: TableCell = { autoFit: own.int(174) !== 0, rotation: own.num(145) };
  if (own.int(171) === 2) {
    const texts = own.all(300).map(plain);
    cell.block = own.handle(340);
    cell.blockScale = own.num(144, 1);
    const attributes = own.all(331).map((attdef, index) => ({ attdef: handle(attdef), index: index + 1, text: texts[index] ?? '' }));
    if (attributes.length) cell.attributes = attributes;
  } else {
    // long texts come in pieces, the last one under another code
    const [from, pieces, last] = valueAt < 0 ? [own, 2, 1] : [g.slice(valueAt), 303, 302];
    cell.value = plain([...from.all(pieces), ...from.all(last)].join(''));
  }
  const overrides = overridesOf(own);
  if (Object.keys(overrides).length) cell.overrides = overrides;
  return cell;
}

/// Only what the flags name was set against the table's style.
function overridesOf(g: Groups): CellOverrides {
  const flags = g.int(177) || g.int(91);
  const color = (code: number) => ({ index: g.int(code) });
  const content: CellOverrides['content'] = {
    ...(flags & 0x01 && { align: g.int(170) }),
    ...(flags & 0x08 && { color: color(64) }),
    ...(flags & 0x10 && { textStyle: g.text(7) }),
    ...(flags & 0x20 && { textHeight: g.num(140) }),
  };
  const overrides: CellOverrides = {
    ...(flags & 0x02 && { fill: g.int(283) === 0 }),
    ...(flags & 0x04 && { background: color(63) }),
    ...(Object.keys(content).length && { content }),
  };
  for (const [side, bit, code] of SIDES) {
    const border = {
      ...(flags & bit && { color: color(code) }),
      ...(flags & (bit << 4) && { lineweight: g.int(code + 210) }),
      ...(flags & (bit << 8) && { visible: g.int(code + 220) !== 0 }),
    };
    if (Object.keys(border).length) (overrides.borders ??= {})[side] = border;
  }
  return overrides;
}
