import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { LayerSays, Look, ShownMenu } from '#core/drawn/messages.ts'
import type { Off } from '#core/signal.ts'
import type { Inside } from '#desktop/chromium/inside.ts'
import type { Page, ShellWindow } from '#desktop/shell.ts'

/** What the page's own look says; null while a page shows none or answers nothing. */
export type PageLook = Partial<Look> | null

export type Layers = ReturnType<typeof createLayers>

/** Draws over application pages: the veil of a window that waits for a dialog, and menus. */
export function createLayers(inside: Inside, documents: string) {
  let script: Promise<string> | undefined
  let last = 0
  const veiled = new Map<ShellWindow, Map<number, () => void>>()
  const listening = new WeakMap<Page, Map<number, (said: LayerSays) => void>>()

  async function call(page: Page, what: 'veil' | 'unveil' | 'menu' | 'look', value: unknown) {
    script ??= readFile(join(documents, 'layer.js'), 'utf8')
    // The script stays in the page's apart world: what was drawn must be found again to take it away.
    const source = `(say, what, value) => {
      globalThis.drawn ??= (() => { ${await script}; return layer })()
      return globalThis.drawn[what](say, value)
    }`
    return inside.apart(page).call(source, what, value)
  }

  function hear(page: Page, id: number, heard: (said: LayerSays) => void): Off {
    let hearers = listening.get(page)
    if (!hearers) {
      hearers = new Map()
      listening.set(page, hearers)
      const all = hearers
      inside.apart(page).onMessage((message) => {
        const said = message as LayerSays
        all.get(said.id)?.(said)
      })
    }
    hearers.set(id, heard)
    return () => void hearers.delete(id)
  }

  return {
    /**
     * The window's page takes no more input until `off`. A page that hangs or has crashed can't be drawn on and keeps
     * nobody waiting.
     */
    veil(window: ShellWindow, touched: () => void): { look: Promise<PageLook>; off: Off } {
      const id = ++last
      const { page } = window
      const draw = () =>
        call(page, 'veil', id).then(
          (look) => look as PageLook,
          () => null,
        )
      const all = veiled.get(window) ?? new Map()
      veiled.set(window, all.set(id, touched))
      const offs = [
        hear(page, id, (said) => said.kind === 'touched' && touched()),
        // A new document has no veil.
        page.onLoaded(() => void draw()),
      ]
      return {
        look: draw(),
        off() {
          for (const off of offs) off()
          all.delete(id)
          if (!all.size) veiled.delete(window)
          call(page, 'unveil', id).catch(() => {})
        },
      }
    },

    /** Whether the window waits for a dialog. */
    waits: (window: ShellWindow) => veiled.has(window),

    /** Shows a menu and answers the place of the chosen item, or null. */
    async menu(page: Page, menu: Omit<ShownMenu, 'id'>): Promise<string | null> {
      const id = ++last
      return new Promise((done) => {
        const end = (at: string | null) => {
          for (const off of offs) off()
          done(at)
        }
        const offs = [
          hear(page, id, (said) => end(said.kind === 'chosen' ? said.at : null)),
          page.onLoaded(() => end(null)),
          page.onClosed(() => end(null)),
        ]
        call(page, 'menu', { ...menu, id } satisfies ShownMenu).catch(() => end(null))
      })
    },

    look: (page: Page) =>
      call(page, 'look', null).then(
        (look) => look as PageLook,
        () => null,
      ),
  }
}
