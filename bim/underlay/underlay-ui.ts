/// Pictures under the plan: drawn on the sheet, picked by their edge, moved with the ordinary tools, and brought to
/// their true size by a line whose length is known.

import { distance, type Point } from '../../base/plane';
import { dispose, type Dispose } from '../../base/dispose';
import { openDialog } from '../../shell/dialogs/dialog';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../core/state';
import { wordsOf } from '../core/words-of';
import { createPen } from '../plan/tools/pen-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { SPEC_MOVERS, type MovedKind } from '../edit/transform/kinds';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { Overlay } from '../plan/canvas/plan-view';
import { lenMark, parseLen } from '../core/units';
import { addPicture, changePicture, matrix, movePictureIn, PICTURE_PSET, pictureCorners, pictureData, readPictures, removePictures, scaleByPoints, type Picture, type StoredPicture } from './pictures';
import { fromBase64, prepare, toBase64 } from './prepare';

const TOOL = 'picscale';
const [scaleIcon] = iconNames('ruler-measure');
const FAINT = 0.7;

/// A decoded picture; `dark` is the same with light and dark exchanged, for a dark sheet.
interface Shown {
  light: ImageBitmap;
  dark: CanvasImageSource;
}

export interface Underlays {
  insert(): Promise<void>;
  dispose: Dispose;
}

