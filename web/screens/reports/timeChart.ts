/*
 * Draws horizontal bars over the 24 hours of a day with Chart.js, one row per label. The height
 * follows the number of labels, and the drawing itself is kept as a function in module state, so
 * that a change of theme can run it again with the same bars. Each run throws away the old chart
 * and canvas, reads the colours from the page's styles and builds both anew. The same times also
 * go into the canvas as a list of text.
 */
import {
  BarController,
  BarElement,
  CategoryScale,
  Chart,
  type ChartConfiguration,
  Legend,
  LinearScale,
  Tooltip,
} from "chart.js";
import { trunc } from "../../runtime/text.ts";
import { MILLISECONDS_IN_DAY, MILLISECONDS_IN_HOUR, timeOfDayText } from "../../runtime/time.ts";
import type { Bar, BarSet, Bars } from "./bars.ts";

Chart.register(BarController, BarElement, CategoryScale, Legend, LinearScale, Tooltip);

const LEAST_HEIGHT = 500;
const ROW_HEIGHT = 20;
/** The axes and the legend take so much. */
const FRAME_HEIGHT = 100;
/** A browser draws nothing on a canvas that is higher. */
const HIGHEST_CANVAS = 32_000;

interface Look {
  hasLegend: boolean;
  /** The times of a bar in words. */
  timesText: (from: number, to: number) => string;
}

let redraw = () => {};

// Colours on a canvas don't follow the style sheet, so a change of theme draws anew. The arrow
// looks `redraw` up at that moment and so reaches the chart drawn last.
new MutationObserver(() => redraw()).observe(document.documentElement, { attributeFilter: ["data-theme"] });

/** Draws the bars of one day below each other, on a canvas of their own each time. */
export function drawTimeChart(box: HTMLElement, bars: Bars, look: Look): void {
  // 10 labels would need 300 pixels and get 500; 50 labels get 1100.
  const height = Math.max(LEAST_HEIGHT, bars.labels.length * ROW_HEIGHT + FRAME_HEIGHT);
  // The canvas has devicePixelRatio times as many pixels as the box is high: at a ratio of 2 the
  // box stops at 16000.
  box.style.height = `${Math.min(height, HIGHEST_CANVAS / devicePixelRatio)}px`;
  redraw = () => {
    const old = box.querySelector("canvas");
    // Chart.js keeps a chart registered until it is destroyed, even when its canvas has left the
    // page.
    if (old) Chart.getChart(old)?.destroy();
    const canvas = document.createElement("canvas");
    canvas.append(inWords(bars, look));
    box.replaceChildren(canvas);
    new Chart(canvas, pullOptions(bars, look));
  };
  redraw();
}

function pullOptions(
  { labels, datasets, marks }: Bars,
  { hasLegend, timesText }: Look,
): ChartConfiguration<"bar", Bar[]> {
  const colours = getComputedStyle(document.documentElement);
  const [text, line] = [colours.getPropertyValue("--muted"), colours.getPropertyValue("--line")];
  const isDark = document.documentElement.dataset.theme === "dark";
  const hours = { min: 0, max: MILLISECONDS_IN_DAY, type: "linear" as const };
  const ticks = {
    color: text,
    maxRotation: 0,
    callback: (time: string | number) => timeOfDayText(Number(time)),
  };
  return {
    type: "bar",
    data: {
      labels,
      datasets: datasets.map((set) => ({
        ...set,
        ...(isDark && lighterBlue(set)),
        borderWidth: 1,
        borderSkipped: false,
        minBarLength: 2,
        maxBarThickness: 28,
      })),
    },
    options: {
      indexAxis: "y",
      animation: false,
      maintainAspectRatio: false,
      scales: {
        y: {
          stacked: true,
          grid: { color: line },
          ticks: {
            color: text,
            autoSkip: false,
            // On this axis Chart.js hands over the place of a label, not its text.
            callback(place) {
              return trunc(labels[Number(place)] ?? "", this.chart.width < 600 ? 14 : 40);
            },
          },
        },
        x: { ...hours, grid: { color: line }, ticks: { ...ticks, stepSize: MILLISECONDS_IN_HOUR } },
        schedule: {
          ...hours,
          axis: "x",
          position: "top",
          ticks,
          grid: { color: "rgba(171,171,171,1)", lineWidth: 1 },
          // Ticks stand only where `marks` has a time. The range is the same as that of `x`, so
          // the lines fit the bars.
          afterBuildTicks: (axis) => {
            axis.ticks = marks.map((value) => ({ value, major: true }));
          },
        },
      },
      plugins: {
        legend: { display: hasLegend, labels: { color: text } },
        tooltip: {
          callbacks: {
            label: ({ dataset, raw }) => `${dataset.label} : ${timesText(...(raw as NonNullable<Bar>))}`,
          },
        },
      },
    },
  };
}

/** On a dark page the blue of departures would hardly be seen. */
function lighterBlue({ backgroundColor, borderColor }: BarSet) {
  // This goes by the exact spelling: "rgba(0, 39, 168, 1)" becomes "rgba(110, 150, 255, 1)", and a
  // colour spelled otherwise stays as it is.
  const lighter = (colour: BarSet["borderColor"]) =>
    typeof colour === "string" ? colour.replace("0, 39, 168", "110, 150, 255") : colour;
  return { backgroundColor: lighter(backgroundColor), borderColor: lighter(borderColor) };
}

/** Tells the same to whoever can't see or point at the bars. */
function inWords({ labels, datasets }: Bars, { timesText }: Look): HTMLElement {
  const list = document.createElement("ul");
  for (const [place, label] of labels.entries()) {
    const item = document.createElement("li");
    // A set without a bar in this row adds nothing, not even its name.
    const bars = datasets.flatMap(({ label, data }) => {
      const bar = data[place];
      return bar ? `${label} : ${timesText(...bar)}` : [];
    });
    item.textContent = `${label}: ${bars.join(", ")}`;
    list.append(item);
  }
  return list;
}
