/// The bar of the exploded view, over the 3D view: how far it is pulled apart, and a play button that runs it out and
/// back. The model can't be edited meanwhile.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { unitsOfModel } from '../../model/length-unit';
import type { HalvynContext } from '../../core/state';
import { createOptions, type OptionField } from '../../plan/tools/options-ui';
import type { DrawKit } from '../../plan/draw/kit';
import { ModelWriter } from '../../write/writer';
import { defaultGap, MAX_PCT, normSpec, type ExplodeSpec } from '../../view3d/explode/explode';

export const PLAY_MS = 4000; // out, and as long back
/**
 * The spec holds its distances in metres, the option fields in millimetres.
 */
const M = 1000; // mm

export interface Exploding {
  toggle(): void;
  readonly shown: boolean;
  dispose: Dispose;
}

/**
 * The controls all end in `apply`, which settles the spec, hands it to the viewer, brings
 * isolation and lock in line and then shows the state through `sync`.
 */
export function createExploding(app: HalvynContext, kit: () => DrawKit): Exploding {
  const { ST, t } = app;
  const { viewer } = ST;
  let spec: ExplodeSpec = normSpec(null);
  // Holds the id of the awaited animation frame; 0 means that nothing is playing.
  let frame = 0; // of the play
  let alone = false; // the services are isolated
  // The editor that was locked here is remembered, so that it can be freed after another model has
  // become active.
  let locked: HalvynContext['ST']['editor'] = null;
  let gapOf = ''; // the model that the gap was measured for

  const slider = h('input', { type: 'range', min: '0', max: String(MAX_PCT), step: '1', 'aria-label': t('ex.spread'), oninput: () => put(slider.valueAsNumber) });
  const percent = h('output');
  const options = createOptions(kit, (): OptionField[] => [
    { kind: 'length', id: 'gap', label: t('ex.gap'), value: spec.gap * M, least: 0, set: (mm) => apply({ gap: mm / M }) },
    { kind: 'switch', id: 'walls', label: t('ex.walls'), value: spec.walls, set: (walls) => apply({ walls }) },
    ...(spec.walls ? [{ kind: 'length' as const, id: 'wallOut', label: t('ex.wallout'), value: spec.wallOut * M, least: 0, set: (mm: number) => apply({ wallOut: mm / M }) }] : []),
    { kind: 'switch', id: 'services', label: t('ex.services'), value: spec.services, set: (services) => apply({ services }) },
  ]);
  const play = h('button', { type: 'button', class: 'button small', onclick: () => (frame ? stop() : start()) });
  const back = h('button', { type: 'button', class: 'button quiet small', onclick: () => put(0) }, t('ex.back'));
  const note = h('output', { class: 'explode-note', 'data-tip': t('ex.span') }, t('ex.measure'));

  // Setting the slider from code fires no input event, so this doesn't lead back into `put`.
  const sync = () => {
    const { pct } = spec;
    slider.valueAsNumber = pct;
    percent.textContent = t('ex.pct', { n: Math.round(pct) });
    play.textContent = t(frame ? 'ex.stop' : 'ex.play');
    back.disabled = !pct;
    note.hidden = !pct;
    options.refresh();
  };

  const serviceKeys = (): number[] =>
    app.models.flatMap(({ ifc, editor, model }) => {
      const { read } = new ModelWriter(editor.W, ifc.api, ifc.mid);
      // Elements of one class share the answer, so the schema is asked once per class and model
      // and not for each element.
      const known = new Map<string, boolean>();
      return [...model.classOf].flatMap(([id, cls]) => {
        if (!known.has(cls)) known.set(cls, read.is(id, 'IFCDISTRIBUTIONELEMENT'));
        return known.get(cls) ? [model.keyBase + id] : [];
      });
    });
  const isolate = () => {
    const wanted = spec.services && spec.pct > 0;
    // `apply` runs on each frame of the play, so the keys are gathered only when the isolation has
    // to change.
    if (wanted === alone) return;
    const keys = wanted ? serviceKeys() : [];
    if (wanted && !keys.length) {
      // With the switch turned off again, the next frame doesn't look for services and repeat the
      // message.
      spec.services = false;
      return app.status(t('ex.noservices'), true);
    }
    if (wanted) viewer.vis.isolate(keys, { ghost: true });
    else viewer.vis.load({ hidden: [...viewer.vis.hidden] }); // what was hidden one by one stays so
    alone = wanted;
    viewer.applyVisibility();
  };

  const lock = () => {
    const editor = spec.pct > 0 ? ST.editor : null;
    if (editor === locked) return;
    // The old editor is freed before the new one is locked; otherwise a model that is no longer
    // active would stay locked.
    if (locked) locked.lock = undefined;
    if (editor) editor.lock = t('ex.locked');
    locked = editor;
  };

  const apply = (change: Partial<ExplodeSpec>) => {
    // The percentage before the change tells when 0 is left or reached, so the messages come once
    // and not on each frame.
    const before = spec.pct;
    spec = normSpec({ ...spec, ...change });
    const on = spec.pct > 0;
    viewer.setExplode(on ? spec : null);
    isolate();
    lock();
    if (on && !before) {
      // what is being placed or drawn has no place to go to
      if (app.tool && !app.tool.id.startsWith('view.')) app.take(null);
      app.status(t('ex.on'));
    } else if (!on && before) app.status(t('ex.off'));
    sync();
  };

  const stop = () => {
    cancelAnimationFrame(frame);
    frame = 0;
    sync();
  };
  const put = (pct: number) => {
    // A running play has to end first, or its next frame would overwrite the value set here.
    stop();
    apply({ pct });
  };
  const start = () => {
    const from = performance.now();
    const step = (now: number) => {
      // Runs from 0 to 2: up to 1 the parts move out, after that back. With 4000 ms each way, 1000
      // ms gives 0.25 and a quarter of the spread; 6000 ms gives 1.5 and half of it. A frame's
      // time can lie just before `from`, hence the lower limit of 0.
      const share = Math.min(2, Math.max(0, now - from) / PLAY_MS);
      // Set before `apply`, whose `sync` reads it: on the last frame the button must already offer
      // to play again.
      frame = share < 2 ? requestAnimationFrame(step) : 0;
      apply({ pct: Math.round(MAX_PCT * (share <= 1 ? share : 2 - share) * 10) / 10 });
    };
    frame = requestAnimationFrame(step);
    sync();
  };

  const close = () => {
    stop();
    // Going back to 0 also ends the isolation and frees the editor.
    if (spec.pct) apply({ pct: 0 });
    bar.hidden = true;
    ST.workspace?.refresh();
  };
  const shut = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('ex.close'), 'data-tip': t('ex.close'), onclick: close }, icon('x', 'small'));
  const bar = h('div', { class: 'explode-bar', role: 'toolbar', 'aria-label': t('view.explode'), hidden: true }, h('div', null, slider, percent, play, back, shut), options.element, note);
  bar.addEventListener('keydown', (event) => event.key === 'Escape' && close());
  app.stage.view3d.append(bar);

  return {
    get shown() {
      return !bar.hidden;
    },
    toggle() {
      const entry = app.cur();
      if (!bar.hidden || !entry) return close();
      // Gives the metres in one length unit of a model's file: 1 for metres, 0.001 for
      // millimetres, and 1 if the model isn't found. It has to be set before the gap is measured
      // below.
      viewer.elevationUnit = (mi) => {
        const model = app.models.find((each) => each.mi === mi);
        return model ? unitsOfModel(model.ifc.api, model.ifc.mid).length / M : 1;
      };
      // Measured only when the model differs from the last one measured, so a gap set by hand
      // survives closing and opening the bar.
      if (gapOf !== entry.tag) {
        gapOf = entry.tag;
        const unit = viewer.elevationUnit(entry.mi);
        spec = { ...spec, gap: defaultGap(entry.model.storeys.map(({ id, elevation }) => ({ id, elevation: elevation === undefined ? undefined : elevation * unit }))) };
      }
      ST.modelUi?.need3d();
      bar.hidden = false;
      sync();
      slider.focus();
      ST.workspace?.refresh();
    },
    dispose: dispose(
      app.on('active', (entry) => (entry ? lock() : close())),
      close,
      () => bar.remove(),
    ),
  };
}
