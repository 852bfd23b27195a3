/** Each page's own size. The browser keeps it for a document only, so it is set again for the next one. */
import { createSignal, type Listen } from '#core/signal.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { WindowIds } from '#desktop/chromium/windows/opener.ts'

export interface Zoom {
  readonly factor: number
  set(factor: number): Promise<void>
  /** The page shows a new document. */
  renew(): void
  readonly onChange: Listen<[factor: number]>
}

const same = (one: number, other: number) => Math.abs(one - other) < 0.005

export function createZoom(extension: Extension, ids: Promise<WindowIds>, first: number): Zoom {
  const changed = createSignal<[number]>()
  let factor = first
  let renewed = true
  let own: number | null = null

  async function apply() {
    const set = `async (tab, factor) => {
      await chrome.tabs.setZoomSettings(tab, { scope: 'per-tab' })
      await chrome.tabs.setZoom(tab, factor)
    }`
    try {
      const { tab } = await ids
      await extension.call(set, tab, factor)
    } catch {
      // The page closed, or went on to another document, which asks again.
    }
    renewed = false
  }
  void ids.then(
    ({ tab }) => {
      own = tab
    },
    () => {},
  )
  extension.onEvent((event, tab, seen) => {
    // While a document begins, the browser reports the size that it gives to all.
    if (event !== 'zoom' || renewed || tab !== own || same(factor, seen as number)) return
    factor = seen as number
    changed.tell(factor)
  })
  return {
    get factor() {
      return factor
    },
    async set(wanted) {
      if (same(wanted, factor)) return
      factor = wanted
      changed.tell(factor)
      await apply()
    },
    renew() {
      renewed = true
      void apply()
    },
    onChange: changed.on,
  }
}
