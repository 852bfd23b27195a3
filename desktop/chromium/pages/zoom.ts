/**
 * How large a page shows. Left alone, the browser keeps one size for all pages of an application; here each page has its
 * own. The browser forgets that with every new document, so each document is told anew.
 */
import { createSignal, type Listen } from '#core/signal.ts'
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
  ids: Promise<WindowIds>
  /** What the page begins with. */
  factor: number
  /** The page shows a new document. */
  onDocument: Listen
}

const same = (one: number, other: number) => Math.abs(one - other) < 0.005

/** Who hears of a new document may be earlier than the browser's own note of it; until then the browser refuses. */
const setZoom = `async (tab, factor) => {
  for (const end = Date.now() + 10_000; ; ) {
    try {
      await chrome.tabs.setZoomSettings(tab, { scope: 'per-tab' })
      // Setting what is set already would still show the browser's word about it.
      if (Math.abs((await chrome.tabs.getZoom(tab)) - factor) >= 0.005) await chrome.tabs.setZoom(tab, factor)
      return
    } catch (error) {
      if (Date.now() > end || !(await chrome.tabs.get(tab).catch(() => null))) throw error
      await new Promise((done) => setTimeout(done, 5))
    }
  }
}`

export function createZoom({ extension, ids, onDocument, ...needs }: ZoomNeeds): Zoom {
  const changed = createSignal<[number]>()
  let { factor } = needs
  let own: number | null = null
  let turn = Promise.resolve()
  let busy = 0

  /** One after the other, so that the last wish is the one that stays. */
  function apply() {
    busy++
    turn = turn.then(async () => {
      try {
        const { tab } = await ids
        own = tab
        await extension.call(setZoom, tab, factor)
      } catch {
        // The page is gone, or loads anew and asks again.
      }
      busy--
    })
    return turn
  }

  function saw(now: number) {
    if (same(now, factor)) return
    factor = now
    changed.tell(factor)
  }

  onDocument(() => void apply())
  extension.onEvent((event, tab, now, scope) => {
    if (event !== 'zoom' || tab !== own) return
    // A new document has fallen back to the size that all share. While an order is under way, what is heard may be old;
    // else the person turns the wheel.
    if (scope !== 'per-tab') void apply()
    else if (!busy) saw(now as number)
  })
  return {
    get factor() {
      return factor
    },
    async set(wanted) {
      if (same(wanted, factor)) return
      saw(wanted)
      await apply()
    },
    onChange: changed.on,
  }
}