export function underlays(app: HalvynContext, kit: () => DrawKit): Underlays {
  const { t, ST } = app;
  const decoded = new Map<string, Shown | null>(); // by GlobalId; null for one that can't be shown
  let known: { of: unknown; all: StoredPicture[] } = { of: null, all: [] };
  let scaling: { guid: string; points: Point[] } | null = null;

  const all = (): StoredPicture[] => {
    const { S, writer } = kit();
    if (S.data && known.of !== S.data) known = { of: S.data, all: readPictures(writer()) };
    return known.all;
  };
  const here = () => all().filter(({ storey, hidden }) => storey === kit().S.level && !hidden);

  const load = async (picture: StoredPicture) => {
    decoded.set(picture.guid, null);
    const text = pictureData(kit().writer(), picture.id);
    if (!text) return;
    try {
      const light = await createImageBitmap(new Blob([fromBase64(text)], { type: picture.mime }));
      if (!decoded.has(picture.guid)) return light.close(); // its model has gone meanwhile
      decoded.set(picture.guid, { light, dark: darkened(light) });
      kit().pv.render();
    } catch {
      // the problems list names it
    }
    problems.invalidate();
  };
  const problems = app.problems.source({
    id: 'halvyn.pictures',
    kind: 'check',
    label: t('pic.title'),
    run: () =>
      all().flatMap((picture) => {
        const code = decoded.has(picture.guid) && !decoded.get(picture.guid) ? 'unreadable' : picture.scaled ? '' : 'unscaled';
        const { name, guid } = picture;
        if (!code) return [];
        return [{ id: `halvyn.pictures:${guid}`, code: `pic.${code}`, severity: code === 'unscaled' ? ('info' as const) : ('warning' as const), text: t(`pic.prob.${code}`, { name }), msg: { key: `pic.prob.${code}`, vars: { name } }, about: [{ kind: 'element', id: guid, label: name }] }];
      }),
  });

  const paint: Overlay = (ctx, view, { sheet }) => {
    const dark = isDark(sheet);
    for (const picture of here()) {
      if (!decoded.has(picture.guid)) void load(picture);
      const shown = decoded.get(picture.guid);
      if (!shown) continue;
      const [a, b, c, d, e, f] = matrix(picture);
      const [o, x, y] = ([[e, f], [e + a, f + b], [e + c, f + d]] as Point[]).map((p) => view.toScreen(p));
      ctx.save();
      ctx.transform(x[0] - o[0], x[1] - o[1], y[0] - o[0], y[1] - o[1], o[0], o[1]);
      ctx.globalAlpha = picture.opacity;
      ctx.drawImage(dark ? shown.dark : shown.light, 0, 0, picture.w, picture.h);
      ctx.restore();
    }
  };
  kit().pv.underlays.push(paint);

  // Scaling

  const askLength = async (a: Point, b: Point): Promise<number | null> => {
    const { units } = kit();
    const length = h('input', { class: 'input', value: lenMark(distance(a, b), units), 'aria-label': t('pic.length') });
    const answer = await openDialog({
      title: t('pic.scale'),
      size: 'small',
      content: h('label', { class: 'field' }, h('span', null, t('pic.length')), length),
      buttons: [{ id: 'scale', label: t('pic.scale') }],
      accept() {
        const good = parseLen(length.value, units) > 0;
        if (!good) app.status(t('pic.err.distance'), true);
        return good;
      },
    }).closed;
    return answer === 'scale' ? parseLen(length.value, units) : null;
  };
  const startScaling = (guid: string) => {
    kit().setTool(TOOL); // the tool before ends first, which clears what is held here
    scaling = { guid, points: [] };
    kit().faceChanged();
  };
  const pen = createPen(kit, (p) => {
    const { S } = kit();
    S.chain = [...S.chain, p];
    kit().faceChanged();
    if (S.chain.length < 2 || !scaling) return;
    const [a, b] = S.chain;
    const picture = all().find(({ guid }) => guid === scaling!.guid);
    S.chain = [];
    void askLength(a, b).then((mm) => {
      if (mm === null || !picture) return kit().faceChanged();
      try {
        change(picture, scaleByPoints(picture, a, b, mm), 'pic.verb.scaled');
        kit().setTool('select');
      } catch (error) {
        app.status(wordsOf(error), true);
      }
    });
  });
  const change = ({ guid, name, id }: StoredPicture, patch: Partial<Picture>, verb: string) => kit().commit(changePicture(guid, patch), { label: name, verb: t(verb), select: [kit().kb + id] });

  const extension: DrawExtension = {
    tools: [TOOL],
    face: () => ({ label: t('pic.scale'), icon: scaleIcon, hint: t(kit().S.chain.length ? 'pic.hint.scale2' : 'pic.hint.scale1') }),
    toolChanged(tool) {
      pen.rest();
      if (tool !== TOOL) scaling = null;
    },
    move(p, event) {
      if (kit().S.tool === TOOL) pen.move(p, event);
    },
    click: pen.click,
    escape() {
      const { S } = kit();
      if (kit().S.tool !== TOOL || !S.chain.length) return false;
      S.chain = [];
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== TOOL) return;
      const { chain } = kit().S;
      overlay.points.push(...chain);
      if (chain[0] && pen.aim) overlay.lines.push([...chain[0], ...pen.aim]);
    },
    scene(scene) {
      for (const picture of here()) {
        const corners = pictureCorners(picture);
        scene.annos.push({ key: kit().kb + picture.id, pick: corners.flatMap((p, i) => [...p, ...corners[(i + 1) % 4]]) });
      }
    },
    pick(key) {
      const found = all().find(({ id }) => kit().kb + id === key);
      return found ? { kind: 'picture', guid: found.guid, label: found.name } : null;
    },
    remove: (items) => removePictures(items.map(({ guid }) => guid)),
  };
  ST.modelUi!.extend(extension);

  const mover: MovedKind = {
    kind: 'picture',
    className: 'IFCANNOTATION',
    pset: PICTURE_PSET,
    move(w, ids, { on }) {
      for (const { id, guid, storey } of readPictures(w)) if (ids.has(id)) movePictureIn(w, guid, on(storey ?? 0));
    },
  };
  SPEC_MOVERS.push(mover);

  const outline: Overlay = (ctx, view, { action }) => {
    const selected = here().filter(({ id }) => view.selection.has(kit().kb + id));
    ctx.strokeStyle = action;
    ctx.lineWidth = 1.5;
    for (const picture of selected) {
      ctx.beginPath();
      for (const p of pictureCorners(picture)) ctx.lineTo(...view.toScreen(p));
      ctx.closePath();
      ctx.stroke();
    }
  };
  kit().pv.overlays.unshift(outline);

  return {
    async insert() {
      const entry = app.cur();
      const [file] = await app.host.openFile([{ description: t('pic.files'), extensions: ['.png', '.jpg', '.jpeg'] }]);
      if (!file) return;
      const made = await prepare(await file.file());
      if (app.cur() !== entry) return; // a large picture takes seconds, and another model may be in front by now
      if ('error' in made) return app.status(t(made.error, { name: file.name }), true);
      await kit().prepareWorkspace();
      const { level, pv, commit, S, kb } = kit();
      if (!level) return app.status(t('model.err.nolevel'), true);
      const [x, y] = pv.toPlan(...middleOf(ST.modelUi!.planRect())) ?? [0, 0];
      const { bytes, mime, w, h: high } = made;
      const added = commit(addPicture({ name: file.name.replace(/\.\w+$/, ''), mime, w, h: high, x, y, opacity: FAINT }, toBase64(bytes), level.guid), { label: file.name, verb: t('model.verb.placed') });
      if (!added) return;
      S.reselect = () => [kb + added.id!];
      startScaling(added.guid);
      app.status(t('pic.placed'));
    },
    dispose: dispose(
      app.properties.section({ id: 'pictures', order: 10, content: (picked) => section(picked) }),
      app.on('active', () => {
        for (const shown of decoded.values()) shown?.light.close();
        decoded.clear();
        known = { of: null, all: [] };
        problems.invalidate();
      }),
      app.on('edit', () => problems.invalidate()),
      () => problems.dispose(),
      () => void SPEC_MOVERS.splice(SPEC_MOVERS.indexOf(mover), 1),
    ),
  };

  function section({ entry, ids }: Picked): SectionContent | null {
    const own = entry === app.cur() ? all().filter(({ id }) => ids.includes(id)) : [];
    if (!own.length || own.length !== ids.length) return null;
    const rows = rowsOf<StoredPicture, Partial<Picture>>(kit(), own, own[0].name, ({ guid }, patch) => changePicture(guid, patch));
    const [{ guid, locked, w }] = own;
    const scale = h('button', { type: 'button', class: 'button small', disabled: locked, onclick: () => startScaling(guid) }, icon(scaleIcon, 'small'), t('pic.scale.tool'));
    return {
      id: PICTURE_PSET,
      title: t('pic.title'),
      ...(own.length === 1 ? { element: h('div', { class: 'picture-scale' }, scale) } : {}),
      rows: [
        ...(own.length === 1 ? [rows.length('pic.width', (one) => one.mmPerPx * one.w, (mm) => ({ mmPerPx: mm / w, scaled: true }))] : []),
        rows.number('grid.angle', ({ angle }) => angle, (angle) => ({ angle }), [-360, 360], '°'),
        rows.number('pic.opacity', ({ opacity }) => opacity * 100, (value) => ({ opacity: value / 100 }), [5, 100], '%'),
        rows.flag('pic.locked', (one) => one.locked, (on) => ({ locked: on })),
      ],
    };
  }
}

