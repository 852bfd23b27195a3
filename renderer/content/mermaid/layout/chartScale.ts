import type { Chart, ChartSource } from '#renderer/content/mermaid/model.ts'
import { longest } from './textSize.ts'
import { Refusal } from '#renderer/content/mermaid/parse/refusal.ts'

const outOfBounds = 'XY chart range is out of displayable bounds'

const refuseUnless = (isFine: boolean) => {
  if (!isFine) throw new Refusal(outOfBounds)
}

/** So many points have each its name below them; among more, some are left out. */
const mostNamed = 24

export const axisLabelWidth = (labels: readonly string[]): number => longest(labels) * 6.4 + 10

/** What the y axis runs from and to, in four steps, and where the chart lies. */
export function scaleChart({ range, ...chart }: ChartSource): Chart {
  const values = chart.series.flatMap((series) => series.values)
  const high = Math.max(...values)
  const bottom = range ? range[0] : Math.min(0, ...values)
  let top = range
    ? range[1]
    : high === bottom
      ? bottom + 10
      : high > 0 && Number.isFinite(high * 1.12)
        ? high * 1.12
        : Math.max(0, high)
  refuseUnless(Number.isFinite(bottom) && Number.isFinite(top))
  if (top <= bottom) top = bottom + 10
  const step = (top - bottom) / 4
  refuseUnless(Number.isFinite(step) && step > 0)

  // Two decimals, or as many as tell the steps of small numbers apart.
  const fine = 10 ** Math.max(2, 1 - Math.floor(Math.log10(step)))
  const yTicks = [0, 1, 2, 3, 4].map((at) => {
    const tick = at === 4 ? top : bottom + at * step
    return Math.abs(tick) < 1e12 ? Math.round(tick * fine) / fine : Number(tick.toPrecision(12))
  })
  refuseUnless(yTicks.every(Number.isFinite))

  const points = chart.categories.length
  const named = points > mostNamed ? 0 : 92 + points * Math.min(160, axisLabelWidth(chart.categories))
  const width = Math.max(440, Math.min(760, 120 + points * 64), Math.ceil(named))
  const height = chart.title ? 310 : 280
  const y = chart.title ? 46 : 24
  const x = Math.max(54, Math.ceil(axisLabelWidth(yTicks.map(String)) + 4)) + (chart.yLabel ? 14 : 0)
  const plot = {
    x,
    y,
    w: width - x - 24,
    h: height - y - (chart.xLabel ? 56 : 38),
  }
  return { kind: 'xychart', ...chart, yMin: yTicks[0]!, yMax: yTicks[4]!, yTicks, width, height, plot }
}
