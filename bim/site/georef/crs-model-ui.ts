/// Giving a model its place on the map: the system first, then the coordinates of one point, the height and the
/// direction of north. All of it is one step.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { isMetric, lenMark } from '../../../shell/units/display';
import { displayUnit } from '../../core/lengths';
import { parseLen } from '../../core/units';
import type { HalvynContext } from '../../core/state';
import { apply, type Vec3 } from '../../ifc/geometry/math';
import { commit } from '../../core/commit';
import { readTrueNorth } from '../../plan/scene/true-north';
import { ModelWriter } from '../../write/writer';
import { keptChoice } from '../coords/kept';
import { gridOf, loadCatalog, lonLatOf, type Place } from '../systems/crs';
import { fromRecord, georefSystem } from '../systems/crs-pick';
import { pickSystem, systemLabel } from '../systems/crs-pick-ui';
import { isLinear, METRES_PER, type SystemRecord } from '../systems/system';
import { isFailed, makeConversion, originFromLonLat, trueNorth, turnBetween } from './crs-georef';
import { readModelCrs, readSurveyPoint, type ConversionRecord } from './georef-model';
import { conversionMatrix, dms, gridPoint, readGeoref, type GeorefRecord } from './ifc-geo';
import { placeOnMapOp } from './place-op';
import { angleOf, numberOf, pairOf } from './typed';
import './georef.css';

/// What stands in the dialog's fields. It outlives the dialog while a point is picked in the plan.
export interface Draft {
  crs: SystemRecord;
  /**
   * Decides how x and y are read. With 'lonlat' x is the latitude, the reverse of a Place, which
   * has the longitude first.
   */
  by: 'grid' | 'lonlat';
  x: string; // easting or latitude
  y: string; // northing or longitude
  height: string;
  turn: string; // grid north, degrees clockwise from the top of the plans
  scale: string; // how much longer lengths are on the grid; 1 when empty
  survey: Vec3; // the point that has these coordinates, mm; the height is that of the model's zero
  town?: boolean; // they are only those of the town's centre
}

export type PickPoint = (done: (point: Vec3 | null) => void) => void;

/**
 * A conversion with the model's x axis along grid east. With a point's eastings and northings
 * filled in, trueNorth gives true north in the grid's own axes.
 */
const STANDARD: ConversionRecord = { Eastings: 0, Northings: 0, OrthogonalHeight: 0, XAxisAbscissa: 1, XAxisOrdinate: 0, Scale: 1 };
const metresOf = ({ unit }: SystemRecord) => (isLinear(unit) ? METRES_PER[unit] : 1);
/**
 * Going through Number drops trailing zeros: 12.5 with 4 decimals reads 12.5, not 12.5000.
 */
const shown = (value: number, decimals: number) => String(Number(value.toFixed(decimals)));

/**
 * Both commands read the model's system and place, ask for a system where a usable one is missing,
 * and end in placeOnMap. There the draft is the one source of truth: fields write into it,
 * result() works the conversion out of it, and accept commits that.
 */
