/// Looks for ways beside the page.

import { routeAll } from '../../../engines/route';
import type { RouteAnswer, RouteRequest } from './route';

onmessage = ({ data }: MessageEvent<RouteRequest>) => {
  try {
    postMessage({ result: routeAll(data) } satisfies RouteAnswer);
  } catch (error) {
    // The failure goes as plain text, from which findRoutes makes the Error that it rejects with.
    postMessage({ error: error instanceof Error ? error.message : String(error) } satisfies RouteAnswer);
  }
};
