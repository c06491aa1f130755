/// The regulations' findings in the problems list. Halvyn holds no regulation of its own: a feature that answers the
/// question `rulesProvider` gets what the plan knows of rooms and stairs, and is asked again after every change.

import type { Problem, ProblemSource } from '../../shell/context';
import type { HalvynContext } from '../core/state';
import type { StoreyLoops } from '../walls/loops/storey-loops';
import type { DrawKit } from '../plan/draw/kit';
import type { ModelSnapshot } from '../building/plan/snapshot';
import { fmtLen } from '../core/units';
import type { Schedule } from '../plan/schedules/schedules';

export interface RulesContext {
  snap: ModelSnapshot;
  loops: ReadonlyMap<number, StoreyLoops | null>; // of the storeys with rooms, by line id
  stairs: readonly unknown[]; // every tool's own, each with its `guid` and line `id`
  levelName(storey: number): string;
  stairWord: string;
  fmtLen(mm: number): string;
}

export interface RulesProvider {
  problems?(context: RulesContext): Problem[] | null | undefined | Promise<Problem[] | null>;
  /// A table of what was checked, or nothing while no rules apply.
  schedule?(context: RulesContext): Schedule | null | undefined;
  /// What is wrong with a stair that is being drawn, by the rules' ids: a sentence for each rule that it breaks.
  stairLine?(figures: Partial<Record<string, number>>): string[];
}

export function rulesCtx({ S, loopsOf, units, t }: Pick<DrawKit, 'S' | 'loopsOf' | 'units' | 't'>, snap: ModelSnapshot, stairs: readonly unknown[]): RulesContext {
  const storeys = new Set(snap.derived.spaces.flatMap(({ storey }) => storey ?? []));
  return {
    snap,
    loops: new Map([...storeys].map((storey) => [storey, storey === S.level ? S.loops : loopsOf(storey)])),
    stairs,
    levelName: (storey) => snap.levels.find(({ id }) => id === storey)?.name ?? '',
    stairWord: t('res.stair'),
    fmtLen: (mm) => fmtLen(mm, units, { unit: true }),
  };
}

/// Creates, keeps or drops the source, as the provider comes and goes. Called after every new snapshot.
export function regsSource({ problems, t }: HalvynContext, kit: () => DrawKit): () => void {
  let source: ProblemSource | null = null;
  const provider = () => {
    const found = kit().ask('rulesProvider') as RulesProvider | undefined;
    return typeof found?.problems === 'function' ? found : null;
  };
  return () => {
    if (!provider()) {
      source?.dispose();
      source = null;
      return;
    }
    source ??= problems.source({
      id: 'halvyn.regs',
      kind: 'regulation',
      label: t('problems.src.regs'),
      debounceMs: 400,
      run() {
        const { S, ed } = kit();
        // without a plan nothing is known, and what was found stays
        if (!S.on || !S.data || !ed) return;
        return provider()?.problems!(rulesCtx(kit(), S.data, stairsOf(kit()))) ?? [];
      },
    });
    source.invalidate();
  };
}

/// Of every tool that draws some.
export const stairsOf = (kit: DrawKit): readonly unknown[] => (kit.ask('ruleStairs') as unknown[] | undefined) ?? [];