export function mountCrsModel(app: HalvynContext, pickPoint: PickPoint) {
  const { t } = app;
  // Made anew on each call, so a command works on the model that is current then; null without a
  // model or outside the 'ifc' mode.
  const writer = () => {
    const entry = app.cur();
    return entry && app.ST.mode === 'ifc' ? new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid) : null;
  };
  const none = () => app.status(t('geo.pick.model.none'), true);

  /// The model's system and place as they are now.
  const read = async (w: ModelWriter) => {
    await loadCatalog();
    const georef = readGeoref(w.api, w.mid);
    // The system recorded in the model goes first; the georeference is asked only when that gives
    // nothing and it is of the map kind.
    const chosen = fromRecord(readModelCrs(w)) ?? (georef?.kind === 'map' ? georefSystem(georef) : null);
    return { georef, chosen };
  };
  /// Files in millimetres are drawn in feet and the other way round: only where both agree is the project's unit clear.
  const unitsOf = (w: ModelWriter) => {
    // A power of ten in millimetres counts as metric: 1000 has the logarithm 3, with no fraction,
    // while 304.8 has about 2.484 and so counts as feet.
    const file = Math.abs(Math.log10(w.unitMm) % 1) < 1e-9 ? 'm' : 'ft';
    return file === (isMetric(displayUnit()) ? 'm' : 'ft') ? file : 'any';
  };
  const placeOf = (georef: GeorefRecord | null, crs: SystemRecord | null): Place | null => {
    // A site carries its longitude and latitude itself, so no system is needed to work them out.
    if (georef?.kind === 'site') return [georef.lon, georef.lat];
    try {
      if (!georef || !crs) return null;
      const [e, n] = gridPoint(georef, crs, [0, 0, 0]);
      return lonLatOf(crs, [e, n]);
    } catch {
      // The place only tells the picker what is near, so a failure here must not stop the choice
      // of a system.
      return null;
    }
  };

  /// Chooses the model's system, then goes on to its place. A model that stands on a map already is moved there.
  async function openModelCrs(): Promise<void> {
    const w = writer();
    if (!w) return none();
    const { georef, chosen } = await read(w);
    // A system in degrees doesn't get past this line: eastings and northings need a linear unit,
    // so the picker opens instead.
    if (chosen && isLinear(chosen.unit)) return placeOnMap(chosen, georef);
    const picked = await pickSystem({ near: placeOf(georef, chosen), model: unitsOf(w) });
    if (picked) await placeOnMap(picked.crs, georef, picked.place);
  }

  /// Puts a model on the map that isn't on one yet.
  async function openMapOrigin(): Promise<void> {
    const w = writer();
    if (!w) return none();
    const { georef, chosen } = await read(w);
    if (georef?.kind === 'map') return app.status(t('georef.origin.already', { name: chosen?.name ?? georef.crs.name }));
    if (!chosen || chosen.unit === 'deg') {
      app.status(t('georef.origin.pickfirst'));
      return openModelCrs();
    }
    await placeOnMap(chosen, georef);
  }

  /// The fields as the model has them, or as far as they follow from the town or the site.
  function draftOf(w: ModelWriter, crs: SystemRecord, georef: GeorefRecord | null, town: Place | null): Draft {
    const draft: Draft = { crs, by: 'grid', x: '', y: '', height: '0', turn: '0', scale: '', survey: [0, 0, 0] };
    if (georef?.kind === 'map') {
      const [sx, sy] = readSurveyPoint(w);
      const at: Vec3 = [sx, sy, 0];
      const [e, n, z] = gridPoint(georef, crs, at);
      // The length of the turned x axis is the whole scale, units included. With a usual ratio of
      // 0.001 and k of 0.0009996 the field shows 0.9996; when both agree it stays empty.
      const k = Math.hypot(georef.matrix[0], georef.matrix[1]);
      const usual = georef.fileUnitM / georef.mapUnitM;
      return {
        ...draft,
        x: shown(e, 4),
        y: shown(n, 4),
        height: shown(z, 4),
        turn: shown((Math.atan2(georef.matrix[1], georef.matrix[0]) * 180) / Math.PI, 6),
        scale: Math.abs(k / usual - 1) > 1e-9 ? String(Number((k / usual).toPrecision(9))) : '',
        survey: at.map((each) => each * w.unitMm) as Vec3,
      };
    }
    // The map kind has returned above, so a georeference here is that of a site. The town is used
    // only when there is none.
    const place: Place | null = georef ? [georef.lon, georef.lat] : town;
    if (georef) {
      const [x, y, z] = georef.origin.map((each) => each * w.unitMm);
      // The height belongs to the model's zero, so the reference point's own z comes off: an
      // elevation of 12 m with the point at 500 mm gives 11.5 on a grid in metres.
      Object.assign(draft, { height: shown((georef.elev - z / 1000) / metresOf(crs), 3), survey: [x, y, 0] });
    }
    if (!place) return draft;
    try {
      const [e, n] = gridOf(crs, place);
      // A town's centre is rounded to whole units, since it is only a first guess; a site keeps
      // three decimals.
      Object.assign(draft, { x: shown(e, georef ? 3 : 0), y: shown(n, georef ? 3 : 0), town: !georef });
      // a model that says where north is keeps it
      const { north, set } = readTrueNorth(w);
      // The turn is the angle of true north on the grid less its angle in the model: 91° on the
      // grid and 90° in the model make a turn of 1. Without a north set in the model it stays 0.
      const grid = set && trueNorth({ ...STANDARD, Eastings: e, Northings: n }, crs);
      if (grid) draft.turn = shown(((Math.atan2(grid[1], grid[0]) - Math.atan2(north[1], north[0])) * 180) / Math.PI, 6);
    } catch {
      // the system is not for this place: the person says where the building stands
    }
    return draft;
  }

  // With a given draft the model isn't read for the fields again, so what was typed survives the
  // picking of a point in the plan.
  async function placeOnMap(crs: SystemRecord, georef: GeorefRecord | null, town: Place | null = null, given?: Draft): Promise<void> {
    const w = writer();
    const entry = app.cur();
    if (!w || !entry) return;
    const draft = given ?? draftOf(w, crs, georef, town);
    // Runs at every change for the preview and once more on accept, so what is committed follows
    // from the same draft as what was shown.
    const result = () => {
      const { crs: system, x, y, by } = draft;
      const origin = by === 'grid' ? { eastings: numberOf(x), northings: numberOf(y), problems: [] } : originFromLonLat(system, angleOf(y), angleOf(x));
      if (isFailed(origin)) return origin;
      // Map units per file unit: a file in millimetres on a grid in metres gives 0.001. A typed
      // scale is multiplied by it, and an empty one goes on as null, for which makeConversion
      // takes the ratio itself.
      const unitScale = w.unitMm / 1000 / metresOf(system);
      const [scale, rotationDeg, height] = [draft.scale.trim() ? numberOf(draft.scale) * unitScale : null, numberOf(draft.turn), numberOf(draft.height)];
      const conversion = (eastings: number, northings: number) => makeConversion({ crs: system, eastings, northings, height, rotationDeg, scale, fileUnitM: w.unitMm / 1000 });
      const there = conversion(origin.eastings, origin.northings);
      if (isFailed(there)) return there;
      // the conversion is about the model's origin, the coordinates about the point that the person knows
      const [sx, sy] = draft.survey.map((mm) => mm / w.unitMm);
      // With eastings and northings at zero only turn and scale act, which leaves the way from the
      // model's origin to the known point. For a point 10 m along x, without a turn, on a grid in
      // metres, an easting of 500000 becomes 499990 for the origin.
      const off = apply(conversionMatrix({ ...there.conv, Eastings: 0, Northings: 0 }, unitScale), sx, sy, 0);
      const made = sx || sy ? conversion(origin.eastings - off[0], origin.northings - off[1]) : there;
      if (isFailed(made)) return made;
      // makeConversion has checked the area already; without the filter the same warning could
      // stand there twice. Those about the datum shift stay.
      const problems = [...made.problems, ...origin.problems.filter(({ code }) => code !== 'area')];
      // The place shown is that of the point the person knows, not that of the model's origin.
      return { ...made, lonlat: there.lonlat, problems };
    };

    const unit = displayUnit();
    const system = h('button', { type: 'button', class: 'select map-system' });
    const input = (label: string) => h('input', { class: 'input', autocomplete: 'off', spellcheck: false, 'aria-label': label });
    const fields = { x: input(''), y: input(''), height: input(t('georef.height')), turn: input(t('georef.turn')), scale: input(t('georef.scale')) };
    const labels = { x: h('span'), y: h('span') };
    const mark = () => h('i');
    const marks = [mark(), mark(), mark()];
    const boxed = (control: HTMLInputElement, unitMark: HTMLElement) => {
      control.className = '';
      return h('span', { class: 'unit-input' }, control, unitMark);
    };
    const field = (label: string | HTMLElement, control: HTMLElement, hint = '') => h('label', { class: 'field' }, label instanceof HTMLElement ? label : h('span', null, label), control, hint && h('small', null, hint));
    const ways = h('div', { class: 'segments', role: 'radiogroup', 'aria-label': t('georef.by') }, (['grid', 'lonlat'] as const).map((by) => {
      const radio = h('input', { type: 'radio', name: 'georef-by', value: by, checked: by === draft.by });
      radio.onchange = () => turnTo(by);
      return h('label', null, radio, t(`georef.by.${by}`));
    }));
    const point = h('select', { class: 'select', 'aria-label': t('georef.point') }, ['origin', 'other'].map((id) => h('option', { value: id }, t(`georef.point.${id}`))));
    const pick = h('button', { type: 'button', class: 'button small' }, t('georef.point.pick'));
    const [px, py] = ['X', 'Y'].map((axis) => input(axis));
    const pointFields = h('div', { class: 'map-point' }, [px, py].map((control, at) => boxed(control, h('i', null, 'XY'[at]))), pick);
    const said = h('div', { class: 'map-said', role: 'status' });

    // Writes the whole draft into the fields, for changes that didn't come from typing. Typing
    // calls show alone, so the text under the cursor isn't rewritten.
    const fill = () => {
      const grid = draft.by === 'grid';
      system.textContent = systemLabel(draft.crs);
      labels.x.textContent = t(grid ? 'georef.easting' : 'georef.latitude');
      labels.y.textContent = t(grid ? 'georef.northing' : 'georef.longitude');
      for (const each of ['x', 'y', 'height', 'turn', 'scale'] as const) fields[each].value = draft[each];
      for (const each of ['x', 'y'] as const) fields[each].setAttribute('aria-label', labels[each].textContent!);
      const length = draft.crs.unit === 'm' ? 'm' : 'ft';
      // The first two marks belong to the coordinates and turn to degrees with 'lonlat'; the third
      // is the height's and stays a length.
      marks.forEach((each, at) => (each.textContent = at < 2 && !grid ? '°' : length));
      const other = draft.survey.some(Boolean);
      // A point off the origin forces 'other', but one at the origin leaves the choice alone;
      // otherwise 'other' would jump back before anything is typed.
      point.value = other ? 'other' : point.value;
      px.value = lenMark(draft.survey[0], unit);
      py.value = lenMark(draft.survey[1], unit);
      show();
    };
    const show = () => {
      pointFields.hidden = point.value === 'origin';
      const made = result();
      // With a coordinate still missing the person gets a quiet hint instead of an error.
      const empty = !draft.x.trim() || !draft.y.trim();
      said.replaceChildren(
        ...(isFailed(made)
          ? [h('p', { class: empty ? 'muted' : 'bad' }, empty ? t('georef.first') : made.error.text)]
          : [
              h('p', null, `${dms(made.lonlat[1], 'lat')}, ${dms(made.lonlat[0], 'lon')}`),
              draft.town && h('p', { class: 'muted' }, t('georef.town')),
              ...made.problems.map(({ text, severity }) => h('p', { class: severity === 'note' ? 'muted' : 'warn' }, text)),
            ].filter((each) => each instanceof HTMLElement)),
      );
    };
    /// The same place in the other kind of coordinates, or in another system.
    const carry = (change: (place: Place | null) => void) => {
      // The place has to be read before change runs, because draft.by and draft.crs still say what
      // the numbers mean.
      let place: Place | null = null;
      try {
        place = draft.by === 'grid' ? lonLatOf(draft.crs, [numberOf(draft.x), numberOf(draft.y)]) : [angleOf(draft.y), angleOf(draft.x)];
      } catch {
        // nothing to carry yet
      }
      // Runs with null too, so the switch itself happens even when the fields hold no place.
      change(place);
      if (place?.every(Number.isFinite)) {
        try {
          const [a, b] = draft.by === 'grid' ? gridOf(draft.crs, place) : [place[1], place[0]];
          // Nine decimals of a degree keep about the precision that four have on the grid; a
          // town's centre gets fewer in both.
          const decimals = draft.by === 'grid' ? (draft.town ? 0 : 4) : draft.town ? 4 : 9;
          Object.assign(draft, { x: shown(a, decimals), y: shown(b, decimals) });
        } catch {
          // The new system doesn't reach the place. The old numbers would mean something else in
          // it, so they go.
          Object.assign(draft, { x: '', y: '' });
        }
      }
      fill();
    };
    const turnTo = (by: Draft['by']) => carry(() => (draft.by = by));

    for (const name of ['x', 'y', 'height', 'turn', 'scale'] as const) {
      fields[name].oninput = () => {
        draft[name] = fields[name].value;
        if (name === 'x' || name === 'y') draft.town = false;
        show();
      };
    }
    for (const name of ['x', 'y'] as const) {
      fields[name].onpaste = (event) => {
        const pair = pairOf(event.clipboardData?.getData('text') ?? '');
        // Text that isn't a pair is pasted into the one field as usual.
        if (!pair) return;
        event.preventDefault();
        [draft.x, draft.y] = pair;
        draft.town = false;
        fill();
      };
    }
    system.onclick = async () => {
      const picked = await pickSystem({ near: placeOf(readGeoref(w.api, w.mid), draft.crs), model: unitsOf(w), chosen: draft.crs });
      if (!picked) return;
      // By way of metres, and before carry replaces draft.crs: 100 in a unit of 0.3048 m becomes
      // 30.48 on a grid in metres.
      const height = (numberOf(draft.height) * metresOf(draft.crs)) / metresOf(picked.crs);
      if (Number.isFinite(height)) draft.height = shown(height, 4);
      carry((place) => {
        // a building that is turned already keeps its direction on the earth; each grid has its own north
        const turn = numberOf(draft.turn);
        // A turn of 2 with grids 1.5° apart becomes 3.5. Where a grid doesn't reach, turnBetween
        // gives NaN and the check below leaves the turn as it was.
        const more = place && (turn || georef?.kind === 'map') ? turnBetween(draft.crs, picked.crs, place) : 0;
        if (Number.isFinite(turn + more)) draft.turn = shown(turn + more, 6);
        // Comes last, since turnBetween needs the system that is being left.
        draft.crs = picked.crs;
      });
    };
    point.onchange = () => {
      if (point.value === 'origin') draft.survey = [0, 0, 0];
      fill();
    };
    const typedPoint = () => {
      const [x, y] = [px, py].map((control) => parseLen(control.value, unit));
      // While one of the two is half typed the last good point stays in force.
      if (Number.isFinite(x) && Number.isFinite(y)) draft.survey = [x, y, 0];
      show();
    };
    px.oninput = py.oninput = typedPoint;
    pick.onclick = () => {
      dialog.close('pick');
      pickPoint((found) => {
        if (found) draft.survey = [found[0], found[1], 0];
        // The dialog comes back with the same draft, whether or not a point was found, unless
        // another model has become current meanwhile.
        if (app.cur() === entry) void placeOnMap(crs, georef, town, draft);
      });
    };

    const dialog = openDialog({
      title: t('georef.title'),
      class: 'map-place',
      content: [
        h('div', { class: 'field' }, h('span', null, t('georef.system')), system),
        ways,
        h('div', { class: 'fields' }, field(labels.x, boxed(fields.x, marks[0])), field(labels.y, boxed(fields.y, marks[1])), field(t('georef.height'), boxed(fields.height, marks[2]), t('georef.height.hint')), field(t('georef.turn'), boxed(fields.turn, h('i', null, '°')), t('georef.turn.hint'))),
        field(t('georef.point'), point),
        pointFields,
        h('details', { class: 'map-more', open: !!draft.scale }, h('summary', null, t('georef.more')), field(t('georef.scale'), fields.scale, t('georef.scale.hint'))),
        said,
      ],
      buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'place', label: t(georef?.kind === 'map' ? 'georef.move' : 'georef.place') }],
      async accept(answer) {
        if (answer !== 'place') return true;
        const made = result();
        if (isFailed(made)) {
          said.replaceChildren(h('p', { class: 'bad' }, made.error.text));
          // Goes to the first coordinate when it is blank, otherwise to the second.
          (draft.x.trim() ? fields.y : fields.x).focus();
          return false;
        }
        // The conversion is about the model's origin, so the known point goes along separately, in
        // millimetres. A problem keeps the dialog open with the draft untouched.
        const { problem } = await commit(app, placeOnMapOp({ crs: draft.crs, conv: made.conv, survey: draft.survey }), { label: t('georef.title'), verb: 'model.verb.changed' });
        if (problem) {
          said.replaceChildren(h('p', { class: 'bad' }, problem));
          return false;
        }
        // who never said otherwise sees what came of it
        if (keptChoice() === null) void app.commands.execute('view.coords');
        app.status(t('georef.done', { place: `${dms(made.lonlat[1], 'lat')}, ${dms(made.lonlat[0], 'lon')}`, name: draft.crs.name }), false, true);
        return true;
      },
    });
    fill();
    if (!draft.survey.some(Boolean)) point.value = 'origin';
    show();
    fields.x.focus();
    fields.x.select();
    await dialog.closed;
  }

  return { openModelCrs, openMapOrigin };
}
