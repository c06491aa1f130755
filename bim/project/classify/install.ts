/// Classification joins the application: codes in the properties, columns in the schedules, the project's systems.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import type { Schedules } from '../../plan/schedules/schedules';
import { codesSection } from './codes-ui';
import { scheduleColumns } from './schedule-columns';
import './classify.css';

/**
 * Registers all parts and gives back one Dispose for the listeners, the section, the command and
 * its place in the ribbon.
 */
export function installClassification(app: HalvynContext): Dispose {
  let joined = false;
  let offered = false; // to assistants
  // Runs at the start and at each change of the control, but adds the tools once, when the control
  // is first enabled. The flag is set before the import, so a change while it loads doesn't add
  // them twice.
  const offer = () => {
    const { control } = app.host;
    if (offered || !control?.enabled) return;
    offered = true;
    void import('./classify-tools').then(({ classifyTools }) => control.add?.(...classifyTools(app)));
  };
  // The control may be enabled already, and then no change would tell of it.
  offer();
  return dispose(
    app.host.control?.on?.('change', offer),
    // the plan editor, which gathers the schedules, comes after this room
    app.on('active', () => {
      const { modelUi } = app.ST;
      // 'active' can come many times, and a second `extend` would add the columns twice.
      if (joined || !modelUi) return;
      joined = true;
      modelUi.extend({
        tools: [],
        scheduleColumns(all: Schedules) {
          const entry = app.cur();
          // Asked at each gathering, so the columns follow the model that is current then. Without
          // one the schedules stay as they are.
          if (entry) scheduleColumns(all, writerOf(entry), app.t('classify.varies'));
        },
      });
    }),
    app.properties.section({ id: 'classification', order: 45, content: (picked) => codesSection(app, picked) }),
    app.commands.add({
      id: 'project.classification',
      label: 'classify.title',
      tip: 'classify.tip',
      icon: 'hierarchy-2',
      // An empty text means that the command can be used.
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      // The window for the systems is loaded when it is first opened.
      run: async () => (await import('./systems-ui')).openSystems(app),
    }),
    app.ribbon.add({ id: 'project.classification', group: 'data' }),
  );
}
