/*
 * Draws a chart of bars and lines as SVG, from a plot area, ticks and sizes that are worked out
 * beforehand. `drawXyChart` puts down the grid and axes first, then bars, then lines, and SVG
 * paints later elements over earlier ones, so lines stay visible across bars. `Bars` and `Line`
 * get the same chart and call `scales` for themselves, which keeps their points in step with the
 * grid and the names below.
 */
import type { ReactNode } from 'react'
import { axisLabelWidth } from '#renderer/content/mermaid/layout/chartScale.ts'
import type { Chart, ChartSeries } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'
import { Words } from './pieces.tsx'

/** What a value is as a height, and where the point of a category stands. */
function scales({ plot, yMin, yMax, categories }: Chart) {
  // A range of no height counts as 1, or the division in `heightOf` would be 0 / 0.
  const span = yMax - yMin || 1
  const band = plot.w / Math.max(1, categories.length)
  return {
    band,
    // SVG counts y downwards, so the share is taken off the bottom edge. Values beyond the range
    // are held at its ends: with 0 to 10, a 12 lies on the top edge like a 10.
    heightOf: (value: number) => plot.y + plot.h - ((Math.min(yMax, Math.max(yMin, value)) - yMin) / span) * plot.h,
    // Half a band further than its start: place 0 in a band of 50 stands 25 to the right of the
    // plot's edge.
    placeOf: (at: number) => plot.x + band * (at + 0.5),
  }
}

interface SeriesProps {
  chart: Chart
  series: ChartSeries
  /** Among those of its type. */
  at: number
}

export function drawXyChart(chart: Chart): ReactNode {
  const { plot, width, height, title, xLabel, yLabel, yTicks, categories, series } = chart
  const { band, heightOf, placeOf } = scales(chart)
  // Shows one name in so many, so that neighbours don't run together. A longest name of 10 needs
  // 10 * 6.4 + 2 = 66, which in bands of 40 gives 2: every other name.
  const every = Math.ceil((axisLabelWidth(categories) - 8) / band)
  const [bars, lines] = [series.filter(({ type }) => type === 'bar'), series.filter(({ type }) => type === 'line')]
  const bottom = plot.y + plot.h
  // The y title is turned around the very point where it is written, so it stays centred beside
  // the plot.
  const middle = plot.y + plot.h / 2
  return (
    <>
      {title && (
        <Words x={width / 2} y={24} as={styles.chartTitle}>
          {title}
        </Words>
      )}
      {yTicks.map((tick) => (
        <g key={tick}>
          <path d={`M ${plot.x} ${heightOf(tick)} h ${plot.w}`} className={styles.gridLine} />
          <Words x={plot.x - 8} y={heightOf(tick)} as={styles.axisLabel} from="end" isCentral>
            {tick}
          </Words>
        </g>
      ))}
      <path d={`M ${plot.x} ${plot.y} V ${bottom} h ${plot.w}`} className={styles.axisLine} />
      {bars.map((each, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <Bars key={at} chart={chart} series={each} at={at} count={bars.length} />
      ))}
      {lines.map((each, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <Line key={at} chart={chart} series={each} at={at} />
      ))}
      {categories.map((category, at) =>
        at % every === 0 ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change
          <Words key={at} x={placeOf(at)} y={bottom + 18} as={styles.axisLabel}>
            {category}
          </Words>
        ) : null,
      )}
      {xLabel && (
        <Words x={plot.x + plot.w / 2} y={height - 10} as={styles.axisTitle}>
          {xLabel}
        </Words>
      )}
      {yLabel && (
        <g transform={`rotate(-90 16 ${middle})`}>
          <Words x={16} y={middle} as={styles.axisTitle}>
            {yLabel}
          </Words>
        </g>
      )}
    </>
  )
}

/**
 * A point beyond the named categories goes by its number, counted from 1: the third one reads "3:
 * 7".
 */
const valueTitle = ({ categories }: Chart, at: number, value: number): string => `${categories[at] ?? at + 1}: ${value}`

function Bars({ chart, series, at, count }: SeriesProps & { count: number }): ReactNode {
  const { band, heightOf, placeOf } = scales(chart)
  // The bars of one category share 68% of its band, but no more than 44 each. Two series in a band
  // of 100 get 68, so each bar is 34 - 3 = 31 wide and the second begins 34 after the first.
  const group = Math.min(0.68 * band, 44 * count)
  const width = Math.max(8, group / count - 3)
  // `heightOf` holds 0 within the range, so where the axis runs from 5 to 10 bars rise from the
  // bottom edge. Bars of negative values hang down from here, and a bar of 0 still shows, 2 high.
  const base = heightOf(0)
  return series.values.map((value, place) => (
    <rect
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      key={place}
      x={placeOf(place) - group / 2 + at * (width + 3)}
      y={Math.min(base, heightOf(value))}
      width={width}
      height={Math.max(2, Math.abs(base - heightOf(value)))}
      rx={4}
      className={at % 2 === 0 ? styles.barPrimary : styles.barSecondary}
    >
      <title>{valueTitle(chart, place, value)}</title>
    </rect>
  ))
}

function Line({ chart, series, at }: SeriesProps): ReactNode {
  const { heightOf, placeOf } = scales(chart)
  const points = series.values.map((value, place) => `${placeOf(place)} ${heightOf(value)}`)
  const [line, dot] =
    at % 2 === 0 ? [styles.linePrimary, styles.dotPrimary] : [styles.lineSecondary, styles.dotSecondary]
  return (
    <>
      <path d={`M ${points.join(' L ')}`} className={line} />
      {series.values.map((value, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <circle key={place} cx={placeOf(place)} cy={heightOf(value)} r={3.6} className={dot}>
          <title>{valueTitle(chart, place, value)}</title>
        </circle>
      ))}
    </>
  )
}
