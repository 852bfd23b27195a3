/** Measures everything in one run and prints it as a table, each figure beside its bound. */
import { virtualDisplay } from '../setup/display.mjs'
import { measureApplication } from './application.ts'
import type { Figure } from './figure.ts'
import { measurePageBridge } from './pageBridge.ts'
import { measureBridge } from './shell.ts'
import { measureStart } from './start.ts'

const display = await virtualDisplay()
const figures: Figure[] = [
  ...(await measureStart(display.name)),
  ...(await measureBridge()),
  ...(await measureApplication(display.name)),
  ...(await measurePageBridge(10)),
]
display.end()

const width = Math.max(...figures.map(({ what }) => what.length))
const isOver = ({ value, most }: Figure) => most !== null && value > most
const amount = (value: number, unit: string) => `${value.toFixed(value < 100 ? 2 : 0)} ${unit}`.trimEnd().padStart(10)
for (const figure of figures) {
  const { what, value, most, unit } = figure
  const bound = Number.isNaN(most)
    ? ''
    : `  at most ${`${most} ${unit}`.trimEnd()}${isOver(figure) ? '  ← too much' : ''}`
  console.log(`${what.padEnd(width)}${amount(value, unit)}${bound}`)
}
process.exit(figures.some(isOver) ? 1 : 0)
