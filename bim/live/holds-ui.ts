/// Sees what the person works on, so that it is held for them, and tells them at the first touch when somebody else
/// holds it.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { MODIFY_TOOLS } from '../edit/modify/modify-tools-ui';
import { heldKeys } from './holds';
import type { Peer } from './messages';
import { keyOf } from './operations';
import type { Together } from './together';

const TICK = 100; // ms between two looks at what the person does
const MODIFIES: readonly string[] = MODIFY_TOOLS;

export function showHolds(app: HalvynContext, { client }: Together): Dispose {
  const { ST, stage, t } = app;
  let works = ''; // on which elements
  let idle = 0; // looks since the work ended

  const state = () => ST.modelUi?.kit.S;
  const typing = () => !!document.activeElement?.matches('.properties :is(input, textarea, select)');
  /// Numbers of the elements that a drag, a tool or a field is about.
  const worksOn = (): number[] => {
    const entry = app.cur();
    if (!entry?.settled || client.role === 'viewer' || !(state()?.drag || MODIFIES.includes(app.tool?.id ?? '') || typing())) return [];
    return [...ST.viewer.selection].flatMap((key) => (app.entryOf(key) === entry ? key - entry.model.keyBase : []));
  };
  const holderOf = (ids: readonly number[]) => client.holderOf(ids.map(keyOf));
  const tell = ({ name }: Pick<Peer, 'name'>) => app.status(t('live.held', { name }), true);

  const look = () => {
    const ids = worksOn();
    if (ids.length) idle = 0;
    else if (works && !idle++) return; // what was done is written and sent before it is let go of
    const now = ids.join();
    if (now === works) return;
    works = now;
    const holder = holderOf(ids);
    if (holder) tell(holder);
    const entry = app.cur();
    client.hold(entry && ids.length ? heldKeys(entry.ifc.api.file(entry.ifc.mid), ids) : []);
  };
  /// A drag of what another works on ends before it begins.
  const pressed = ({ pointerId, target }: PointerEvent) => {
    look();
    const holder = state()?.drag ? holderOf(worksOn()) : null;
    if (!holder) return;
    tell(holder);
    target?.dispatchEvent(new PointerEvent('pointercancel', { pointerId, bubbles: true }));
  };

  const timer = setInterval(look, TICK);
  stage.element.addEventListener('pointerdown', pressed);
  return dispose(
    () => clearInterval(timer),
    () => stage.element.removeEventListener('pointerdown', pressed),
    () => client.hold([]),
  );
}
