/** Looks for setups of other programs and takes them over, one at a time and always turned off. */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalSetupsCommand, SetupSourceView } from '#core/records/connectors.ts'
import { connectorProblemText } from '#renderer/apps/connectors/problems.ts'
import { reconnectMcpServer } from '#renderer/apps/connectors/reconnect.ts'
import { listMcpServers, listMcpTools, setMcpServerEnabled } from '#renderer/apps/connectors/requests.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  addProblemKey,
  type ExternalImportStep,
  readyRows,
  type SetupRow,
  setupRowKey,
  shownSources,
  withChosen,
} from './setups.ts'

/**
 * The state of one import, from the first look to a server that works. `steps` holds what happens
 * to single rows, while `busy` stands for work on the whole list. Adding or checking one row by
 * itself therefore doesn't set `busy`.
 */
export interface SetupsImport {
  /** Null until the first look has ended. */
  scanned: readonly SetupSourceView[] | null
  /** The last look has failed: nobody knows whether there is anything. */
  blocked: boolean
  /**
   * Picked by hand and kept apart from `scanned`, because each new look replaces that list whole.
   */
  chosen: readonly SetupSourceView[]
  /**
   * By `setupRowKey`. A row without an entry hasn't been begun, or its adding was refused.
   */
  steps: ReadonlyMap<string, ExternalImportStep>
  busy: 'scan' | 'choose' | 'all' | null
  status: string | null
  problem: string | null
}

/**
 * Before the first look has ended, null counts as an empty list, so chosen sources can already be
 * shown.
 */
export const sourcesOf = ({ chosen, scanned }: SetupsImport): SetupSourceView[] => shownSources(chosen, scanned ?? [])

export const isAdding = ({ steps }: SetupsImport): boolean => [...steps.values()].some(({ step }) => step === 'adding')

export function createSetupsImport(api: HostApi, onChanged: () => void) {
  const store = createStore<SetupsImport>(() => ({
    ...{ scanned: null, blocked: false, chosen: [], steps: new Map(), busy: null, status: null, problem: null },
  }))
  const { getState: now, setState: set } = store
  const begin = latest()
  // A call that throws becomes null. Callers thus tell three cases apart: no answer, a refusal and
  // a success.
  const ask = (command: ExternalSetupsCommand) => api.externalSetups(command).catch(() => null)

  function mark(row: SetupRow, step: ExternalImportStep | null) {
    // Copied, not changed in place: whoever selects `steps` from the store compares by identity
    // and would miss the change.
    const steps = new Map(now().steps)
    if (step) steps.set(setupRowKey(row), step)
    else steps.delete(setupRowKey(row))
    set({ steps })
  }

  // Looks may overlap, and only the newest may write its answer. After each await an older one
  // gives up before it touches the store.
  async function scan() {
    const isLatest = begin()
    // A look that starts during 'choose' or 'all' leaves their mark alone, and at its end it
    // clears only its own 'scan'.
    if (!now().busy) set({ busy: 'scan' })
    const answer = await ask({ command: 'scan' })
    if (!isLatest()) return
    // After a failed look the earlier list stays. If there was none, null turns into an empty
    // list, since null would mean that the first look is still running.
    if (answer?.ok && 'sources' in answer) set({ scanned: answer.sources, blocked: false })
    else set({ scanned: now().scanned ?? [], blocked: true })
    if (now().busy === 'scan') set({ busy: null })
  }

  async function choose() {
    set({ busy: 'choose', problem: null, status: null })
    const answer = await ask({ command: 'choose' })
    set({ busy: null })
    // Calling it off is no problem and shows nothing. No answer, another refusal or a success
    // without sources all count as unreadable.
    if (answer?.ok && 'sources' in answer) set({ chosen: withChosen(now().chosen, answer.sources) })
    else if (!answer || answer.ok || answer.problem !== 'cancelled') {
      set({ problem: translate('connectors.import.source.unreadable') })
    }
  }

  /** Answers what kept it from being added, or null. */
  async function take(row: SetupRow) {
    const { source, server } = row
    mark(row, { step: 'adding' })
    const answer = await ask({ command: 'add', source: source.id, name: server.name, hash: source.hash })
    if (answer?.ok && 'added' in answer) {
      const { savedAs, notes } = answer.added
      // Something still to be supplied leads to 'open'. With no such note the row can go straight
      // to 'check'.
      const lacksSomething = notes.some(({ code }) => code === 'token_needed' || code === 'sign_in')
      mark(row, { step: 'added', savedAs, follow: lacksSomething ? 'open' : 'check' })
      return null
    }
    // Without this the row would stay at 'adding' and `isAdding` would stay true.
    mark(row, null)
    const refusal = answer && !answer.ok ? answer : null
    // Only 'not_saved' may show its own detail. An empty detail falls through to the general text.
    const text = (refusal?.problem === 'not_saved' && refusal.detail) || translate(addProblemKey(refusal?.problem))
    set({ problem: text })
    return refusal?.problem ?? 'not_saved'
  }

  // Looks again after a success, and after 'changed' or 'conflict', where the list shown may be
  // out of date. Other refusals leave the list as it is.
  async function add(row: SetupRow) {
    set({ problem: null, status: null })
    const problem = await take(row)
    if (!problem) onChanged()
    if (!problem || problem === 'changed' || problem === 'conflict') await scan()
  }

  // Takes the rows as they were at the start, one after another, and a refusal doesn't stop the
  // rest. With three rows and one refused, `count` is 2, `onChanged` runs once, and the refusal's
  // text stays beside the status.
  async function addAllReady() {
    const rows = readyRows(sourcesOf(now()), now().steps)
    if (now().busy || rows.length === 0) return
    set({ busy: 'all', problem: null, status: null })
    let count = 0
    for (const row of rows) if ((await take(row)) === null) count += 1
    // Cleared before the closing `scan`, which marks itself as busy only when nothing else is.
    set({ busy: null })
    if (count > 0) {
      onChanged()
      set({ status: translate('connectors.import.all_done', { n: count }) })
    }
    await scan()
  }

  /** Turns one on that was taken over, and looks whether it connects. */
  async function check(row: SetupRow, savedAs: string) {
    mark(row, { step: 'checking', savedAs })
    mark(row, await tryOut(savedAs))
    onChanged()
  }

  // Each step needs the one before: the list gives the revision for turning it on, and only then
  // is it connected and its tools counted. Any step may end it early with the step to show.
  async function tryOut(savedAs: string): Promise<ExternalImportStep> {
    const failed = (detail: string | null): ExternalImportStep => ({ step: 'failed', savedAs, detail })
    const list = await listMcpServers(api)
    const answer = list && (await setMcpServerEnabled(api, savedAs, true, list.revision))
    if (!answer || !isDone(answer)) return failed(responseProblemText(answer))
    const { ok, connection, problem } = await reconnectMcpServer(api, savedAs)
    // Asked before `ok`, so that a server which merely wants a sign-in isn't shown as failed.
    if (connection?.auth_required) return { step: 'added', savedAs, follow: 'open' }
    if (!ok) return failed(problem && connectorProblemText(problem))
    // When the tools can't be listed the server still counts as working, with 0 tools.
    const tools = (await listMcpTools(api, false, savedAs))?.tools.filter(({ server }) => server === savedAs)
    return { step: 'working', savedAs, tools: tools?.length ?? 0 }
  }

  // `leave` takes a new turn without looking, so a look still under way finds itself outdated and
  // writes nothing.
  return { store, scan, choose, add, addAllReady, check, leave: () => void begin() }
}

export type SetupsImporter = ReturnType<typeof createSetupsImport>
