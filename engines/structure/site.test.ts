/// Ground motion of a site, with the figures of ASCE 7 worked out by hand.

import { expect, test } from 'vitest';
import { designValues, parseUsgs, usgsUrl } from './site';

// Site class D is the default, so cases that name no class use its rows.
test('design values from site coefficients, or entered for the ground', () => {
  expect(designValues({ edition: '7-22', SMS: 1.5, SM1: 0.9 })).toMatchObject({ SDS: 1, SD1: expect.closeTo(0.6) });
  expect(designValues({ edition: '7-22', SMS: 0, SM1: 0.9 })).toEqual({ error: 'values' });
  // halfway between 1.4 and 1.2, and between 2.4 and 2.2
  expect(designValues({ edition: '7-16', Ss: 0.625, S1: 0.15 })).toMatchObject({ Fa: expect.closeTo(1.3), Fv: expect.closeTo(2.3), SDS: expect.closeTo((2 / 3) * 1.3 * 0.625), SD1: expect.closeTo((2 / 3) * 2.3 * 0.15) });
  // From S1 = 0.2 on, class D asks for a study of the ground, but the coefficients already found
  // are still handed back.
  expect(designValues({ edition: '7-16', Ss: 1, S1: 0.3 })).toMatchObject({ error: 'site-specific', Fa: 1.1, Fv: 2 });
  // With the exception taken, SM1 is 2 · 0.3 · 1.5 = 0.9.
  expect(designValues({ edition: '7-16', Ss: 1, S1: 0.3, d1exception: true })).toMatchObject({ SM1: expect.closeTo(0.9), warnings: [{ code: 'd-exception' }] });
  // Class E has no Fa at Ss = 1.2, while Fv comes from the first column of its table.
  expect(designValues({ edition: '7-16', Ss: 1.2, S1: 0.1, siteClass: 'E' })).toMatchObject({ error: 'site-specific', Fv: 4.2 });
  // Coefficients of one's own replace the gaps in the table: 1.2 · 1.2 = 1.44 and 3 · 0.3 = 0.9.
  expect(designValues({ edition: '7-16', Ss: 1.2, S1: 0.3, siteClass: 'E', Fa: 1.2, Fv: 3 })).toMatchObject({ SMS: expect.closeTo(1.44), SM1: expect.closeTo(0.9) });
  expect(designValues({ edition: '7-16', Ss: 1, S1: 1, siteClass: 'X' })).toEqual({ error: 'site-class' });
});

test('the service of the USGS is asked, and only numbers of its answer count', () => {
  expect(usgsUrl({ latitude: 37.5, longitude: -122 })).toMatch(/\/ws\/building-codes\/asce7-16\/calculate\?latitude=37\.5&longitude=-122&riskCategory=II&siteClass=D&title=Orvane$/);
  expect(usgsUrl({ latitude: 1, longitude: 2, edition: '7-22', host: 'https://proxy.example/' })).toMatch(/^https:\/\/proxy\.example\/ws\/building-codes\/asce7-22\//);
  const reply = (data: object) => ({ response: { data } });
  // The text '8' isn't turned into a number, so TL is null; that is no error, as it would be for
  // Ss or S1.
  expect(parseUsgs(reply({ ss: 1.5, s1: 0.6, sds: 1, tl: '8' }))).toMatchObject({ Ss: 1.5, SDS: 1, TL: null, SD1: null });
  expect([parseUsgs(reply({ ss: '1.2', s1: 0.6 })), parseUsgs({}), parseUsgs('no')]).toEqual(Array(3).fill({ error: 'usgs' }));
  // Two periods against one ordinate don't pair up, so the spectrum is dropped and the rest kept.
  expect(parseUsgs(reply({ ss: 1, s1: 1, multiPeriodDesignSpectrum: { periods: [0, 1], ordinates: [1] } }))).not.toHaveProperty('periods');
});
