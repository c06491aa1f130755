/// Adding a map: one of the services that the building's country keeps open, any other by its address, or a picture of
/// the person's own.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { byCode, crsFromEntry } from '../systems/crs';
import { arcgisBase, capabilitiesUrl, checkTemplate, checkUrl } from './addresses';
import type { Offer } from './capabilities';
import { fetchText } from './fetch-text';
import { hostOf } from './map-consent';
import { keepKeys } from './map-keys';
import { PICTURE_FILES } from './map-pictures';
import { record, systemFields, type MapLayer } from './map-records';
import type { BimMaps } from './maps-bim';
import { readyMaps } from './ready-maps';

const [streetIcon, aerialIcon] = iconNames('map', 'photo');
/**
 * Limits the buttons drawn at once, not the search: the filter goes through all offers, so typing
 * brings up those beyond the first 60.
 */
const SHOWN_OFFERS = 60;

export interface Adding {
  element: HTMLElement;
  /// The building or the layers changed.
  draw(): void;
  stop(): void;
}

/// `say` tells the person how it went.
export function addMaps({ t, host }: HalvynContext, maps: BimMaps, say: (text: string) => void): Adding {
  // Every way of adding a single layer ends here. It resolves to true only when maps.change
  // reports no problem, by which submit decides whether to empty the fields.
  const add = async (layer: Partial<MapLayer> & Pick<MapLayer, 'kind'>): Promise<boolean> => {
    const made = record(layer, maps.layers);
    // A layer without a name takes the host of its address, and failing that a general one.
    made.name ||= hostOf(made.template || made.url) || t('mapl.default_name');
    maps.allow(made);
    // The new layer goes to the end of a new list; the present list is not altered.
    const problem = await maps.change([...maps.layers, made], { label: made.name, verb: 'mapl.verb.added' });
    say(problem || t(maps.internet ? 'mapl.added' : 'ml.added_off', { name: made.name }));
    return !problem;
  };
  // 3857 is Web Mercator, the usual system of x/y/z tiles. The tile address itself doesn't tell
  // its system, so it is set here.
  const addTiles = (url: string, name: string, attribution: string) => add({ kind: 'xyz', url, name, attribution, ...systemFields(crsFromEntry(byCode(3857)!)) });

  // Services of the country

  const ready = h('div', { class: 'maps-ready' });
  // Must run again when the building or its layers change: the place decides what is offered, and
  // a service that is already among the layers gets a disabled button. Without a place the block
  // is hidden.
  const draw = () => {
    const at = maps.middle();
    const offers = at ? readyMaps(at) : [];
    ready.hidden = !offers.length;
    ready.replaceChildren(
      ...offers.map(({ kind, url, source }) => {
        const name = t(`mapl.ready.${kind}`);
        const known = maps.layers.some((layer) => layer.url === url);
        return h('button', { type: 'button', class: 'button', disabled: known, onclick: () => void addTiles(url, name, source) }, icon(kind === 'street' ? streetIcon : aerialIcon, 'small'), h('span', null, name, h('small', null, source)));
      }),
    );
  };

  // Any other service

  const address = h('input', { class: 'input', type: 'url', spellcheck: false, autocomplete: 'off', placeholder: 'https://' });
  const name = h('input', { class: 'input' });
  const source = h('input', { class: 'input' });
  const field = (label: string, control: HTMLElement, hint = '') => h('label', { class: 'field' }, h('span', null, t(label)), control, hint && h('small', null, t(hint)));
  const own = h('div', { class: 'fields' }, field('mapl.name', name), field('mapl.source', source));
  const go = h('button', { type: 'button', class: 'button' });
  const found = h('div', { class: 'maps-offers', hidden: true });
  // A brace marks a tile template, which is added as it stands. Any other address is taken for a
  // service, which is first asked what it offers.
  const isTemplate = () => address.value.includes('{');
  // Set only while a service is being read. The button's text, what a press of it does and stop()
  // all go by it.
  let reading: AbortController | null = null;

  // Name and source are asked for only with a template; offers of a service bring their own layer
  // data.
  const drawFields = () => {
    own.hidden = !isTemplate();
    go.textContent = t(reading ? 'mapl.stop' : isTemplate() ? 'mapl.go' : 'mapl.read');
    go.disabled = !address.value.trim();
  };
  const ask = async () => {
    // Stands outside the try below, so an error from the check reaches submit, which shows it and
    // puts the cursor back in the address.
    const url = checkUrl(address.value).href;
    if (!maps.internet) return say(t('mapl.net.first'));
    const server = hostOf(url);
    reading = new AbortController();
    const { signal } = reading;
    drawFields();
    say(t('mapl.reading', { host: server }));
    try {
      const offers = await askService(url, maps.frame?.crs.code ?? null, signal);
      say(t(offers.length ? 'mapl.found' : 'mapl.found.none', { n: offers.length, host: server }));
      showOffers(offers);
    } catch (error) {
      // An abort also arrives as an error, and the signal tells it apart from a real failure.
      say(signal.aborted ? t('mapl.stopped') : wordsOf(error));
    } finally {
      // Cleared before drawing, as drawFields would otherwise leave the button on "stop".
      reading = null;
      drawFields();
    }
  };
  const submit = async () => {
    // While a service is being read, the same button or Enter stops it. The finally block in ask
    // then resets the state.
    if (reading) return reading.abort();
    try {
      // The await is needed: a bare return of the promise would let its rejection pass by the
      // catch below.
      if (!isTemplate()) return await ask();
      // When adding fails, the fields keep their text, so that it can be corrected and sent again.
      if (!(await addTiles(keepKeys(checkTemplate(address.value)), name.value, source.value))) return;
      for (const each of [address, name, source]) each.value = '';
      drawFields();
    } catch (error) {
      say(wordsOf(error));
      address.focus();
    }
  };
  const showOffers = (offers: readonly Offer[]) => {
    const filter = h('input', { class: 'input', type: 'search', placeholder: t('mapl.filter'), 'aria-label': t('mapl.filter') });
    const items = h('ul', { 'aria-label': t('mapl.offers') });
    const take = ({ layer }: Offer) => add({ ...layer, url: keepKeys(layer.url ?? ''), template: keepKeys(layer.template ?? '') });
    filter.oninput = () => {
      // Each word must occur somewhere in the title or layer name, in whatever order: "roads 2020"
      // finds "2020 main roads". An empty field gives one empty word, which every text includes,
      // so all offers match.
      const words = filter.value.toLowerCase().split(/\s+/);
      const matching = offers.filter(({ title, layer }) => words.every((word) => `${title} ${layer.layer ?? ''}`.toLowerCase().includes(word)));
      items.replaceChildren(...matching.slice(0, SHOWN_OFFERS).map((offer) => h('li', null, h('button', { type: 'button', class: 'item', onclick: () => void take(offer) }, h('span', null, offer.title), h('em', null, t('mapl.go'))))));
    };
    // Fills the list for the first time in the same way as typing does.
    filter.dispatchEvent(new Event('input'));
    found.hidden = !offers.length;
    found.replaceChildren(offers.length > 8 ? filter : '', items);
  };
  address.oninput = () => {
    // The offers belong to the address that was read, so they are hidden as soon as it is edited.
    found.hidden = true;
    drawFields();
  };
  go.onclick = () => void submit();
  for (const each of [address, name, source]) {
    each.onkeydown = (event) => {
      if (event.key !== 'Enter') return;
      event.preventDefault();
      void submit();
    };
  }

  // Pictures

  const pictures = h('button', { type: 'button', class: 'button', 'data-tip': t('mapl.pictures.tip') }, icon(aerialIcon, 'small'), t('mapl.pictures'));
  pictures.onclick = async () => {
    const files = await host.openFile([{ description: t('mapl.pictures.kind'), extensions: PICTURE_FILES }], true);
    const { addPictures } = await import('./add-pictures');
    const said = await addPictures(files, maps);
    if (said.length) say(said.join(' '));
  };

  drawFields();
  return {
    element: h('section', { class: 'maps-add' }, h('h3', null, t('mapl.add')), ready, field('mapl.address', h('div', { class: 'maps-address' }, address, go), 'mapl.address.more'), own, found, h('div', null, pictures)),
    draw,
    // Ends a reading that is under way; without one it does nothing.
    stop: () => reading?.abort(),
  };
}

/// What a service offers, whichever kind it is.
async function askService(url: string, own: number | null, signal: AbortSignal): Promise<Offer[]> {
  const { readArcgis, readCapabilities } = await import('./capabilities');
  // Decided by the path: ".../MapServer" or ".../ImageServer?x=1" is read as ArcGIS, while
  // ".../mapserverfiles" is not, since a slash, a question mark or the end must follow.
  if (/\/(map|image)server(\/|\?|$)/i.test(url)) return readArcgis(await fetchText(`${arcgisBase(url).base}?f=json`, signal), { url });
  // The address only sets which kind is tried first. The other still gets its turn when that one
  // can't be fetched or read.
  const kinds = /wmts/i.test(url) ? (['WMTS', 'WMS'] as const) : (['WMS', 'WMTS'] as const);
  let first: unknown;
  for (const kind of kinds) {
    try {
      return readCapabilities(await fetchText(capabilitiesUrl(url, kind), signal), { url, own });
    } catch (error) {
      // After an abort the second kind must not be tried.
      if (signal.aborted) throw error;
      // The first error is kept, as it comes from the kind that the address suggested; the one
      // from the second attempt would say less.
      first ??= error;
    }
  }
  // Reached only when both kinds have failed.
  throw first;
}
