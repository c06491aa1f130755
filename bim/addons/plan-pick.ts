/// Add-ons that want places in the plan: while one picks, the pointer, the keys and what is drawn over the plan are its
/// own, until it stops or the person takes another tool.

import type { Dispose } from '../../base/dispose';
import type { PickSession } from '../../shell/addons/api';
import type { HalvynContext } from '../core/state';
import type { DrawExtension } from '../plan/draw/kit';

const TOOL = 'addon-pick';

export interface PlanPick {
  current(): { guid: string; elevation: number } | null;
  /// Nothing when there is no such plan.
  start(session: PickSession, name: string): Dispose | null;
}

export function planPick(app: HalvynContext): PlanPick {
  const ui = () => app.ST.modelUi!;
  // The one session that picks now, or null. The handlers below test it first, because the
  // extension stays in place once it has been added.
  let held: { session: PickSession; name: string } | null = null;
  let typed = ''; // so far
  // Runs code of the add-on. When that throws, the tool goes back to 'select', so a broken session
  // doesn't keep the pointer.
  const ask = (what: () => void) => {
    if (!held) return;
    try {
      what();
    } catch (error) {
      console.warn(`[add-ons] ${held.name} failed while it picked.`, error);
      ui().kit.setTool('select');
    }
    // The session may have ended within the call, by its own stop or by a change of tool, and then
    // there is nothing left to draw for it.
    if (!held) return;
    ui().kit.redrawOverlay();
    ui().kit.faceChanged();
  };
  // Drawing asks for this too, so an outline that throws counts as an empty one and the plan is
  // still drawn.
  const outline = () => {
    try {
      return held?.session.outline() ?? {};
    } catch {
      return {};
    }
  };
  const extension: DrawExtension = {
    tools: [TOOL],
    face: () => ({ label: held?.name ?? '', icon: 'puzzle', hint: outline().status ?? '' }),
    move: (p, event) => ask(() => held!.session.move(ui().kit.snapAt(p, event).p)),
    click: (p, event) => ask(() => held!.session.click(ui().kit.snapAt(p, event).p)),
    typed(character) {
      if (!held) return false;
      typed += character;
      ui().kit.redrawOverlay();
      return true;
    },
    // units, as in "2.5 m"
    letter(character) {
      // Letters count only after something was typed. Until then false leaves them to others.
      if (!held || !typed) return false;
      typed += character;
      return true;
    },
    key(_, key) {
      if (!held || !typed) return false;
      const text = typed;
      if (key === ' ') typed += ' ';
      else if (key === 'backspace') typed = text.slice(0, -1);
      else {
        // Emptied before the session hears of it, so the text is gone even if the session throws.
        // Typing "2.5 m" and then a key that is neither space nor backspace hands over "2.5 m".
        typed = '';
        ask(() => held!.session.typed(text.trim()));
      }
      return true;
    },
    escape() {
      // The first escape only drops the typed text; with none, false passes the key on.
      if (!typed) return false;
      typed = '';
      ui().kit.redrawOverlay();
      return true;
    },
    overlay(overlay) {
      if (!held) return;
      const { lines = [], at, hud } = outline();
      for (const { pts } of lines) for (let i = 1; i < pts.length; i++) overlay.lines.push([...pts[i - 1], ...pts[i]]);
      if (at) overlay.points.push(at);
      // What the person types takes the place of the session's own text, and without a point there
      // is nowhere to show either.
      if (at && (typed || hud)) overlay.hud = { p: at, text: typed || hud! };
    },
    toolChanged(tool) {
      if (tool === TOOL || !held) return;
      const { session, name } = held;
      // Let go before `cancel`, so that a session which calls its stop function from there finds
      // nothing held and changes no tool.
      held = null;
      typed = '';
      try {
        session.cancel();
      } catch (error) {
        console.warn(`[add-ons] ${name} failed when its picking ended.`, error);
      }
    },
  };
  let known = false;
  const level = (guid: string) => ui().kit.S.levels.find((each) => each.guid === guid);
  return {
    current() {
      const here = app.cur() && app.stage.layout !== '3d' ? ui().kit.level : null;
      return here && { guid: here.guid, elevation: here.elevation };
    },
    start(session, name) {
      const on = app.cur() && level(session.storey);
      if (!on) return null;
      // One extension serves all sessions through `held`, so it is added once, at the first start.
      if (!known) ui().extend(extension);
      known = true;
      const { kit } = ui();
      kit.setTool('select'); // ends a session before this one
      if (kit.S.level !== on.id) kit.showKind(on.id);
      // Held before the tool changes, since the kit may ask for the face or the overlay as soon as
      // the tool is taken.
      held = { session, name };
      kit.setTool(TOOL);
      // The tool may not have been taken. The session is then dropped without a `cancel`, and null
      // tells the caller that it never began.
      if (kit.S.tool !== TOOL) {
        held = null;
        return null;
      }
      return () => {
        // A stop that comes late must not end the session of another add-on that has begun since.
        if (held?.session !== session) return;
        held = null; // it ended by itself, so nobody cancelled
        typed = '';
        kit.setTool('select');
      };
    },
  };
}
