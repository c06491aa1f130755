/// A page with nothing but the shell's dialogs, menus and cards, for their tests.

import { busy } from '../../../shell/busy/busy';
import { ask, dialogIsOpen, openDialog } from '../../../shell/dialogs/dialog';
import { installDialogs } from '../../../shell/dialogs/install';
import { menu } from '../../../shell/dialogs/menu';
import { say } from '../../../shell/dialogs/message';
import { resolveUnit } from '../../../shell/dialogs/unit-question';
import { h } from '../../../shell/look/h';

const shell = { busy, ask, dialogIsOpen, openDialog, menu, say, resolveUnit, h, ...installDialogs('toy', 'Toy') };
Object.assign(globalThis, { shell });
export type Shell = typeof shell;
