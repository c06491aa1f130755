/// Tools with several ways of drawing, each a tool of its own.

import type { DrawExtension } from '../draw/kit';

/// The tool as the way that the person chose now works.
export function either(now: () => DrawExtension, all: readonly DrawExtension[]): DrawExtension {
  return {
    tools: all[0].tools,
    face: (tool) => now().face!(tool),
    refresh: () => now().refresh?.(),
    toolChanged: (name) => all.forEach((each) => each.toolChanged?.(name)),
    move: (p, event) => now().move?.(p, event),
    click: (p, event) => now().click?.(p, event),
    dbl: () => now().dbl?.(),
    typed: (character) => now().typed?.(character),
    key: (event, key) => now().key?.(event, key),
    escape: () => now().escape?.(),
    overlay: (overlay) => now().overlay?.(overlay),
  };
}
