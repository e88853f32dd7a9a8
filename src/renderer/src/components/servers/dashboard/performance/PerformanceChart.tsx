/*
 * Draws processor and memory samples as two smoothed, filled lines in one SVG, sharing a
 * horizontal axis but each with its own vertical range. The outer component measures its own
 * width, and the inner one is drawn once that width is above zero, deriving its coordinates from
 * it on each render. Moving the pointer stores an index into the samples, from which the marker
 * line, the dots and the floating box are drawn.
 */
import { type PointerEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { axisRange, type PerformanceSample } from './samples';

const HEIGHT = 260;
/**
 * The side margins hold the axis labels, percent on the left and the longer megabyte values on the
 * right; the bottom one holds the times.
 */
const MARGIN = { top: 12, right: 56, bottom: 26, left: 44 };
/**
 * Five ticks make four intervals, which is why positions and values are divided by the length
 * minus one.
 */
const TICKS = [0, 1, 2, 3, 4];
/** The width of a time label below the chart. */
const TIME_WIDTH = 90;

const CPU = 'var(--accent)';
/** A hue far from the accent colour that does not look like a status colour. */
const MEMORY = 'oklch(from var(--accent) l c calc(h + 110))';

/** The chart's times are in US English in every language. */
const CLOCK = { hour: '2-digit', minute: '2-digit', second: '2-digit', hourCycle: 'h23' } as const;
const formatTime = (timestamp: number) => new Intl.DateTimeFormat('en-US', CLOCK).format(timestamp);
const formatDateAndTime = (timestamp: number) =>
  new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', ...CLOCK }).format(timestamp);

type Point = readonly [x: number, y: number];

/**
 * A smooth line that never overshoots its points: flat at turning points, else with the smaller slope of both
 * sides.
 */
function smoothLine(points: readonly Point[]): string {
  // Entry n is the slope between points n and n + 1. As slice(1) shifts the indexes by one,
  // points[place] is the point before the current one.
  const slopes = points.slice(1).map(([x, y], place) => {
    const [fromX, fromY] = points[place] ?? [x, y];
    return (y - fromY) / (x - fromX);
  });
  const tangent = (place: number) => {
    // The first and last points have a slope on one side only, which then serves for both; a
    // single point gets 0.
    const [before = 0, after = 0] = [slopes[place - 1] ?? slopes[place], slopes[place] ?? slopes[place - 1]];
    // Slopes 2 and 0.5 give 0.5, while 2 and -1 have a negative product and give 0, so a peak
    // stays flat instead of bulging above its point.
    return before * after <= 0 ? 0 : Math.sign(before) * Math.min(Math.abs(before), Math.abs(after));
  };
  return points
    .map(([x, y], place) => {
      const before = points[place - 1];
      if (!before) return `M${x},${y}`;
      // Each segment is a cubic Bézier curve with its control points a third of the way in from
      // either end, moved along the tangents. From 0,0 to 30,30 with slope 1 at both ends, they
      // are 10,10 and 20,20, which is a straight line.
      const third = (x - before[0]) / 3;
      const control1 = `${before[0] + third},${before[1] + tangent(place - 1) * third}`;
      return `C${control1} ${x - third},${y - tangent(place) * third} ${x},${y}`;
    })
    .join('');
}

/**
 * The width is 0 until the observer reports for the first time, and follows every later change in
 * size.
 */
function useWidth() {
  const element = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  // With no dependencies this runs once after mounting, so the element that gets the ref must be
  // present from the first render.
  useLayoutEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => setWidth(entry?.contentRect.width ?? 0));
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return { element, width };
}

/** Processor and memory usage over time, each with its own axis. */
export function PerformanceChart({ samples }: { readonly samples: readonly PerformanceSample[] }) {
  const { element, width } = useWidth();
  // The div is rendered even at width 0, because the observer needs it to measure anything.
  return <div ref={element}>{width > 0 && <Chart samples={samples} width={width} />}</div>;
}

interface ChartProps {
  readonly samples: readonly PerformanceSample[];
  readonly width: number;
}

