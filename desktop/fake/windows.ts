/*
 * Plays the windows of a desktop, each with its own page, and lets a test act as the person or the
 * window system. Openings queue up and run one at a time; an opened window is registered and
 * announced before its page begins. What the host orders goes through the clock and reaches the
 * state a moment later, while a test's change applies at once; both end in the same function,
 * which tells the listeners what differs.
 */
import { createRefusable, createSignal, type Refusable } from '#core/signal.ts'
import type { Rectangle, ShellWindow, Unsupported, WindowOptions, Windows } from '#desktop/shell.ts'
import { type SleepingClock, soon } from './clock.ts'
import { createFocus } from './focus.ts'
import { createFakePage, type FakePage, loadingMs, type PageNeeds } from './page.ts'

const paintingMs = 10
const paintingLimitMs = 2_000

/** What a person sees of a window, beside what the window itself tells. */
export interface WindowLook {
  readonly title: string
  readonly background: string
  readonly kind: 'ordinary' | 'panel'
  readonly minimumSize: { width: number; height: number } | null
}

interface OpenWindow {
  readonly window: ShellWindow
  readonly page: ReturnType<typeof createFakePage>
  readonly look: { -readonly [Key in keyof WindowLook]: WindowLook[Key] }
  /** The person's close button. */
  pressClose(): Promise<void>
  close(): void
  change(state: Partial<State>): void
}

interface State {
  bounds: Rectangle
  maximized: boolean
  minimized: boolean
  visible: boolean
}

export interface WindowsNeeds extends Pick<PageNeeds, 'bridge' | 'network' | 'script' | 'uniqueId'> {
  clock: SleepingClock
  ready(): boolean
  unsupported(what: 'hide'): Unsupported | null
  allClosed(): void
}

