/// What isn't joined as it should be: connections of unlike size or system, ends where nothing goes on, long flexible ducts.

import type { EquipmentPort } from '../equipment/built';
import { portsAt, readEquipment } from '../equipment/equipment';
import { portName, portSize } from '../equipment/port-words';
import { readFixturePorts } from '../fixtures/ports-in-file';
import { collectEnds } from '../run-ends';
import { runOfPart } from '../runs/move-runs';
import { dnOf, lengthOfRun, pipeLabel, pipeRow, sectionOf, type Run } from '../runs/run';
import { nameOfRun, readRuns } from '../runs/store';
import { systemLabel } from '../runs/systems';
import { t } from '../../../shell/texts/i18n';
import type { ModelWriter } from '../../write/writer';

export const FLEX_MOST = 1500; // mm; a usual limit
/**
 * Slack for rounding, used for widths, heights and nominal diameters, and added to the limit for
 * flexible ducts.
 */
const SAME = 1; // mm

export interface Finding {
  /**
   * The first three are told for each run that breaks the rule; the last two are gathered first,
   * so that a run or piece with several loose ends is told once.
   */
  code: 'size' | 'system' | 'flex' | 'open' | 'free';
  ids: readonly number[];
  guid: string;
  name: string;
  vars: Record<string, string | number>;
}

type Port = Pick<EquipmentPort, 'kind' | 'system' | 'shape' | 'size' | 'h' | 'nominal' | 'name'>;

/// The two sizes in words, or null when they agree. Nominal sizes agree across materials.
export function sizeMismatch(run: Run, port: Port): { a: string; b: string } | null {
  const section = sectionOf(run);
  // A run without a section can't be compared, and null then counts as agreeing.
  if (!section) return null;
  const own = run.kind === 'pipe' ? pipeRow(run.mat, run.cls, run.size) : null;
  if (own && port.nominal) {
    // The steel table serves only to turn the port's nominal size into a diameter, whatever the
    // run is made of. A nominal size that this table lacks raises no finding.
    const there = pipeRow('steel', '40', port.nominal);
    return !there || Math.abs(dnOf(own) - dnOf(there)) <= SAME ? null : { a: pipeLabel(own), b: portSize(port) };
  }
  const round = port.shape === 'round';
  // Round sections compare by width alone. For others a port without a height is taken as square:
  // a 400 by 200 duct on a port of size 400 disagrees, since 200 is held against 400.
  const agree = round === section.round && Math.abs(section.w - port.size) <= SAME && (round || Math.abs(section.h - (port.h ?? port.size)) <= SAME);
  return agree ? null : { a: section.label, b: portSize(port) };
}

export function checkConnections(w: ModelWriter): Finding[] {
  const found: Finding[] = [];
  const ports = new Map<string, { name: string; port: Port }>();
  const pieces = readEquipment(w);
  // The key is the piece's guid and the port's name; the run ends below are looked up by the same
  // pair, so both must be built alike.
  for (const eq of pieces) for (const port of portsAt(eq)) ports.set(`${eq.guid} ${port.name}`, { name: eq.tag || eq.name, port });
  // what is open is told once for each run and each piece
  const open = new Map<number, Omit<Finding, 'vars'> & { ports: string[] }>();
  // A second call for the same id replaces the finding's other fields but adds its port to the
  // list, which later gives the count.
  const note = (id: number, name: string, one: Omit<Finding, 'vars'>) => open.set(id, { ...one, ports: [...(open.get(id)?.ports ?? []), portName(name)] });
  const fixtures = new Set<number>();
  for (const port of readFixturePorts(w)) {
    const { owner, ownerGuid, fixture, connected, domain } = port;
    const name = fixture ? t(`mep.fixture.${fixture}`) : (w.read.str(w.read.a(owner, 'Name')) ?? '');
    ports.set(`${ownerGuid} ${port.name}`, { name, port: { ...port, kind: domain, shape: 'round' } });
    if (!fixture) continue;
    // Remembered even when the port is connected, so that the pass over loose ends below leaves
    // fixtures out and doesn't tell them twice.
    fixtures.add(owner);
    if (!connected) note(owner, port.name, { code: 'free', ids: [owner], guid: ownerGuid, name });
  }
  for (const run of readRuns(w)) {
    const about = { ids: run.parts, guid: run.guid, name: nameOfRun(run) };
    for (const end of run.ends) {
      const there = end && ports.get(`${end.eq} ${end.port}`);
      if (!there) continue;
      const { name, port } = there;
      const at = { at: name, port: portName(port.name) };
      const sizes = sizeMismatch(run, port);
      if (sizes) found.push({ code: 'size', ...about, vars: { ...at, ...sizes } });
      // Systems are compared only between like kinds; a duct on a pipe's port gives no system
      // finding.
      if (port.kind === run.kind && port.system !== run.system) found.push({ code: 'system', ...about, vars: { ...at, a: systemLabel(run.kind, run.system), b: systemLabel(port.kind, port.system) } });
    }
    if (run.flex && lengthOfRun(run) > FLEX_MOST + SAME) found.push({ code: 'flex', ...about, vars: { mm: lengthOfRun(run) } });
  }
  for (const { owner, name, ownerName } of collectEnds(w)) {
    if (fixtures.has(owner)) continue;
    const run = runOfPart(w, owner);
    const piece = !/SEGMENT|FITTING/.test(w.file.type(owner) ?? '') || pieces.some(({ id }) => id === owner);
    // Loose parts of one run share the run's id as key, so a pipe open at both ends gives one
    // finding with n of 2. A part without a run stands for itself.
    note(run?.id ?? owner, name, { code: piece ? 'free' : 'open', ids: run?.parts ?? [owner], guid: run?.guid ?? w.guidOf(owner) ?? '', name: run ? nameOfRun(run) : ownerName });
  }
  // At most eight names are written out, while n keeps the full count: ten ends give eight names,
  // the dots and n of 10.
  for (const { ports: names, ...one } of open.values()) found.push({ ...one, vars: { n: names.length, ports: names.slice(0, 8).join(', ') + (names.length > 8 ? ' …' : '') } });
  return found;
}
