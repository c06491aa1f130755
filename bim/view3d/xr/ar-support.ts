/// How a device can show the model in the room that it is in: only Chrome on an Android phone does it from a page.

export type ArRoute = 'webxr-ar' | 'viewer-link' | 'chrome-handover' | 'none';
export type ArReason = 'ios' | 'insecure' | 'webview' | 'not-a-phone' | 'no-webxr' | 'android-chrome';

export interface ArSupport {
  ok: boolean;
  route: ArRoute;
  reason: ArReason;
  init: XRSessionInit | null; // what to ask the session for
}

export interface ArDevice {
  ua: string; // as the browser names itself
  secure?: boolean;
  xr?: Pick<XRSystem, 'isSessionSupported'> | null;
  standalone?: 'touch'; // a tablet that calls itself a computer
}

const IOS = /iPhone|iPad|iPod/;
const WEB_VIEW = /; wv\)|Version\/[\d.]+ Chrome/;

export function arSupport({ ua, secure = true, xr, standalone }: ArDevice): ArSupport {
  const no = (route: ArRoute, reason: ArReason): ArSupport => ({ ok: false, route, reason, init: null });
  if (IOS.test(ua) || (ua.includes('Macintosh') && standalone === 'touch')) return no('viewer-link', 'ios');
  if (!secure) return no('none', 'insecure');
  if (ua.includes('Android') && WEB_VIEW.test(ua)) return no('chrome-handover', 'webview');
  if (!ua.includes('Android')) return no('none', 'not-a-phone');
  if (typeof xr?.isSessionSupported !== 'function') return no('none', 'no-webxr');
  const optionalFeatures = ['anchors', 'dom-overlay', 'depth-sensing', 'light-estimation'];
  return { ok: true, route: 'webxr-ar', reason: 'android-chrome', init: { requiredFeatures: ['hit-test'], optionalFeatures } };
}