export function createFakeWindows(needs: WindowsNeeds) {
  const open: OpenWindow[] = []
  // Keeps closed windows too, unlike open, so a test can still ask for the page or look of one
  // that is gone.
  const known = new Map<ShellWindow, OpenWindow>()
  const opened = createSignal<[ShellWindow]>()
  const onClose = createSignal<[ShellWindow, Refusable]>()
  const focus = createFocus()
  let made = 0
  let progress: number | null = null
  let turn: Promise<unknown> = Promise.resolve()

  function create(options: WindowOptions): OpenWindow {
    const id = ++made
    const state: State = {
      bounds: { ...options.bounds },
      maximized: false,
      minimized: false,
      visible: true,
    }
    let closed = false
    let pressed = false
    const painted = createSignal()
    const onBounds = createSignal()
    const onState = createSignal()
    const onOwnClose = createSignal<[Refusable]>()
    const onClosed = createSignal()

    // Page and window need each other, so the page gets a function: window isn't initialised yet
    // on this line, and calling the function during createFakePage would throw.
    const page = createFakePage({ ...needs, id, url: options.url, zoom: options.zoom ?? 1, window: () => window })
    const look = {
      title: options.title,
      background: options.background,
      kind: options.kind ?? ('ordinary' as const),
      minimumSize: options.minimumSize ?? null,
    }

    // What onState last told: maximized, minimized, visible. The comparison is with this, not with
    // the state just before, because show and hide set visible before their order reaches change.
    let shown = 'false false true'
    function change(to: Partial<State>) {
      if (closed) return
      const { bounds } = state
      const put = state.maximized || state.minimized
      Object.assign(state, to)
      const { width, height } = look.minimumSize ?? { width: 0, height: 0 }
      // With a minimum of 400 by 300, bounds of 320 by 500 become 400 by 500.
      state.bounds.width = Math.max(state.bounds.width, width)
      state.bounds.height = Math.max(state.bounds.height, height)
      const { maximized, minimized, visible } = state
      const now = `${maximized} ${minimized} ${visible}`
      if (now !== shown) onState.tell()
      shown = now
      // One that comes back tells where it stands, too.
      if ((put && !maximized && !minimized) || !isEqual(bounds, state.bounds)) onBounds.tell()
      if (minimized || !visible) focus.leave(window)
    }
    /** The order is given when the call completes; what comes of it is seen a moment later. */
    async function order(to: Partial<State>, takesFocus = false) {
      await soon()
      needs.clock.after(0, () => {
        change(to)
        if (takesFocus && !closed) focus.give(window)
      })
    }

    const window: ShellWindow = {
      id,
      page: page.page,
      get normalBounds() {
        return { ...state.bounds }
      },
      get maximized() {
        return state.maximized
      },
      get minimized() {
        return state.minimized
      },
      get focused() {
        return focus.window === window
      },
      get visible() {
        return state.visible && !closed
      },
      get closed() {
        return closed
      },
      setTitle: (title) => {
        look.title = title
      },
      // Parts left out are filled in from the bounds at the time of the call.
      setBounds: (bounds) => order({ bounds: { ...state.bounds, ...bounds }, maximized: false, minimized: false }),
      show({ focus: takes = true } = {}) {
        state.visible = true
        return order({ minimized: false }, takes)
      },
      async hide() {
        const lacking = needs.unsupported('hide')
        if (lacking) return lacking
        state.visible = false
        await order({})
      },
      focus: () => order({ minimized: false, visible: true }, true),
      returnFocus: async () => focus.leave(window),
      minimize: () => order({ minimized: true }),
      maximize: () => order({ maximized: true, minimized: false }),
      // A window minimized while maximized keeps both marks, so the first restore brings it back
      // maximized and a second one ends that.
      restore: () => order(state.minimized ? { minimized: false } : { maximized: false }),
      close: ask,
      async destroy() {
        await soon()
        close()
      },
      onPainted: painted.on,
      onBounds: onBounds.on,
      onState: onState.on,
      onFocus: (hear) => focus.listen(window)(hear),
      onClose: onOwnClose.on,
      onClosed: onClosed.on,
    }

    // Both signals share one request, so a refusal through either keeps the window open. destroy
    // skips this question.
    function ask() {
      if (closed) return
      const request = createRefusable()
      onClose.tell(window, request)
      onOwnClose.tell(request)
      if (!request.refused) void window.destroy()
    }

    // Presses during a hang count as one, as pressed swallows the rest. The crash check comes
    // first because a page that crashes while hung doesn't tell that it answers: pressed stays
    // true, and the next press must still close the window.
    async function pressClose() {
      // Nobody in a crashed page can hold its window, and a hung one can't say yet that it wants to.
      if (page.page.crashed) return close()
      if (pressed) return
      pressed = true
      if (page.hung) await new Promise<void>((answers) => page.page.onAnswering(answers))
      pressed = false
      ask()
    }

    function close() {
      if (closed) return
      // Set before anything is told, so listeners find the window closed and a repeated call ends
      // above. For the last window, allClosed runs before onClosed.
      closed = true
      open.splice(open.indexOf(entry), 1)
      page.close()
      if (open.length === 0) needs.allClosed()
      onClosed.tell()
      focus.leave(window)
    }

    const paint = () => {
      if (!closed) painted.tell()
    }
    const entry: OpenWindow = { window, page, look, pressClose, close, change }
    // The first paint comes 60 ms after creation. If the page hangs or has crashed by then,
    // another 1940 ms pass, 2000 in all, and the window is painted regardless.
    needs.clock.after(loadingMs + paintingMs, () => {
      if (page.hung || page.page.crashed) needs.clock.after(paintingLimitMs - loadingMs - paintingMs, paint)
      else paint()
    })
    return entry
  }

  async function openNext(options: WindowOptions) {
    await soon()
    if (!needs.ready()) throw new Error('There are no windows before the shell is ready.')
    const entry = create(options)
    const { window } = entry
    open.push(entry)
    known.set(window, entry)
    focus.add(window, options.focus !== false)
    // Must come before begin, which runs the page's script: the host's listeners are then in place
    // for whatever that script does.
    options.prepare?.(window)
    opened.tell(window)
    entry.page.begin()
    if (options.maximized) await window.maximize()
    return entry.window
  }

  const host: Windows = {
    open(options) {
      const window = turn.then(() => openNext(options))
      // The next opening waits for this one. turn gets the caught promise, so a failure reaches
      // its own caller but doesn't block later openings.
      turn = window.catch(() => {})
      return window
    },
    all: () => open.map((entry) => entry.window),
    get focused() {
      return focus.window
    },
    setProgress: (part) => void (progress = part),
    onOpened: opened.on,
    onClose: onClose.on,
  }

  function entryOf(window: ShellWindow): OpenWindow {
    const entry = known.get(window)
    if (!entry) throw new Error('That window belongs to another shell.')
    return entry
  }

  return {
    host,
    pageOf: (window: ShellWindow): FakePage => entryOf(window).page.side,
    lookOf: (window: ShellWindow): WindowLook => entryOf(window).look,
    pressClose: (window: ShellWindow) => entryOf(window).pressClose(),
    change: (window: ShellWindow, state: Partial<State>) => entryOf(window).change(state),
    progress: () => progress,
    focus: focus.give,
    closeAll() {
      // Runs over a copy, as close takes entries out of open; on the list itself every second
      // window would be skipped.
      for (const entry of [...open]) entry.close()
    },
  }
}

/**
 * Compares by value, as setBounds makes a new object even when nothing moves.
 */
const isEqual = (one: Rectangle, other: Rectangle) =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height
