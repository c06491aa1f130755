/// Tells a trackpad's two-finger swipe, which pans, from a mouse wheel and from a pinch, which zoom.
/// Browsers send all three as wheel events. A wheel moves in whole notches along one axis; a swipe comes
/// as a dense run of small steps along both. The answer holds for the whole run, so that a view never
/// changes from panning to zooming while the fingers still move.

/// The part of a wheel event that is looked at.
export interface WheelStep {
  deltaX: number;
  deltaY: number;
  deltaMode: number;
  ctrlKey: boolean;
  timeStamp: number;
  wheelDeltaX?: number; // Chromium and WebKit: 120 for one notch of a wheel
  wheelDeltaY?: number;
}

const SAME_RUN = 180; // ms between two steps of one movement
const NOTCH = 120;
const SMALL = 40; // px; one notch of a wheel moves further

export class PadDetector {
  private swiping = false;
  private last = -Infinity;

  isSwipe(step: WheelStep): boolean {
    // browsers send a pinch as a wheel with the control key
    if (step.ctrlKey) return false;
    const goesOn = step.timeStamp - this.last < SAME_RUN;
    this.last = step.timeStamp;
    const bothAxes = step.deltaX !== 0 && step.deltaY !== 0 && step.deltaMode === 0;
    if (!goesOn || bothAxes) this.swiping = bothAxes || looksLikeSwipe(step);
    return this.swiping;
  }
}

function looksLikeSwipe(step: WheelStep): boolean {
  if (step.deltaMode !== 0) return false;
  const moved = Math.abs(step.deltaY || step.deltaX);
  const notches = Math.abs(step.wheelDeltaY || step.wheelDeltaX || 0);
  if (!notches) return moved < SMALL;
  // on a Mac a trackpad reports exactly three times the pixels, also where that happens to be a notch
  return notches % NOTCH !== 0 || (notches === moved * 3 && moved < SMALL * 2);
}
