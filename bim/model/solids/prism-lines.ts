/// Extrusions as statements of a STEP file, and the parameters of a statement as values.

import type { Point } from '../../../base/plane';
import type { Prism } from '../../../base/prism';
import { formatReal } from '../../ifc/step';
import type { StepValue } from '../../ifc/types';

/// Writes a prism as STEP statements; `add` takes one and gives its reference. Gives that of the solid.
export function prismLines(add: (statement: string) => string, { outer, holes, origin, n, x, depth }: Prism): string {
  const reals = (values: readonly number[]) => `(${values.map(formatReal).join(',')})`;
  const outline = (loop: readonly Point[]) => {
    const points = loop.map((point) => add(`IFCCARTESIANPOINT(${reals(point)})`));
    return add(`IFCPOLYLINE((${[...points, points[0]].join(',')}))`);
  };
  const [edge, ...cut] = [outer, ...holes].map(outline);
  const profile = add(cut.length ? `IFCARBITRARYPROFILEDEFWITHVOIDS(.AREA.,$,${edge},(${cut.join(',')}))` : `IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,${edge})`);
  const place = [`IFCCARTESIANPOINT(${reals(origin)})`, `IFCDIRECTION(${reals(n)})`, `IFCDIRECTION(${reals(x)})`].map((statement) => add(statement));
  const placement = add(`IFCAXIS2PLACEMENT3D(${place.join(',')})`);
  const up = add('IFCDIRECTION((0.,0.,1.))');
  return add(`IFCEXTRUDEDAREASOLID(${profile},${placement},${up},${formatReal(depth)})`);
}

/// The parameters of a statement that holds nothing but references, numbers, enumerations and lists of these.
/// Fails with "args" on anything else.
export function parseArgs(text: string): StepValue[] {
  let at = 0;
  const fail = (): never => {
    throw new Error('args');
  };
  const blanks = () => {
    while (/\s/.test(text[at] ?? '')) at++;
  };
  const token = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0];
    if (found !== undefined) at += found.length;
    return found;
  };
  const value = (): StepValue => {
    blanks();
    if (text[at] === '(') {
      at++;
      const members = list(')');
      at++;
      return members;
    }
    if (text[at] === '$' || text[at] === '*') {
      at++;
      return null;
    }
    const ref = token(/#\d+/y);
    if (ref) return { ref: Number(ref.slice(1)) };
    const name = token(/\.[A-Za-z_]\w*\./y);
    if (name) return { enum: name.slice(1, -1) };
    const rest = (token(/[^,)]*/y) ?? '').trim();
    return rest && Number.isFinite(Number(rest)) ? Number(rest) : fail();
  };
  const list = (end: string | undefined): StepValue[] => {
    const members: StepValue[] = [];
    blanks();
    if (text[at] === end) return members;
    for (;;) {
      members.push(value());
      blanks();
      if (text[at] === end) return members;
      if (text[at] !== ',') fail();
      at++;
    }
  };
  return list(undefined);
}
