/// Finds the walls of a plan beside the page, which stays usable meanwhile.

import { findPlan, type PlanRequest } from './find-plan';

self.onmessage = ({ data }: MessageEvent<PlanRequest>) => self.postMessage(findPlan(data));
