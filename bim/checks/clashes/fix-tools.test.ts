/*
 * The test runs both assistant tools against a pipe that passes through a beam: one reads the
 * clash, the other proposes a fix that works and one that is refused. The review is handed over as
 * a function, so the test can close it between calls, and a counter shows when a redraw was asked
 * for.
 */
import { expect, test } from 'vitest';
import type { CallContext } from '../../../base/tool-dispatcher';
import { coordinate } from '../../../engines/clashfix';
import { fixTools } from './fix-tools';

test('an assistant reads its clashes and proposes; a preview leaves the list alone', async () => {
  const model = {
    elements: [
      { id: 'pipe', kind: 'IfcPipeSegment', path: [[0, 0, 2500], [6000, 0, 2500]] as const, section: { w: 60, h: 60, round: true } },
      { id: 'beam', kind: 'IfcBeam', box: [2900, -2000, 2400, 3100, 2000, 2700] as const },
    ],
  };
  // No discipline is asked for fixes here, so the clash starts with an empty list of proposals.
  const review = { model, result: coordinate(model, { disciplines: [] }) };
  let [shown, drawn] = [true, 0];
  const [read, propose] = fixTools(() => (shown ? review : null), () => drawn++);
  const context = (preview: boolean) => ({ preview, client: 'Helper' }) as CallContext;
  expect(read.run({ discipline: 'plumbing' }, context(false))).toMatchObject({ clashes: [{ clash: 'beam|pipe', mine: [{ id: 'pipe' }], other: [{ id: 'beam' }] }] });
  // The pipe fills z 2470 to 2530, inside the beam's 2400 to 2700. Lowered by 200 its top is at
  // 2330, clear of the beam. The second proposal moves the beam, which plumbing may not do.
  const args = { discipline: 'plumbing', proposals: [{ clash: 'beam|pipe', why: 'shorter', actions: [{ op: 'crossover', element: 'pipe', leg: 0, from: 2800, to: 3200, dz: -200 }] }, { clash: 'beam|pipe', actions: [{ op: 'shift', element: 'beam', by: [0, 0, 300] }] }] };
  const { items } = review.result;
  // The preview goes first, so anything it left behind would show in the counts.
  for (const preview of [true, false]) {
    expect(await propose.run(args, context(preview))).toMatchObject({ proposals: [{ ok: true, resolved: true }, { ok: false, refused: [{ code: 'other_discipline' }] }] });
    expect([items[0].proposals.length, drawn]).toEqual(preview ? [0, 0] : [1, 1]);
  }
  expect(items[0].proposals[0]).toMatchObject({ by: 'assistant', client: 'Helper', why: 'shorter' });
  shown = false;
  expect(() => read.run({ discipline: 'plumbing' }, context(false))).toThrow('not looking');
});