function Chart({ samples, width }: ChartProps) {
  const { t } = useTranslation('dashboard');
  // This is an index, not a time: while the pointer rests and old samples drop out, the marker
  // keeps its place and shows a newer sample.
  const [pointed, setPointed] = useState<number>();
  // Gradient ids apply to the whole page, so this prefix keeps two charts from using each other's
  // fills.
  const fill = useId();

  // The order matters: the tick labels read entry 0 for the percentages on the left and entry 1
  // for the megabytes on the right.
  const series = [
    {
      id: 'cpu',
      label: t('performanceGraphs.cpuUsage'),
      colour: CPU,
      range: axisRange(
        samples.map(({ cpu }) => cpu),
        0.4,
      ),
      read: ({ cpu }: PerformanceSample) => cpu,
      format: (value: number) => `${value.toFixed(1)}%`,
    },
    {
      id: 'memory',
      label: t('performanceGraphs.ramUsage'),
      colour: MEMORY,
      range: axisRange(
        samples.map(({ memory }) => memory),
        0.3,
      ),
      read: ({ memory }: PerformanceSample) => memory,
      format: (value: number) => `${Math.round(value)} MB`,
    },
  ] as const;

  // A very narrow chart would put the right edge left of the left one: a width of 80 gives 24,
  // which is raised to 44.
  const right = Math.max(MARGIN.left, width - MARGIN.right);
  const bottom = HEIGHT - MARGIN.bottom;
  // At least 1, so that a single sample does not lead to a division by zero in xOf.
  const last = Math.max(1, samples.length - 1);
  // Samples are spaced evenly by index, not by timestamp, so a pause in the measurements is not
  // visible as a gap.
  const xOf = (place: number) => MARGIN.left + ((right - MARGIN.left) * place) / last;
  // SVG coordinates grow downwards, so the low limit lies at 234 and the high one at 12. Equal
  // limits are divided by 1 instead of 0.
  const yOf = (value: number, [low, high]: readonly [number, number]) =>
    bottom - ((bottom - MARGIN.top) * (value - low)) / (high - low || 1);
  const tickOf = ([low, high]: readonly [number, number], tick: number) =>
    low + ((high - low) * tick) / (TICKS.length - 1);

  // Leaves enough samples between two labels for each to have its 90 pixels. With 61 samples on
  // 600 pixels, 60 * 90 / 600 gives 9, so places 0, 9, 18 and so on up to 54 are labelled.
  const timeStep = Math.ceil((last * TIME_WIDTH) / (right - MARGIN.left || 1));
  const timePlaces = samples.map((_, place) => place).filter((place) => place % timeStep === 0);

  // Reverses xOf and rounds to the nearest sample. The result is clamped because the pointer may
  // also be over the margins, outside the lines.
  const point = ({ clientX, currentTarget }: PointerEvent) => {
    const x = clientX - currentTarget.getBoundingClientRect().left;
    const place = Math.round(((x - MARGIN.left) / (right - MARGIN.left)) * last);
    setPointed(Math.min(last, Math.max(0, place)));
  };
  // The list may have become shorter since the pointer moved; the sample is then undefined and the
  // marker and box are hidden.
  const pointedSample = pointed === undefined ? undefined : samples[pointed];

  return (
    <div className="relative">
      <svg
        role="img"
        aria-label={t('performanceGraphs.graphTitle')}
        width={width}
        height={HEIGHT}
        onPointerMove={point}
        onPointerLeave={() => setPointed(undefined)}
        className="block text-xs"
      >
        {TICKS.map((tick) => {
          // Depends on the tick alone, not on a range, so one grid line fits the labels of both
          // axes.
          const y = bottom - ((bottom - MARGIN.top) * tick) / (TICKS.length - 1);
          return (
            <g key={tick} className="fill-muted">
              <line x1={MARGIN.left} x2={right} y1={y} y2={y} className="stroke-line" />
              <text x={MARGIN.left - 8} y={y} dominantBaseline="middle" textAnchor="end">
                {Number(tickOf(series[0].range, tick).toFixed(1))}%
              </text>
              <text x={right + 8} y={y} dominantBaseline="middle">
                {Math.round(tickOf(series[1].range, tick))}MB
              </text>
            </g>
          );
        })}
        {timePlaces.map((place) => (
          <text
            key={place}
            x={xOf(place)}
            y={HEIGHT - 6}
            textAnchor={place === 0 ? 'start' : place === last ? 'end' : 'middle'}
            className="fill-muted"
          >
            {formatTime(samples[place]?.timestamp ?? 0)}
          </text>
        ))}
        {series.map(({ id, colour, range, read }) => {
          // The same path is used twice: as the stroke, and extended down to the bottom edge and
          // back to the first x to enclose the filled area.
          const line = smoothLine(samples.map((sample, place) => [xOf(place), yOf(read(sample), range)]));
          return (
            <g key={id}>
              <linearGradient id={`${fill}${id}`} x1="0" x2="0" y1="0" y2="1">
                <stop offset="0" stopColor={colour} stopOpacity="0.25" />
                <stop offset="1" stopColor={colour} stopOpacity="0" />
              </linearGradient>
              <path d={`${line}V${bottom}H${xOf(0)}Z`} fill={`url(#${fill}${id})`} />
              <path d={line} fill="none" stroke={colour} strokeWidth="1.5" />
            </g>
          );
        })}
        {pointed !== undefined && pointedSample && (
          <g>
            <line
              x1={xOf(pointed)}
              x2={xOf(pointed)}
              y1={MARGIN.top}
              y2={bottom}
              className="stroke-line-strong"
            />
            {series.map(({ id, colour, range, read }) => (
              <circle key={id} cx={xOf(pointed)} cy={yOf(read(pointedSample), range)} r="3" fill={colour} />
            ))}
          </g>
        )}
      </svg>
      {pointed !== undefined && pointedSample && (
        <div
          className="pointer-events-none absolute top-2 rounded-lg border border-line-strong bg-raised px-2.5 py-1.5 text-xs shadow-card"
          style={pointed > last / 2 ? { right: width - xOf(pointed) + 12 } : { left: xOf(pointed) + 12 }}
        >
          <p className="font-medium">{formatDateAndTime(pointedSample.timestamp)}</p>
          {series.map(({ id, label, colour, read, format }) => (
            <p key={id} className="flex items-center gap-1.5">
              <Swatch colour={colour} />
              <span className="flex-1 pr-4 text-muted">{label}</span>
              {format(read(pointedSample))}
            </p>
          ))}
        </div>
      )}
      <ul className="mt-2 flex justify-center gap-5 text-xs text-muted">
        {series.map(({ id, label, colour }) => (
          <li key={id} className="flex items-center gap-1.5">
            <Swatch colour={colour} />
            {label}
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Without the forced-color class, a high contrast mode could replace the background, and the
 * legend would no longer match the lines.
 */
const Swatch = ({ colour }: { readonly colour: string }) => (
  <span aria-hidden className="size-2 rounded-sm forced-color-adjust-none" style={{ background: colour }} />
);
