/**
 * How large a page shows. The browser has one size for all pages of an application, and remembers it; each page hears
 * when it changes, whoever changed it.
 */
import { createSignal, type Listen } from '#core/signal.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { WindowIds } from '#desktop/chromium/windows/opener.ts'

export interface Zoom {
  readonly factor: number
  set(factor: number): Promise<void>
  readonly onChange: Listen<[factor: number]>
}

const same = (one: number, other: number) => Math.abs(one - other) < 0.005

/** A page hears of its new document before the browser has noted it, and until then refuses. */
const setZoom = `async (tab, factor) => {
  for (let tries = 1; ; tries++) {
    try {
      // Setting what is set already would still show the browser's word about it.
      if (Math.abs((await chrome.tabs.getZoom(tab)) - factor) < 0.005) return
      return await chrome.tabs.setZoom(tab, factor)
    } catch (error) {
      if (tries > 50) throw error
      await new Promise((done) => setTimeout(done, 5))
    }
  }
}`

export function createZoom(extension: Extension, ids: Promise<WindowIds>): Zoom {
  const changed = createSignal<[number]>()
  let factor = 1
  let own: number | null = null
  const early = new Map<unknown, number>()

  function saw(now: number) {
    if (same(now, factor)) return
    factor = now
    changed.tell(factor)
  }
  void ids.then(
    ({ tab }) => {
      own = tab
      saw(early.get(tab) ?? factor)
      early.clear()
    },
    () => {},
  )
  extension.onEvent((event, tab, seen) => {
    if (event !== 'zoom') return
    if (own === null) early.set(tab, seen as number)
    else if (tab === own) saw(seen as number)
  })
  return {
    get factor() {
      return factor
    },
    async set(wanted) {
      const { tab } = await ids
      if (same(wanted, factor)) return
      await extension.call(setZoom, tab, wanted)
      saw(wanted)
    },
    onChange: changed.on,
  }
}
