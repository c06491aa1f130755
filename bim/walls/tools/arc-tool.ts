/// Drawing a curved wall by its centre line: both ends, then a point that it goes through.

import { arcOf, bulgeThrough } from '../../../base/arcs';
import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { previewOutlines } from '../../plan/snap/wall-preview';
import { drawTop } from '../../plan/tools/wall-tool';
import { lenMark } from '../../plan/units/lengths';
import { drawWalls } from '../wall-ops';
import { typeName, typeThickness, wallType, wallTypes } from '../wall-types';

/**
 * Collects the two ends of a curved wall and then a third point it must go through, and turns the
 * three into one wall segment with a bulge. The points array is the state of the drawing: its
 * length picks the hint, decides what a click means and sets what the overlay shows. The overlay
 * works out the bulge with the same function that the last click uses, so the preview shows the
 * curve that would be committed from the pointer's place.
 */
const [arcIcon] = iconNames('vector-bezier-arc');

export function arcTool(kit: () => DrawKit): DrawExtension {
  const settings = { typeKey: '', height: 0 }; // 0 up to the level above
  let points: Point[] = [];
  let at: Point | null = null;
  let options: HTMLElement | null = null;

  const fill = () => {
    const { t, writer, status, levelAbove, level } = kit();
    options ??= h('div', { class: 'plan-options' });
    const types = wallTypes(writer());
    // A key that is not among the types falls back to the first one, so the list must hold at
    // least one type here.
    if (!types.some(({ key }) => key === settings.typeKey)) settings.typeKey = types[0].key;
    // This is only what the field shows. With levels at 3000 and 6200 it reads 3200, but
    // settings.height stays 0 until a length is typed, so the wall still asks for a top tied to
    // the level.
    const usual = (levelAbove && level ? levelAbove.elevation - level.elevation : level?.height) ?? 0;
    options.replaceChildren(
      optionField(t('wall.type'), selectInput(types.map((type) => [type.key, typeName(type)]), settings.typeKey, 'arctype', (key) => void (settings.typeKey = key))),
      optionField(t('plan.height'), lengthInput(settings.height || usual, 'archeight', (mm) => void (settings.height = mm), { refused: () => status(t('model.err.length'), true) })),
    );
    return options;
  };
  const forget = () => {
    points = [];
    kit().faceChanged();
  };
  const bulge = (through: Point) => bulgeThrough(points[0], through, points[1]);

  return {
    tools: ['warc'],
    face: () => ({ label: kit().t('walls.tool.arc'), icon: arcIcon, options: options ?? fill(), hint: kit().t(`walls.hint.arc${points.length}`) }),
    toolChanged(name) {
      points = [];
      at = null;
      if (name === 'warc') fill();
    },
    move(p, event) {
      at = kit().snapAt(p, event).p;
      kit().redrawOverlay();
    },
    click(p, event) {
      const { snapAt, commit, level, levelAbove, t, faceChanged } = kit();
      const { p: to } = snapAt(p, event);
      if (points.length < 2) {
        // A second end less than 1 from the first is dropped, since an arc needs a chord of some
        // length.
        if (!points.length || distance(points[0], to) >= 1) points.push(to);
        return faceChanged();
      }
      if (!level) return;
      const top = drawTop({ top: settings.height ? 'fixed' : 'level', height: settings.height }, levelAbove ? [levelAbove] : [], level.height);
      const [a, b] = points;
      const made = commit(drawWalls({ storey: level.guid, typeKey: settings.typeKey, segs: [{ a, b, bulge: bulge(to) }], ...top }), { label: t('walls.tool.arc'), verb: t('model.verb.drew') });
      // A commit that fails keeps both ends, so another third point can be tried.
      if (made) forget();
    },
    escape() {
      if (!points.length) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      const { S, wallsHere, units } = kit();
      if (S.tool !== 'warc' || !at || !points.length) return;
      if (points.length === 1) return void overlay.lines.push([...points[0], ...at]);
      const [a, b] = points;
      const curve = bulge(at);
      const type = wallType(settings.typeKey, kit().writer());
      // The thickness falls back to 200 when the type is not found, so the preview still has a
      // body.
      overlay.walls.push(...previewOutlines([{ a, b, bulge: curve, t: type ? typeThickness(type) : 200 }], wallsHere).own);
      const arc = arcOf(a, b, curve);
      if (arc) overlay.hud = { p: at, text: `R ${lenMark(arc.R, units)}` };
    },
  };
}
