/** Opens the browser's windows, one after the other, and closes every window that nobody here asked for. */
import type { Protocol } from 'devtools-protocol'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Rectangle } from '#desktop/shell.ts'

export interface Opening {
  /** As the browser names it. */
  url: string
  bounds: Rectangle
  focus: boolean
  /** Its turn has come. */
  begin?(): Promise<unknown>
  /** Called while the new page is still held, before it has run anything. */
  attached(session: Session, ids: Promise<WindowIds>): void
}

/** What the extension calls the window and the page in it. */
export interface WindowIds {
  window: number
  tab: number
}

export interface Opener {
  open(opening: Opening): Promise<WindowIds>
  /** A window that a page tried to open; it is closed already. */
  readonly onUnasked: Listen<[target: Protocol.Target.TargetInfo]>
}

const patience = 15_000

const create = `async (url, { x, y, width, height }, focused) => {
  const place = { left: Math.round(x), top: Math.round(y), width: Math.round(width), height: Math.round(height) }
  const { id, tabs } = await chrome.windows.create({ url, type: 'popup', focused, ...place })
  const tab = tabs[0].id
  // The page is never put away to save memory.
  void chrome.tabs.update(tab, { autoDiscardable: false })
  return { window: id, tab }
}`

export function createOpener(root: Session, extension: Extension, clock: Clock): Opener {
  const unasked = createSignal<[Protocol.Target.TargetInfo]>()
  let expected: ((session: Session) => void) | null = null
  let turn: Promise<unknown> = Promise.resolve()

  root.onAttached((session) => {
    const { type, url, openerId, targetId } = session.target!
    if (type !== 'page') return
    const take = expected
    if (url.startsWith('devtools://')) session.tell('Runtime.runIfWaitingForDebugger')
    else if (take && !openerId) {
      expected = null
      try {
        take(session)
      } finally {
        session.tell('Runtime.runIfWaitingForDebugger')
      }
    } else {
      root.tell('Target.closeTarget', { targetId })
      unasked.tell(session.target!)
    }
  })

  async function openNow({ url, bounds, focus, begin, attached }: Opening) {
    await begin?.()
    let known: (ids: WindowIds) => void = () => {}
    let unknown: (error: Error) => void = () => {}
    const ids = new Promise<WindowIds>((done, failed) => {
      known = done
      unknown = failed
    })
    // Those who use the ids say themselves what a window that never came means to them.
    ids.catch(() => {})
    const came = new Promise<void>((done) => {
      expected = (session) => {
        attached(session, ids)
        done()
      }
    })
    try {
      const late = pause(clock, patience).then(() => {
        throw new Error('The browser opened no window.')
      })
      const made = Promise.all([extension.call(create, url, bounds, focus), came])
      const [found] = await Promise.race([made, late])
      known(found as WindowIds)
      return found as WindowIds
    } catch (error) {
      expected = null
      unknown(error as Error)
      throw error
    }
  }

  return {
    open(opening) {
      const opened = turn.then(() => openNow(opening))
      turn = opened.catch(() => {})
      return opened
    },
    onUnasked: unasked.on,
  }
}
