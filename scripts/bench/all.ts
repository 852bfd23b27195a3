/**
 * Measures in one run and prints a table that grows as it goes, each figure beside its bound. Given words, it runs only
 * the measures that have one of them in their name.
 */
import { virtualDisplay } from '../setup/display.mjs'
import { measureAgentScreen } from './agentScreen.ts'
import { measureApplication } from './application.ts'
import { measureButtons } from './buttons.ts'
import { measureChanges } from './changes.ts'
import { measureConnectors, measureQuietConnector } from './connectors.ts'
import { measureConversation } from './conversation.ts'
import { measureCreature } from './creature.ts'
import { measureEditor } from './editor.ts'
import type { Figure } from './figure.ts'
import { measureFileSearch } from './fileSearch.ts'
import { measureFinding } from './finding.ts'
import { measureFloating } from './floating.ts'
import { measureIdle, measureSignedIn } from './idle.ts'
import { measureLanguages } from './languages.ts'
import { measureLists } from './list.ts'
import { measureDrawings, measureMarkdown } from './markdown.ts'
import { measureMenu } from './menu.ts'
import { measureMissionOpening, measureMissionTyping, measureMissionWork } from './missions.ts'
import { measureModels } from './models.ts'
import { measureOcean } from './ocean.ts'
import { measurePageBridge } from './pageBridge.ts'
import { measurePluginPanel } from './pluginPanel.ts'
import { measureBridge } from './shell.ts'
import { measureArtifacts, measureProjectList } from './projects.ts'
import { measureQuietAccount } from './quietAccount.ts'
import { measureQuietReview } from './quietReview.ts'
import { measureReview } from './review.ts'
import { measureRoutines } from './routines.ts'
import { measurePlatform, measureSharedMessage, measureSharedOpening } from './sharing.ts'
import { measureSideBrowser } from './sideBrowser.ts'
import { measureStart } from './start.ts'
import { measureTerminal } from './terminal.ts'
import { measureTranscript } from './transcript.ts'
import { measureView } from './view.ts'

/**
 * The display comes first, since many entries of the table pass its name on. The table holds
 * functions, so nothing is measured while it is built. The words then choose from it, and the
 * chosen measures run one after another, their figures printed as soon as each is done. The exit
 * status is 1 if a word fits no name or a figure exceeds its bound, and otherwise 0.
 */
const display = await virtualDisplay()
/**
 * Words are looked for anywhere in a name: `idle` chooses `idle-one` and `idle-twelve`, and
 * `mission` chooses three. The order here is the order of the run, whatever the order of the
 * words.
 */
const measures: [name: string, measure: () => Promise<Figure[]>][] = [
  ['start', () => measureStart(display.name)],
  ['languages', () => measureLanguages(display.name)],
  ['shell', measureBridge],
  ['application', () => measureApplication(display.name)],
  ['page-bridge', measurePageBridge],
  ['idle-one', () => measureIdle(display.name, 1, { requests: 95, core: 0.5 })],
  ['idle-twelve', () => measureIdle(display.name, 12, { requests: 800, core: 4 })],
  ['routines', measureRoutines],
  ['conversation', measureConversation],
  ['view', measureView],
  ['transcript', () => measureTranscript(display.name)],
  ['markdown', measureMarkdown],
  ['drawings', measureDrawings],
  ['buttons', measureButtons],
  ['creature', measureCreature],
  ['ocean', () => measureOcean(display.name)],
  ['floating', () => measureFloating(display.name)],
  ['lists', measureLists],
  ['models', () => measureModels(display.name)],
  ['changes', measureChanges],
  ['review', () => measureReview(display.name)],
  ['quiet-review', () => measureQuietReview(display.name)],
  ['terminal', () => measureTerminal(display.name)],
  ['editor', () => measureEditor(display.name)],
  ['file-search', measureFileSearch],
  ['finding', () => measureFinding(display.name)],
  ['menu', measureMenu],
  ['side-browser', measureSideBrowser],
  ['agent-screen', () => measureAgentScreen(display.name)],
  ['connectors', measureConnectors],
  ['quiet-connector', () => measureQuietConnector(display.name)],
  ['mission-work', () => measureMissionWork(display.name)],
  ['mission-typing', () => measureMissionTyping(display.name)],
  ['mission-opening', () => measureMissionOpening(display.name)],
  ['project-list', () => measureProjectList(display.name)],
  ['artifacts', () => measureArtifacts(display.name)],
  ['quiet-account', () => measureQuietAccount(display.name)],
  ['plugin-panel', () => measurePluginPanel(display.name)],
  ['signed-in', measureSignedIn],
  ['shared-message', () => measureSharedMessage(display.name)],
  ['shared-opening', () => measureSharedOpening(display.name)],
  ['platform', measurePlatform],
]

const words = process.argv.slice(2)
/**
 * One word that fits nothing ends the run before anything is measured, even if the other words
 * fit. A slip is thus told at once and not after minutes.
 */
const unknown = words.find((word) => !measures.some(([name]) => name.includes(word)))
if (unknown) {
  console.error(`No measure is named "${unknown}". There are: ${measures.map(([name]) => name).join(', ')}.`)
  process.exit(1)
}
/**
 * Going through the measures and not through the words keeps one that several words fit from
 * running twice: `idle one` runs `idle-one` once.
 */
const chosen = measures.filter(([name]) => !words.length || words.some((word) => name.includes(word)))

let over = 0
// Measures must not overlap, as each would slow the others and spoil their figures.
for (const [, measure] of chosen) {
  for (const { what, value, most, unit } of await measure()) {
    // A figure without a bound is there to compare with and can't fail. One that equals its bound
    // still passes, which is how a bound of 0 can be kept.
    const tooMuch = most !== null && value > most
    if (tooMuch) over++
    // Below 100 two decimals are shown, above that none: 7.456 becomes 7.46, and 250.4 becomes
    // 250. Units of one character are padded to two, so that the numbers stay in line.
    const measured = `${value.toFixed(value < 100 ? 2 : 0)} ${unit.padEnd(2)}`
    // Trimmed because a unit may be empty, which would leave a space at the end.
    const bound = most === null ? '' : `  at most ${`${most} ${unit}`.trimEnd()}`
    console.log(`${what.padEnd(50)}${measured.padStart(10)}${bound}${tooMuch ? '  ← too much' : ''}`)
  }
}
// A figure over its bound doesn't stop the later measures; it shows in the status once the table
// is complete.
process.exit(over ? 1 : 0)
