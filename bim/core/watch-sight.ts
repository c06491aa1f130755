import type { Dispose } from '../../base/dispose';

/// Calls when an element comes into sight: what nobody sees is not worked out.
export function watchSight(element: HTMLElement, shown: () => void): Dispose {
  const observer = new IntersectionObserver(([entry]) => entry.isIntersecting && shown());
  observer.observe(element);
  return () => observer.disconnect();
}
