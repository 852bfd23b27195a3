/** Measures everything in one run and prints a table that grows as it goes, each figure beside its bound. */
import { virtualDisplay } from '../setup/display.mjs'
import { measureApplication } from './application.ts'
import { measureButtons } from './buttons.ts'
import { measureConversation } from './conversation.ts'
import type { Figure } from './figure.ts'
import { measureIdle } from './idle.ts'
import { measureLists } from './list.ts'
import { measureMarkdown } from './markdown.ts'
import { measureMenu } from './menu.ts'
import { measurePageBridge } from './pageBridge.ts'
import { measureBridge } from './shell.ts'
import { measureStart } from './start.ts'
import { measureTranscript } from './transcript.ts'
import { measureView } from './view.ts'

const display = await virtualDisplay()
const measures: (() => Promise<Figure[]>)[] = [
  () => measureStart(display.name),
  measureBridge,
  () => measureApplication(display.name),
  measurePageBridge,
  () => measureIdle(display.name, 1, { requests: 95, core: 0.5 }),
  () => measureIdle(display.name, 12, { requests: 1_100, core: 4 }),
  measureConversation,
  measureView,
  () => measureTranscript(display.name),
  measureMarkdown,
  measureButtons,
  measureLists,
  measureMenu,
]

let over = 0
for (const measure of measures) {
  for (const { what, value, most, unit } of await measure()) {
    const tooMuch = most !== null && value > most
    if (tooMuch) over++
    const measured = `${value.toFixed(value < 100 ? 2 : 0)} ${unit.padEnd(2)}`
    const bound = most === null ? '' : `  at most ${`${most} ${unit}`.trimEnd()}`
    console.log(`${what.padEnd(50)}${measured.padStart(10)}${bound}${tooMuch ? '  ← too much' : ''}`)
  }
}
process.exit(over ? 1 : 0)