const middleOf = ({ x, y, width, height }: DOMRect): [number, number] => [x + width / 2, y + height / 2];

/// Whether a colour of the sheet is a dark one.
function isDark(colour: string): boolean {
  const [r, g, b] = colour.startsWith('#') ? [1, 3, 5].map((at) => parseInt(colour.slice(at, at + 2), 16)) : (colour.match(/\d+/g) ?? []).map(Number);
  return r + g + b < 384;
}

/// A scan on white paper would glare on a dark sheet; a photograph stays as it is.
function darkened(light: ImageBitmap): CanvasImageSource {
  const small = new OffscreenCanvas(16, 16).getContext('2d', { willReadFrequently: true })!;
  small.drawImage(light, 0, 0, 16, 16);
  const { data } = small.getImageData(0, 0, 16, 16);
  const mean = data.reduce((sum, value, at) => (at % 4 === 3 ? sum : sum + value), 0) / (16 * 16 * 3);
  if (mean < 190) return light;
  const canvas = new OffscreenCanvas(light.width, light.height);
  const ctx = canvas.getContext('2d')!;
  ctx.drawImage(light, 0, 0);
  ctx.globalCompositeOperation = 'difference';
  ctx.fillStyle = '#fff';
  ctx.fillRect(0, 0, light.width, light.height);
  return canvas;
}
