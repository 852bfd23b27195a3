/** Where a window stands and how it shows, kept up to date from what the extension reports. */
import type { Clock } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Rectangle } from '#desktop/shell.ts'
import type { WindowIds } from './opener.ts'

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export interface Placement {
  readonly normalBounds: Rectangle
  readonly state: WindowState
  readonly focused: boolean
  setBounds(bounds: Partial<Rectangle>): Promise<void>
  setState(state: WindowState): Promise<void>
  focus(): Promise<void>
  readonly onBounds: Listen
  readonly onState: Listen
  readonly onFocus: Listen<[focused: boolean]>
}

export interface PlacementNeeds {
  root: Session
  extension: Extension
  clock: Clock
  ids: Promise<WindowIds>
  bounds: Rectangle
  minimumSize?: { width: number; height: number }
  focused: boolean
  closed: () => boolean
}

/** Window managers move a window in steps when it changes its state; after this long it has arrived. */
const settleTime = 150
const backPatience = 1_000

export function createPlacement(needs: PlacementNeeds): Placement {
  const { root, extension, clock, minimumSize } = needs
  const moved = createSignal()
  const changed = createSignal()
  const focusing = createSignal<[boolean]>()
  let id: number | null = null
  let normal = { ...needs.bounds }
  let state: WindowState = 'normal'
  let focused = needs.focused
  let settled = () => {}
  void needs.ids.then(
    ({ window }) => {
      id = window
    },
    () => {},
  )

  const off = extension.onEvent((event, about, ...values) => {
    if (needs.closed()) return off()
    if (event === 'focus') {
      const has = id !== null && about === id
      if (has === focused) return
      focused = has
      focusing.tell(focused)
    } else if (event === 'bounds' && about === id) {
      const [seen, bounds] = values as [WindowState, Rectangle]
      const before = state
      state = seen
      settled()
      settled = clock.after(settleTime, () => {
        if (state === 'normal') settle(bounds)
      })
      if (state !== before) changed.tell()
    }
  })

  function settle(bounds: Rectangle) {
    normal = bounds
    moved.tell()
    // The browser has no smallest size for a window of ours; it is put right when the person lets go.
    const width = Math.max(bounds.width, minimumSize?.width ?? 0)
    const height = Math.max(bounds.height, minimumSize?.height ?? 0)
    if (width > bounds.width || height > bounds.height) setBounds({ width, height }).catch(() => {})
  }

  async function set(bounds: {
    left?: number
    top?: number
    width?: number
    height?: number
    windowState?: WindowState
  }) {
    const { window: windowId } = await needs.ids
    if (!needs.closed()) await root.send('Browser.setWindowBounds', { windowId, bounds })
  }
  async function setBounds(bounds: Partial<Rectangle>) {
    const whole = (value: number | undefined) => (value === undefined ? undefined : Math.round(value))
    // Only a window in its normal state can be placed. What it isn't told is where it stood, not what it fills now.
    const { x, y, width, height } = state === 'normal' ? bounds : { ...normal, ...bounds }
    if (state !== 'normal') {
      const back = comesBack()
      await set({ windowState: 'normal' })
      await back
    }
    await set({ left: whole(x), top: whole(y), width: whole(width), height: whole(height) })
  }

  /** Until the window manager has put it where it stood, which would undo any place that it gets before. */
  const comesBack = () =>
    new Promise<void>((done) => {
      const stops = [moved.on(end), clock.after(backPatience, end)]
      function end() {
        for (const stop of stops) stop()
        done()
      }
    })

  return {
    get normalBounds() {
      return { ...normal }
    },
    get state() {
      return state
    },
    get focused() {
      return focused
    },
    setBounds,
    async setState(wanted) {
      if (state !== 'normal' && wanted !== 'normal') await set({ windowState: 'normal' })
      await set({ windowState: wanted })
    },
    async focus() {
      const { window } = await needs.ids
      await extension.call('async (id) => void (await chrome.windows.update(id, { focused: true }))', window)
    },
    onBounds: moved.on,
    onState: changed.on,
    onFocus: focusing.on,
  }
}
