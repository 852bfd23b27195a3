/** Where a foreign page is, and how far: its address, title and history. */
import { type Clock, pause } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Frames } from '#desktop/chromium/pages/frames.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import { failureCode } from './failures.ts'
import { failureName } from './inPage.ts'

const patience = 2_000
/** Whoever leaves a page doesn't wait longer for its script to end. */
const leavePatience = 1_000
const historyPatience = 5_000
const historyRest = 50

export interface ProgressNeeds {
  session: Session
  clock: Clock
  frames: Frames
  ask(source: string, values: unknown[], patience: number): Promise<unknown>
}

export function followProgress({ session, clock, frames, ask }: ProgressNeeds) {
  const { targetId } = session.target!
  const changed = createSignal()
  const started = createSignal<[string]>()
  const navigated = createSignal<[url: string, sameDocument: boolean]>()
  const failed = createSignal<[{ url: string; code: number; name: string }]>()
  const state = { title: '', loading: false, back: false, forward: false }

  /** While one document takes the place of another, the browser refuses to tell. */
  async function askHistory() {
    for (let waited = 0; ; waited += historyRest) {
      try {
        return await session.send('Page.getNavigationHistory')
      } catch (error) {
        if (session.ended || waited >= historyPatience) throw error
      }
      await pause(clock, historyRest)
    }
  }

  async function readHistory() {
    const { currentIndex, entries } = await askHistory()
    const isPage = (index: number) => !!entries[index] && entries[index].url !== 'about:blank'
    state.back = isPage(currentIndex - 1)
    state.forward = isPage(currentIndex + 1)
    changed.tell()
  }

  function arrive(url: string, sameDocument: boolean) {
    navigated.tell(url, sameDocument)
    readHistory().catch(() => {})
  }

  /** Why the last page that was asked for didn't come. Of others only the page about the failure knows. */
  let asked = { url: '', failure: Promise.resolve('') }

  async function fail(url: string) {
    const known = asked.url === url ? await asked.failure : ''
    const name = known || String(await ask(failureName, [], patience).catch(() => '')) || 'ERR_FAILED'
    failed.tell({ url, name, code: failureCode(name) })
    readHistory().catch(() => {})
  }

  function rename(title: string) {
    if (title === state.title) return
    state.title = title
    changed.tell()
  }

  function setLoading(frameId: string, loading: boolean) {
    if (frameId !== targetId || state.loading === loading) return
    state.loading = loading
    changed.tell()
    // A document whose end never came, or that came back, doesn't tell its title itself.
    if (!loading) {
      ask('() => document.title', [], patience).then(
        (title) => rename(String(title)),
        () => {},
      )
    }
  }

  let leaving = 0
  /**
   * A script that never ends keeps every other document away, so it is ended first: later the browser passes nothing on to it.
   * False: the person has wanted something else meanwhile.
   */
  async function leave(): Promise<boolean> {
    const own = ++leaving
    await ask('() => {}', [], leavePatience).catch(() => {})
    return own === leaving
  }

  /** Why it couldn't. */
  async function navigate(url: string): Promise<string> {
    if (!(await leave())) return ''
    const { errorText = '' } = await session.send('Page.navigate', { url })
    return errorText.replace('net::', '')
  }

  session.on('Page.frameStartedLoading', ({ frameId }) => setLoading(frameId, true))
  session.on('Page.frameStoppedLoading', ({ frameId }) => setLoading(frameId, false))
  frames.onNavigationStart(({ main, url, sameDocument }) => {
    if (!main) return
    if (sameDocument) arrive(url, true)
    else started.tell(url)
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== targetId) return
    state.title = ''
    if (frame.unreachableUrl) void fail(frame.unreachableUrl)
    else arrive(frame.url, false)
  })

  return {
    state,
    rename,
    readHistory,
    async reload() {
      if (await leave()) session.tell('Page.reload')
    },
    stop() {
      leaving++
      session.tell('Page.stopLoading')
    },
    load(url: string) {
      const failure = navigate(url).catch(() => '')
      asked = { url, failure }
      // What was stopped on its way, or became a download, shows no page that says so.
      void failure.then((name) => {
        if (name === 'ERR_ABORTED') failed.tell({ url, name, code: -3 })
      })
    },
    async go(steps: number) {
      if (!(await leave())) return
      const { currentIndex, entries } = await askHistory()
      const entry = entries[currentIndex + steps]
      if (entry) session.tell('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
    changed: changed.tell,
    onChange: changed.on,
    onNavigationStart: started.on,
    onNavigated: navigated.on,
    onFailed: failed.on,
  }
}
