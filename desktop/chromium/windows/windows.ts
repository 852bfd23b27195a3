/** The host's windows: opening them, finding them, and what happens to them. */
import type { Clock } from '#core/clock.ts'
import { createSignal, type Listen, type Refusable } from '#core/signal.ts'
import type { Display } from '#core/x11/display.ts'
import { toBrowser } from '#desktop/chromium/addresses.ts'
import type { Parked } from '#desktop/chromium/bridge/parked.ts'
import { createPage, type HeldPage } from '#desktop/chromium/pages/page.ts'
import type { Running } from '#desktop/chromium/running.ts'
import type { ShellWindow, Windows } from '#desktop/shell.ts'
import { createPlacement } from './placement.ts'
import { catchPanel, type Panel } from './panels.ts'
import { createWindow } from './window.ts'

export interface HeldWindows {
  readonly windows: Windows
  readonly onAllClosed: Listen
  /** A page of the host was made and hasn't run yet. */
  readonly onPage: Listen<[held: HeldPage, window: ShellWindow]>
}

export interface WindowsNeeds {
  /** Throws while there is none. */
  running(): Running
  unsupported(what: string): 'unsupported'
  clock: Clock
  /** The display on which its windows are, if that is one that we can speak to. */
  display(): Promise<Display | null>
  parked: Parked
  firstScript(binding: string, secret: string, title: string): string
}

export function createWindows(needs: WindowsNeeds): HeldWindows {
  const { clock, parked } = needs
  // In the order of opening, as a Set keeps it; a window is in here from just before prepare until
  // its session has ended.
  const open = new Set<ShellWindow>()
  const opened = createSignal<[ShellWindow]>()
  const close = createSignal<[ShellWindow, Refusable]>()
  const allClosed = createSignal()
  const paged = createSignal<[HeldPage, ShellWindow]>()
  let made = 0

  const windows: Windows = {
    async open(options) {
      const { root, extension, opener, ground } = needs.running()
      await ground(options.background)
      let window: ShellWindow | null = null
      let panel: Panel | null = null
      let caught = async (): Promise<Panel | null> => null
      await opener.open({
        url: toBrowser(options.url),
        bounds: options.bounds,
        focus: options.focus ?? true,
        async begin() {
          if (options.kind !== 'panel') return
          const display = await needs.display()
          // Gives back a function, which is called only after opener.open has completed.
          if (display) caught = await catchPanel(display, clock, options.focus ?? true)
          else needs.unsupported('windows that float above others')
        },
        attached(session, ids) {
          // Counts up and never goes back, so an id isn't given out twice: after windows 1 and 2
          // are closed, the next is 3.
          const id = ++made
          const held = createPage({
            root,
            session,
            extension,
            clock,
            parked,
            id,
            url: options.url,
            zoom: options.zoom,
            // A function, since the page is made before its window: it gives null until the
            // assignment below.
            window: () => window,
            ids,
            firstScript: (binding, secret) => needs.firstScript(binding, secret, options.title),
          })
          const placement = createPlacement({
            root,
            extension,
            clock,
            ids,
            bounds: options.bounds,
            minimumSize: options.minimumSize,
            focused: options.focus ?? true,
            closed: () => session.ended,
          })
          const created = createWindow({
            id,
            held,
            placement,
            root,
            clock,
            options,
            // Read anew at each call: while prepare and the onOpened listeners run it is still
            // null, so a panel's hide answers 'unsupported' then.
            panel: () => panel,
            closing: close.tell,
          })
          window = created
          open.add(created)
          // Takes the window out first, so that the last one finds the set empty. With windows 1
          // and 2 open, closing 1 leaves one and tells nothing; closing 2 tells allClosed.
          created.onClosed(() => {
            open.delete(created)
            // When the browser dies, nobody closed them.
            if (!open.size && !root.ended) allClosed.tell()
          })
          // The order matters: whoever hears of pages comes first, then prepare, then the onOpened
          // listeners. The window is in the set by then, so prepare already finds it in all().
          paged.tell(held, created)
          options.prepare?.(created)
          opened.tell(created)
        },
      })
      // A panel that isn't found doesn't fail the opening; its window is then shown and focused
      // through its placement alone.
      panel = await caught().catch(() => null)
      // The window is there, however it stands.
      if (options.maximized) await window!.maximize().catch(() => {})
      return window!
    },
    // A copy, so a caller can close windows while going through it.
    all: () => [...open],
    get focused() {
      return [...open].find((window) => window.focused) ?? null
    },
    setProgress: () => needs.unsupported('progress at a window’s icon'),
    onOpened: opened.on,
    onClose: close.on,
  }
  return { windows, onAllClosed: allClosed.on, onPage: paged.on }
}
