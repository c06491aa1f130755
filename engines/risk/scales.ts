/// The scales that a new threat analysis starts from. The project owns its copy, so they are never translated.

import { methodOf, type Method } from './methods';

export interface Scales {
  categories: string[];
  impact: string[];
  feasibility: string[];
  matrix: number[][]; // the risk value, by impact and feasibility
  starter: boolean; // the project hasn't set its own yet
}

export function starterScales(): Scales {
  const impact = ['Negligible', 'Moderate', 'Major', 'Severe'];
  const feasibility = ['Very low', 'Low', 'Medium', 'High'];
  return {
    categories: ['Safety', 'Financial', 'Operational', 'Privacy'],
    impact,
    feasibility,
    matrix: impact.map((_, i) => feasibility.map((__, f) => Math.max(1, Math.min(5, i + f - 1)))),
    starter: true,
  };
}

export const fileMethod = (): Method => methodOf('file');
