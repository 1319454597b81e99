import { readChart } from "./readChart.ts";
import { generateChart, isExact } from "./testing/generatedChart.ts";
import { recognize } from "./text/recognize.ts";
import { TextReader } from "./text/textReader.ts";

const FIRST_SEED = 50_000;
const CHARTS = 100;

export const figures = {
  "chart-reader": async () => {
    const reader = new TextReader(recognize);
    let exact = 0;
    for (let seed = FIRST_SEED; seed < FIRST_SEED + CHARTS; seed++) {
      const { picture, truth } = await generateChart(seed);
      if (isExact(readChart({ picture, title: truth.symbol }, reader).observation, truth)) exact++;
    }
    return { value: (exact / CHARTS) * 100, unit: "% read exactly", baseline: 95 };
  },
};
