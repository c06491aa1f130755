/// Works out shadows and yield beside the page.

import { answer, type SolarAnswer, type SolarRequest } from './year';

onmessage = ({ data }: MessageEvent<SolarRequest>) => {
  try {
    postMessage({ result: answer(data) } satisfies SolarAnswer);
  } catch (error) {
    postMessage({ error: error instanceof Error ? error.message : String(error) } satisfies SolarAnswer);
  }
};
