/*
 * Turns the lines of an XY chart into a scaled model. Each body line goes to the first rule that
 * matches, and the rules' closures fill `chart` and `xRange`. Checks and category names come after
 * the last line, so an axis may follow the series it belongs to. A line that fits no rule, or a
 * limit exceeded, throws a `Refusal`.
 */
import { scaleChart } from '#renderer/content/mermaid/layout/chartScale.ts'
import type { ChartSeries, ChartSource, MermaidModel } from '#renderer/content/mermaid/model.ts'
import { Refusal, unreadable } from './refusal.ts'
import { type Rule, readLine } from './rules.ts'
import { unquoteLabel } from './source.ts'

const mostSeries = 16
const mostPoints = 200

const number = String.raw`[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?`
const range = `(${number}) ?--> ?(${number})`
/** Words without quotes begin with a letter, so that no number is taken for one. */
const title = String.raw`(?:("[^"]+"|[^\s"[\]\d.+-][^"[\]]*?)(?: |$|(?=\[)))?`
const pattern = (text: string) => new RegExp(`^${text}$`, 'i')
const isNumber = (text: string) => pattern(number).test(text) && Number.isFinite(Number(text))

export function parseXyChart(_header: string, body: readonly string[]): MermaidModel {
  const chart: ChartSource = { title: '', xLabel: '', yLabel: '', categories: [], range: null, series: [] }
  let xRange: [number, number] | null = null

  const rules: Rule[] = [
    [/^title (.+)$/i, (text = '') => void (chart.title = unquoteLabel(text))],
    [
      pattern(String.raw`x-axis ${title}(?:(\[.*\])|${range})?`),
      (words = '', list = '', from = '', to = '') => {
        // An axis line without a title keeps the label set by an earlier one.
        chart.xLabel = unquoteLabel(words) || chart.xLabel
        if (list) chart.categories = splitList(list.slice(1, -1))
        if (from) xRange = [Number(from), Number(to)]
      },
    ],
    [
      pattern(`y-axis ${title}(?:${range})?`),
      (words = '', from = '', to = '') => {
        chart.yLabel = unquoteLabel(words) || chart.yLabel
        // `isNumber('')` is false, so a line with only a title leaves an earlier range alone.
        if (isNumber(from) && isNumber(to) && Number(from) < Number(to)) chart.range = [Number(from), Number(to)]
      },
    ],
    [
      /^(bar|line) ?\[(.*)\]$/i,
      (type = '', list = '') => {
        // An empty part is no number either: `[1,,3]`, `[1,]` and `[]` are refused.
        const values = list.split(',').map((part) => part.trim())
        // One left out would move all that follow to another category.
        if (!values.every(isNumber)) throw unreadable(list)
        chart.series.push({ type: type.toLowerCase() as ChartSeries['type'], values: values.map(Number) })
      },
    ],
  ]
  for (const line of body) readLine(line, rules)
  if (chart.series.length === 0) throw new Refusal('XY chart requires at least one bar or line series')
  if (chart.series.length > mostSeries) throw new Refusal('XY chart exceeds maximum series limit')
  const points = Math.max(chart.categories.length, ...chart.series.map(({ values }) => values.length))
  if (points > mostPoints) throw new Refusal('XY chart exceeds maximum data point limit')
  // Only points beyond the given categories get a name, so that every value has one.
  for (let at = chart.categories.length; at < points; at++) chart.categories.push(positionName(at, points, xRange))
  return scaleChart(chart)
}

/**
 * Quoted parts are matched first, so their commas don't split: `"a, b", c` gives two categories.
 * Blank ones are dropped.
 */
const splitList = (list: string): string[] =>
  (list.match(/(?:"[^"]*"|[^,"]|")+/g) ?? []).map(unquoteLabel).filter(Boolean)

/** What stands under a point that has no category. */
function positionName(at: number, points: number, xRange: [number, number] | null): string {
  // With a single point, the division by `points - 1` below would be by zero.
  if (!xRange || points < 2) return `${at + 1}`
  // The ends of the range fall on the first and last point: 2019 to 2024 over six points gives
  // 2020 for `at` 1.
  const value = xRange[0] + ((xRange[1] - xRange[0]) * at) / (points - 1)
  return `${Math.round(value * 100) / 100}`
}
