/**
 * How large a page shows. The browser has one size for all pages of an application, and remembers it. A page that wants
 * another one is set apart; that lasts until its next document, and the browser shows a bubble about it. So the size that
 * the person chose last is the common one, and only pages that differ are set apart: with one window, none ever is.
 */
import type { Clock } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import { pageOrigin } from '#desktop/chromium/addresses.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { WindowIds } from '#desktop/chromium/windows/opener.ts'

export interface Zoom {
  readonly factor: number
  /** The page's size is never worth a failure: what can't be set now comes with the next document. */
  set(factor: number): Promise<void>
  readonly onChange: Listen<[factor: number]>
}

export interface ZoomNeeds {
  extension: Extension
  clock: Clock
  ids: Promise<WindowIds>
  /** What the page begins with. */
  factor: number
  /** The page shows a new document. */
  onDocument: Listen
  /** The page is gone. The extension lives on, and would keep all of it. */
  onEnded: Listen
}

/** The person has stopped turning the wheel. */
const restMs = 500

const same = (one: number, other: number) => Math.abs(one - other) < 0.005

/**
 * `chosen` makes it the common size; the other pages keep theirs. Who hears of a new document may be earlier than the
 * browser's own note of it, and until then the browser refuses.
 */
const setZoom = `async (tab, factor, chosen, pages) => {
  const { setZoomSettings, getZoom, query } = chrome.tabs
  const differs = async () => Math.abs((await getZoom(tab)) - factor) >= 0.005
  for (const end = performance.now() + 10_000; ; ) {
    try {
      if (chosen) {
        const others = (await query({ url: pages })).filter(({ id }) => id !== tab)
        await Promise.allSettled(others.map(({ id }) => setZoomSettings(id, { scope: 'per-tab' })))
        await setZoomSettings(tab, { scope: 'per-origin' })
      } else if (await differs()) await setZoomSettings(tab, { scope: 'per-tab' })
      if (await differs()) await chrome.tabs.setZoom(tab, factor)
      return
    } catch (error) {
      if (performance.now() > end || !(await chrome.tabs.get(tab).catch(() => null))) throw error
      await new Promise((done) => setTimeout(done, 5))
    }
  }
}`

export function createZoom({ extension, clock, ids, onDocument, onEnded, ...needs }: ZoomNeeds): Zoom {
  const changed = createSignal<[number]>()
  let { factor } = needs
  let own: number | null = null
  let turn = Promise.resolve()
  let busy = 0
  let apart = false
  let cancelRest = () => {}

  /** One after the other, so that the last wish is the one that stays. */
  function apply(chosen = false) {
    busy++
    turn = turn.then(async () => {
      try {
        const { tab } = await ids
        own = tab
        await extension.call(setZoom, tab, factor, chosen, `${pageOrigin}/*`)
      } catch {
        // The page is gone, or loads anew and asks again.
      }
      busy--
    })
    return turn
  }

  function saw(now: number) {
    if (same(now, factor)) return false
    factor = now
    changed.tell(factor)
    return true
  }

  onDocument(() => void apply())
  const unhear = extension.onEvent((event, tab, now, scope, before) => {
    if (event !== 'zoom' || tab !== own) return
    const wasApart = apart
    apart = scope === 'per-tab'
    // A new document has fallen back to the common size, or that has changed under a page that shared it.
    if (!apart && (wasApart || same(now as number, before as number))) return void apply()
    // While an order is under way, what is heard may be old; else the person turns the wheel.
    if (busy || !saw(now as number)) return
    cancelRest()
    cancelRest = clock.after(restMs, () => void apply(true))
  })
  onEnded(unhear)
  return {
    get factor() {
      return factor
    },
    async set(wanted) {
      if (saw(wanted)) await apply(true)
    },
    onChange: changed.on,
  }
}
