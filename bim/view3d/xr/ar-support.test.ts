/*
 * Runs arSupport over made-up devices and compares the route and reason it returns. It also checks
 * that ok and a session init come together, and only on the webxr-ar route.
 */
import { expect, test } from 'vitest';
import { arSupport } from './ar-support';

const xr = { isSessionSupported: async () => true };
const android = 'Mozilla/5.0 (Linux; Android 14; Pixel 8) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Mobile Safari/537.36';
const mac = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.0 Safari/605.1.15';

// The order of the checks matters here: an insecure iPhone still gets viewer-link, since iOS is
// settled before security. The two webview rows match different halves of the pattern, "; wv)" and
// "Version/4.0 Chrome".
test.each([
  [{ ua: android, xr }, 'webxr-ar', 'android-chrome'],
  [{ ua: android }, 'none', 'no-webxr'],
  [{ ua: android, xr, secure: false }, 'none', 'insecure'],
  [{ ua: android.replace('Pixel 8', 'Pixel 8; wv') }, 'chrome-handover', 'webview'],
  [{ ua: android.replace('Chrome', 'Version/4.0 Chrome'), xr }, 'chrome-handover', 'webview'],
  [{ ua: 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X)', secure: false }, 'viewer-link', 'ios'],
  [{ ua: mac, standalone: 'touch' as const }, 'viewer-link', 'ios'],
  [{ ua: mac }, 'none', 'not-a-phone'],
])('%o shows the model by %s (%s)', (device, route, reason) => {
  const { ok, init, ...found } = arSupport(device);
  expect(found).toEqual({ route, reason });
  expect([ok, !!init]).toEqual(route === 'webxr-ar' ? [true, true] : [false, false]);
});
