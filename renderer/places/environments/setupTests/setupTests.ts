/**
 * The setup tests of one environment: starts one, follows its log and lists the earlier ones. A start is written down before
 * it leaves. Whoever comes back after a reload finds the run that was started, and no second one begins.
 */
import { createStore } from 'zustand/vanilla'
import { type Clock, pause } from '#core/clock.ts'
import { asAccount, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { refreshPlaces } from '#renderer/foundation/cloud/stores.ts'
import { composerStore, draftScope, prepareDraft, rewritten, written } from '#renderer/foundation/kept/drafts.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  findSetupTest,
  listSetupTests,
  readSetupLog,
  type SetupLogPage,
  type SetupRun,
  startSetupTest,
} from './client.ts'

export interface SetupLog {
  /** Null until it has told something. */
  run: SetupLogPage['run'] | null
  pages: readonly SetupLogPage['lines'][]
  /** Why it doesn't go on. */
  problem: 'failed' | 'limit' | null
}

export interface SetupTestsState {
  isStarting: boolean
  /** Nobody knows yet what has come of a start. */
  isPending: boolean
  /** Why none has started. */
  problem: string | null
  log: SetupLog | null
  /** Null until they are read; 'failed' when they can't be. */
  runs: readonly SetupRun[] | 'failed' | null
}

const nothing: SetupTestsState = { isStarting: false, isPending: false, problem: null, log: null, runs: null }
const mostPages = 100
const idleMs = 500
const runningMs = 5000
const soonestMs = 750
const longestMs = 10_000

export function createSetupTests(api: PlatformHost, person: string, environment: string, clock: Clock) {
  const host = asAccount(api, person)
  const scope = draftScope(person, JSON.stringify(['setup test', environment]))
  /** What was asked for, and under which key. */
  const asked = composerStore(scope)
  const store = createStore<SetupTestsState>(() => nothing)
  const [beginStart, beginSearch, beginLog, beginList] = [latest(), latest(), latest(), latest()]
  const pendingKey = () => (asked.getState().text && asked.getState().operationKey) || null
  const forgetAsked = () => asked.setState((state) => rewritten(state, { text: '' }))

  async function list() {
    const isLatest = beginList()
    for (let isFirst = true; ; isFirst = false) {
      const runs = await listSetupTests(host, environment)
      if (!isLatest()) return
      if (runs || isFirst) store.setState({ runs: runs ?? 'failed' })
      const isRunning = runs ? runs.some(({ state }) => state === 'running') : !isFirst
      if (!isRunning) {
        if (!isFirst) void refreshPlaces()
        return
      }
      // It may have begun elsewhere: nobody tells when it ends.
      await pause(clock, runningMs)
      if (!isLatest()) return
    }
  }

  async function follow(id: string) {
    const isLatest = beginLog()
    let log: SetupLog = { run: null, pages: [], problem: null }
    const tell = (more: Partial<SetupLog>) => {
      log = { ...log, ...more }
      store.setState({ log })
    }
    tell({})
    for (let after = 0; log.pages.length < mostPages; ) {
      const page = await readSetupLog(host, environment, id, after)
      if (!isLatest()) return
      const isEmpty = page?.lines.length === 0
      if (!page || page.next < after || (page.next === after && !isEmpty)) return tell({ run: null, problem: 'failed' })
      after = page.next
      tell({ run: page.run, ...(!isEmpty && { pages: [...log.pages, page.lines] }) })
      if (!isEmpty) continue
      if (page.run.state !== 'running') {
        // How the next computer begins may be another thing by now.
        void refreshPlaces()
        void list()
        return
      }
      await pause(clock, idleMs)
      if (!isLatest()) return
    }
    tell({ problem: 'limit' })
  }

  function adopt(run: string) {
    beginStart()
    forgetAsked()
    store.setState({ isStarting: false, problem: null })
    void follow(run)
  }

  /** Asks for the run until the platform knows it. */
  async function search() {
    const isLatest = beginSearch()
    for (let restMs = soonestMs; ; restMs = Math.min(2 * restMs, longestMs)) {
      const key = pendingKey()
      if (!key) return
      const found = await findSetupTest(host, environment, key)
      if (!isLatest() || key !== pendingKey()) return
      if (found.kind === 'found') return adopt(found.run)
      await pause(clock, restMs)
      if (!isLatest()) return
    }
  }

  /** Answers why none has started. */
  async function send(body: string, isLatest: () => boolean): Promise<string | null> {
    // The same again as long as nobody knows what has come of it.
    if (!pendingKey()) asked.setState((state) => rewritten(state, { text: body }))
    const sent = await prepareDraft(scope, written(asked.getState()))
    if (!isLatest()) return null
    if (!sent) return translate('setup.start.storage')
    const told = await startSetupTest(host, environment, sent.text, sent.operationKey)
    if (!isLatest() || told.kind === 'unknown') return null
    if (told.kind === 'started') {
      adopt(told.run)
      return null
    }
    if (told.code !== 'environment_setup_test_running') {
      const found = await findSetupTest(host, environment, sent.operationKey)
      if (!isLatest()) return null
      if (found.kind === 'found') {
        adopt(found.run)
        return null
      }
      if (found.kind === 'missing') forgetAsked()
    }
    return told.message
  }

  return {
    ...{ store, list, follow },
    async start(body: string) {
      if (store.getState().isStarting) return
      const isLatest = beginStart()
      beginSearch()
      beginLog()
      store.setState({ isStarting: true, problem: null, log: null })
      const problem = await send(body, isLatest)
      if (!isLatest()) return
      store.setState({ isStarting: false, problem })
      void search()
    },
    /** Answers how to end it. */
    open() {
      const hear = () => {
        const isPending = pendingKey() !== null
        if (isPending === store.getState().isPending) return
        store.setState({ isPending })
        // It was there before: somebody has come back.
        if (isPending && !store.getState().isStarting) void search()
      }
      const off = asked.subscribe(hear)
      hear()
      void list()
      return () => {
        off()
        for (const begin of [beginStart, beginSearch, beginLog, beginList]) begin()
        store.setState({ isStarting: false, isPending: false })
      }
    },
  }
}

export type SetupTests = ReturnType<typeof createSetupTests>
