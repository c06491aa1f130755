import type { Dispose } from '../../base/dispose';

/// Calls when an element comes into sight, and when it goes: what nobody sees is not worked out.
export function watchSight(element: HTMLElement, shown: () => void, gone?: () => void): Dispose {
  const observer = new IntersectionObserver((entries) => (entries.at(-1)!.isIntersecting ? shown() : gone?.()));
  observer.observe(element);
  return () => observer.disconnect();
}
