/// Phases of work on existing buildings: an element stays, goes or is new. It says so in a property set of its own,
/// which other programs may share between elements. A view shows all of them or those of one state of the work.

import { dropSet } from '../../model/project/info';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { cleanPhase } from '../records/plan-settings';
import { PHASE_PSET } from './sets';

export type Phase = 'existing' | 'demolish' | 'new';
export const PHASES: Readonly<Record<Phase, string>> = { existing: 'EXISTING', demolish: 'DEMOLISH', new: 'NEW' };
const BACK: Readonly<Record<string, Phase>> = { EXISTING: 'existing', DEMOLISH: 'demolish', DEMOLISHED: 'demolish', NEW: 'new' };

export const PHASE_VIEWS = ['all', 'existing', 'demo', 'new', 'result'] as const;
export type PhaseView = (typeof PHASE_VIEWS)[number];

/// What a view shows of the phases, and what of them pale; the rest is left out. Elements without a phase are "unassigned".
const SHOWN: Readonly<Record<PhaseView, { show: string; ghost?: string }>> = {
  all: { show: 'existing demolish new unassigned' },
  existing: { show: 'existing demolish', ghost: 'new' },
  demo: { show: 'demolish', ghost: 'existing' },
  new: { show: 'existing new unassigned', ghost: 'demolish' },
  result: { show: 'existing new unassigned' },
};

export function phaseShows(phase: Phase | undefined, view: string): 'show' | 'ghost' | 'hide' {
  const { show, ghost = '' } = SHOWN[(cleanPhase(view) || 'all') as PhaseView];
  const name = phase ?? 'unassigned';
  return show.split(' ').includes(name) ? 'show' : ghost === name ? 'ghost' : 'hide';
}

const phaseOfSet = (w: ModelWriter, set: number): Phase | undefined => {
  const value = w.propsOf(set).Status?.value;
  return typeof value === 'string' && Object.hasOwn(BACK, value.toUpperCase()) ? BACK[value.toUpperCase()] : undefined;
};

/// The line ids of the elements that have a phase.
export function phasedElements(w: ModelWriter): Map<number, Phase> {
  const found = new Map<number, Phase>();
  for (const set of w.index.withText('IFCPROPERTYSET', 'Name', PHASE_PSET)) {
    const phase = phaseOfSet(w, set);
    if (!phase) continue;
    for (const relation of w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition')) {
      for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) found.set(id, phase);
    }
  }
  return found;
}

export const readPhase = (w: ModelWriter, id: number): Phase | undefined => {
  const found = w.defNamed(id, PHASE_PSET);
  return found ? phaseOfSet(w, found.def) : undefined;
};

/// Takes an element's phase off inside a running change. A set that others share stays with them.
export const dropPhase = (w: ModelWriter, id: number): boolean => dropSet(w, id, PHASE_PSET);

/// Gives elements a phase, or takes it off with null. Others that share a set with them keep theirs.
export const phaseOp = (guids: readonly string[], phase: Phase | null) =>
  op((w) => {
    const ids = guids.flatMap((guid) => w.productByGuid(guid) ?? []);
    for (const id of ids) {
      if (phase) w.upsertPset(id, PHASE_PSET, [['Status', 'IFCLABEL', PHASES[phase]]]);
      else dropPhase(w, id);
    }
    return { ids };
  });
