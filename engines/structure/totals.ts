/// Forces that are given as a total and shared over several members.

import { axesOf, place, type FrameModel, type Load, type LoadCase, type TotalLoad } from './model';

/**
 * Exists only for members with a length above zero, so w is never a division by zero.
 */
export interface TotalRow {
  member: string;
  L: number;
  F: number; // the member's share
  w: number; // N/mm along it
}

export interface Total {
  case: string;
  name: string;
  dir: TotalLoad['dir'];
  F: number;
  share: TotalLoad['share'];
  rows: (TotalRow & { label: string })[];
  missing: number; // listed members without a length
}

type LengthOf = (member: string) => number;

/// Members without a length take nothing and don't count.
export function totalRows({ members, F, share }: TotalLoad, lengthOf: LengthOf): TotalRow[] {
  // The comparison drops NaN as well as 0. When no member is left the list is empty, and nothing
  // below gets divided. A member listed twice counts twice.
  const long = members.map((member) => ({ member, L: lengthOf(member) })).filter(({ L }) => L > 0);
  const sum = long.reduce((all, { L }) => all + L, 0);
  return long.map(({ member, L }) => {
    // 12 000 N over lengths of 2000 and 4000 mm: 'equal' gives 6000 N each, so 3 and 1.5 N/mm;
    // otherwise the shares are 4000 and 8000 N, so 2 N/mm on both.
    const own = share === 'equal' ? F / long.length : (F * L) / sum;
    return { member, L, F: own, w: own / L };
  });
}

/**
 * Each total is replaced where it stands by one line load for each member with a length; other
 * loads pass through as the same objects, in their order.
 */
export const totalLines = (loads: readonly Load[], lengthOf: LengthOf): Load[] =>
  loads.flatMap((load): Load[] => (load.type === 'total' ? totalRows(load, lengthOf).map(({ member, w }) => ({ type: 'udl', member, dir: load.dir, w })) : [load]));

/// The same model, when it has no total loads.
export function expandTotals(model: FrameModel): FrameModel {
  if (!model.cases.some(({ loads }) => loads.some(({ type }) => type === 'total'))) return model;
  const nodes = new Map(model.nodes.map((node) => [node.id, node]));
  const members = new Map(model.members.map((member) => [member.id, member]));
  const lengthOf = (id: string) => {
    const member = members.get(id);
    const [from, to] = [member && nodes.get(member.i), member && nodes.get(member.j)];
    // An unknown member or end node yields 0, which totalRows leaves out instead of failing.
    return from && to ? axesOf(place(from), place(to)).L : 0;
  };
  return { ...model, cases: model.cases.map((each) => ({ ...each, loads: totalLines(each.loads, lengthOf) })) };
}

/**
 * Uses the same totalRows as the expansion, so the listed shares agree with the loads applied as
 * long as both get the same lengths. Rows left out there are counted here as missing.
 */
export const totalsOf = (cases: readonly Pick<LoadCase, 'id' | 'name' | 'loads'>[], lengthOf: LengthOf, labelOf = (id: string) => id): Total[] =>
  cases.flatMap(({ id, name, loads }) =>
    loads.flatMap((load) => {
      if (load.type !== 'total') return [];
      const { dir, F, share, members } = load;
      const rows = totalRows(load, lengthOf).map((row) => ({ ...row, label: labelOf(row.member) }));
      return [{ case: id, name, dir, F, share, rows, missing: members.length - rows.length }];
    }),
  );
