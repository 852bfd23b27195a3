/** The floating window itself: that there is one when it is wanted, and where it stands. */
import type { Clock } from '#core/clock.ts'
import type { FloatingMove } from '#core/records/floating.ts'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import { clampPlace, firstPlace, floatingWidth, type Place, restingHeight, topFor } from './placement.ts'

export interface PanelNeeds {
  shell: Pick<Shell, 'windows' | 'displays'>
  clock: Clock
  system: NodeJS.Platform
  /** The address of the document that every window shows. */
  appEntryUrl: string
  /** Where the person left it. */
  savedPlace(): Place | null
  savePlace(place: Place): void
  /** It is wanted or not wanted any more, or gone. */
  changed(): void
  /** The person has pressed its close button. */
  dismissed(): void
  logError(context: string, error: unknown): void
}

/** How long one that was put away is kept for the next time: it comes back much quicker than a new one opens. */
const keptMs = 600_000

export type Panel = ReturnType<typeof createPanel>

export function createPanel(needs: PanelNeeds) {
  const { shell, changed } = needs
  const { displays } = shell
  const resting = restingHeight(needs.system)
  /** All there ever were: one that is being closed is still among the shell's windows. */
  const own = new WeakSet<ShellWindow>()
  let window: ShellWindow | null = null
  /** The one that is being opened, as soon as it is there. */
  let entering: ShellWindow | null = null
  let wanted = false
  let opening = false
  let takesFocus = false
  let keepNoLonger = () => {}

  let height = resting
  /** Where it stands. */
  let place: Place = { x: 0, y: 0 }
  /** Its top when it is no higher than usual. */
  let restingTop = 0
  /** Where it stood when the person began to drag it. */
  let drag: Place | null = null
  /** Orders that the system hasn't confirmed, so that what it reports isn't taken for the person's doing. */
  let ordered: string[] = []

  const keyOf = ({ x, y }: Place) => `${x} ${y}`

  const attempt = (done: Promise<unknown> | undefined) => {
    done?.catch((error) => needs.logError('floating window', error))
  }

  async function open() {
    const focus = takesFocus
    opening = true
    height = resting
    place = firstPlace(needs.savedPlace(), height, displays)
    restingTop = place.y
    ordered = [keyOf(place)]
    try {
      const made = await shell.windows.open({
        url: `${needs.appEntryUrl}#/floating/solid`,
        title: 'Ridavuz',
        kind: 'panel',
        bounds: { ...place, width: floatingWidth, height },
        background: '#141C28',
        focus,
        prepare: enter,
      })
      if (!wanted || made !== window) await made.destroy()
      else if (takesFocus && !focus) await made.show()
    } catch (error) {
      needs.logError('floating window', error)
      forget()
      // It may have failed with the window there already.
      attempt(entering?.destroy())
    }
    opening = false
    entering = null
    if (wanted && !window) void open()
  }

  function enter(made: ShellWindow) {
    own.add(made)
    entering = made
    if (!wanted) return
    window = made
    made.onBounds(() => {
      if (made === window) follow(made.normalBounds)
    })
    made.onClose(needs.dismissed)
    made.page.onCrashed(() => {
      if (made === window) end()
    })
    made.onClosed(() => {
      if (made === window) forget()
    })
  }

  function forget() {
    keepNoLonger()
    window = null
    wanted = false
    drag = null
    changed()
  }

  /** Opens it, or brings it before the others. */
  function show(focus: boolean) {
    takesFocus = focus || (opening && takesFocus)
    if (window && !wanted) comeBack()
    attempt(window?.show({ focus }))
    if (!window && !opening) void open()
    wanted = true
    changed()
  }

  /** Meanwhile its screen may have gone. */
  function comeBack() {
    keepNoLonger()
    const now = clampPlace(place, height, displays)
    if (keyOf(now) !== keyOf(place)) put(now, false)
  }

  /** Puts it away, for the next time where the system can. */
  function close() {
    const closing = window
    if (!closing || opening) return end()
    wanted = false
    drag = null
    keepNoLonger = needs.clock.after(keptMs, end)
    changed()
    attempt(
      closing.hide().then((lacking) => {
        if (lacking && closing === window && !wanted) end()
      }),
    )
  }

  function end() {
    const closing = window
    forget()
    attempt(closing?.destroy())
  }

  /** The person or the window manager may have moved it by other means than ours. */
  function follow({ x, y }: Place) {
    const at = ordered.indexOf(keyOf({ x, y }))
    if (at >= 0) {
      ordered = ordered.slice(at)
      return
    }
    place = { x, y }
    restingTop = y
    ordered = [keyOf(place)]
    needs.savePlace(place)
  }

  function order(to: Place, more: { height?: number } = {}) {
    place = to
    ordered.push(keyOf(to))
    attempt(window?.setBounds({ ...to, ...more }))
  }

  function put(wish: Place, save: boolean) {
    order(clampPlace(wish, height, displays))
    restingTop = place.y
    if (save) needs.savePlace(place)
  }

  function move(step: FloatingMove) {
    if (!window) return
    if (step.phase === 'start') drag = place
    else if (step.phase === 'move') {
      if (drag) put({ x: drag.x + step.dx, y: drag.y + step.dy }, false)
    } else {
      const { dx, dy } = step.phase === 'nudge' ? step : { dx: 0, dy: 0 }
      if (step.phase === 'end') drag = null
      put({ x: place.x + dx, y: restingTop + dy }, true)
    }
  }

  /** Gives its page the height that it needs. */
  function resize(next: number) {
    if (!window) return
    height = next
    order({ x: place.x, y: topFor(height, { x: place.x, y: restingTop }, resting, displays) }, { height })
  }

  return {
    /** Whoever asked from another program goes on there. */
    returnFocus: () => attempt(window?.returnFocus()),
    get isOpen() {
      return wanted
    },
    get window() {
      return window
    },
    isFloatingWindow: (other: ShellWindow) => own.has(other),
    show,
    close,
    /** Closes it for good. */
    end,
    move,
    resize,
  }
}
