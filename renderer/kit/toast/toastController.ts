/** A region of the page that shows the newest toasts of a toaster: their time, their places, their buttons. */
import { startEnterTransition, startExitTransition } from '#renderer/kit/core/focus/transitions.ts'
import { ensureAnnouncers } from '#renderer/kit/core/page/announce.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { trackKeyboardInset } from '#renderer/kit/core/page/keyboardInset.ts'
import { injectStyleSheet } from '#renderer/kit/core/page/styleSheets.ts'
import { afterFrame, inMicrotask } from '#renderer/kit/core/page/timing.ts'
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { announceWhilePending } from '#renderer/kit/core/parts/pending.ts'
import { writeAttributes } from '#renderer/kit/core/parts/writeAttributes.ts'
import { runAction } from '#renderer/kit/core/state/action.ts'
import { changeSourceOf } from '#renderer/kit/core/state/source.ts'
import type { Cleanup, Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createDragArbiter } from '#renderer/kit/overlay/dragArbiter.ts'
import { addPersistentElement } from '#renderer/kit/overlay/persistent.ts'
import { installPopoverReset, showInTopLayer } from '#renderer/kit/overlay/topLayer.ts'
import { visibleText } from '#renderer/kit/overlay/typeahead.ts'
import { bindShortcut } from '#renderer/kit/popup/partShortcuts.ts'
import { watchHoverFocusAway } from './attention.ts'
import { trackNaturalHeight } from './naturalHeight.ts'
import { REGION_STYLES } from './regionStyles.ts'
import { shownItems, stackLayout, type ToastItem } from './stack.ts'
import { createToastAnnouncer } from './toastAnnouncer.ts'
import { type ToastButton, type Toaster, toasterInternals } from './toaster.ts'
import { createToastFocus } from './toastFocus.ts'
import { swipeToast } from './toastSwipe.ts'
import { ToastTimerSet } from './toastTimers.ts'

export interface ToastRegionOptions {
  toaster?: Toaster
  side?: 'top' | 'bottom'
  align?: 'start' | 'center' | 'end'
  /** How many show at once. */
  maxVisible?: number
  /** They always stand below one another, not only while somebody is at them. */
  expanded?: boolean
  /** Takes the focus to them; null for none. */
  shortcut?: string | null
  pendingAnnouncement?: string
  /** False: another region is the one that this toaster has on the page. */
  placed?: boolean
  label?: string
}

/**
 * A failed action leaves its error here until the next press writes a new state over it.
 */
interface ButtonState {
  pending: boolean
  error?: unknown
}

/**
 * `items` holds leaving toasts as well as shown ones. `hovered` and `focused` are written by
 * bindRegion, `buttons` by press, under the key of the button and not of the toast.
 */
export interface ToastRegionState {
  items: readonly ToastItem[]
  toaster: Toaster
  side: string
  align: string
  maxVisible: number
  alwaysExpanded: boolean
  shortcut: string | null
  label: string
  hovered: boolean
  focused: boolean
  buttons: Readonly<Record<string, ButtonState>>
}

export interface ButtonPress {
  key: string
  toast: string
  run: ToastButton['onAction']
  dismiss: boolean
  reason: string
  event?: Event
}

export type ToastRegionController = ReturnType<typeof createToastRegion>

export const isShown = ({ leaving }: ToastItem) => !leaving

const inPixels = (value: number) => `${value}px`

/**
 * The toaster owns the toasts; this keeps a view of them. A change there calls sync, which works
 * out the items and writes them to the store. The store's subscriber in follow then calls letGo,
 * which starts the way out of leaving items, and hasLeft removes them at its end. Closing takes
 * the same path: it is asked of the toaster, and the item leaves when the toaster no longer lists
 * it. None of this runs before the first connect.
 */
export function createToastRegion(ctx: PrimitiveContext<ToastRegionOptions, ToastRegionState>) {
  const { store, onDestroy } = ctx
  const placed = ctx.options().placed !== false
  const region = () => ctx.element('region')
  const rootOf = (toast: string) => ctx.element('root', toast)
  const itemOf = (toast: string) => store.get().items.find((item) => item.toast.id === toast)
  // True also for a toast that has no item at all, since undefined isn't false. Callers thus treat
  // a toast that is gone like one that is going.
  const isLeaving = (toast: string) => itemOf(toast)?.leaving !== false
  const close = (toast: string, reason: string, event?: Event | null) =>
    toasterInternals(store.get().toaster).close(toast, reason, event)

  // Time -----------------------------------------------------------------------------------------------------------------

  const timers = ToastTimerSet((toast) => close(toast, 'timeout'))
  // Until somebody shows the toasts, their time stands still. follow lifts this pause and sets it
  // again at its end.
  timers.pause('detached')
  onDestroy(timers.destroy)
  /** Toasts with a button whose action is on its way. */
  const held = new Set<string>()

  // Shown toasts alone are timed. The second argument has the ids of all toasts in the toaster, so
  // one that was pushed out of view can be told from one that is gone.
  function updateTimers() {
    const { items, toaster } = store.get()
    const timed = items
      .filter(isShown)
      .map(({ toast: { id, version, duration } }) => ({ id, version, duration, held: held.has(id) }))
    timers.update(timed, new Set(toaster.toasts().map(({ id }) => id)))
  }

  // Which toasts show ----------------------------------------------------------------------------------------------------

  const announcer = createToastAnnouncer(read, () => region()?.ownerDocument ?? document)
  onDestroy(announcer.destroy)

  /** Its title and its text as they stand on the page, else all that is in it, else what it was made of. */
  function read(toast: string) {
    // The announcer calls this when it speaks, not when the toast comes, so a toast that left in
    // between has nothing to say.
    const item = itemOf(toast)
    if (!item || item.leaving) return undefined
    const { title, description, priority } = item.toast
    // Drops what isn't text, such as an element given as title, and what is blank. "Saved" and "3
    // files" give "Saved. 3 files"; "Saved" alone stays as it is.
    const join = (texts: unknown[]) => texts.filter((text) => typeof text === 'string' && text.trim()).join('. ')
    const parts = partsOf(toast).map((el) => visibleText(el).trim())
    const root = rootOf(toast)
    const text = parts.length ? join(parts) : root ? visibleText(root).trim() : join([title, description])
    return { text, priority }
  }

  // The present items go in so that unchanged ones stay the same objects and dropped ones can
  // leave. With room for 3, a fourth toast gets index 0 and the oldest is marked as leaving. The
  // store is set before updateTimers, which reads the items from there.
  function sync() {
    const { toaster, maxVisible, items } = store.get()
    const all = toaster.toasts()
    const next = shownItems(all, maxVisible, items)
    store.set({ items: next })
    updateTimers()
    announcer.hear(
      next.filter(isShown).map(({ toast }) => toast),
      all,
    )
  }

  // Leaving --------------------------------------------------------------------------------------------------------------

  const exits = new Map<string, Cleanup>()
  // From the key of a button to its toast, so that hasLeft knows whose button states to drop.
  const buttonsOf = new Map<string, string>()

  // Runs after any change of the store, so it must bear being called again: an id in `exits` has
  // its way out under way and is passed over. A toast that is shown again under its id has its
  // exit stopped.
  function letGo() {
    // The list is the one from the start of the loop. Ending one exit may change the store
    // meanwhile, so the branch that starts an exit asks itemOf again.
    for (const { toast, leaving } of store.get().items) {
      const { id } = toast
      if (!leaving) {
        exits.get(id)?.()
        exits.delete(id)
      } else if (!exits.has(id) && itemOf(id)?.leaving) {
        const el = rootOf(id)
        // Holds the place before anything else runs. Moving the focus or ending at once can change
        // the store and lead back into this function, which would otherwise start the same exit
        // twice.
        exits.set(id, () => {})
        // Before the exit starts, while the element is still there to hand the focus on from.
        if (el) focus.passOn(el)
        // With no element there is nothing to animate. The microtask keeps the store from changing
        // in the middle of this loop.
        const stop = el ? startExitTransition(el, () => hasLeft(id)) : inMicrotask(() => hasLeft(id))
        // Without a way out to watch it has left already.
        if (exits.has(id)) exits.set(id, stop)
      }
    }
    writeLayout()
  }

  function hasLeft(toast: string) {
    exits.delete(toast)
    const { items, buttons } = store.get()
    // Takes the item away only if it is still leaving. If the toast has come back under the same
    // id, its item and its button states stay.
    const rest = items.filter((item) => !item.leaving || item.toast.id !== toast)
    const isGone = !rest.some((item) => item.toast.id === toast)
    const kept = Object.entries(buttons).filter(([key]) => !isGone || buttonsOf.get(key) !== toast)
    store.set({ items: rest, buttons: Object.fromEntries(kept) })
  }

  // The stack ------------------------------------------------------------------------------------------------------------

  const heights = new Map<string, number>()

  // Hands the stack to the style sheet as custom properties. Two toasts 60 and 40 px high get
  // offsets 0 and 60, a stack height of 100 and a count of 2. Leaving toasts have no place and
  // keep the values last written to them.
  function writeLayout() {
    const el = region()
    if (!el) return
    const { places, total, front } = stackLayout(store.get().items, heights)
    // Undefined means that the front toast isn't measured yet; the former height then stands until
    // it is. With no toast at all it is 0 and gets written.
    if (front !== undefined) el.style.setProperty('--toast-front-height', inPixels(front))
    el.style.setProperty('--toast-stack-height', inPixels(total))
    el.style.setProperty('--toast-count', `${places.length}`)
    for (const { id, index, offset } of places) {
      const style = rootOf(id)?.style
      const height = heights.get(id)
      style?.setProperty('--toast-index', `${index}`)
      style?.setProperty('--toast-offset', inPixels(offset))
      if (height !== undefined) style?.setProperty('--toast-height', inPixels(height))
    }
  }

  // Focus ----------------------------------------------------------------------------------------------------------------

  const focus = createToastFocus({
    region,
    // Leaving toasts are left out, so the focus isn't sent to one that is about to go.
    toasts: () => connectedParts(ctx as Loose, 'root').flatMap(({ key, el }) => (isLeaving(key) ? [] : el)),
    shortcut: () => store.get().shortcut,
  })

  // Toasts and their parts -------------------------------------------------------------------------------------------------

  const partsOf = (toast: string) =>
    ['title', 'description'].flatMap((slot) => {
      const el = ctx.element(slot, toast)
      return el && !el.hidden ? el : []
    })

  // Does nothing before the root is there; bindToast calls it again then, so the parts may be
  // bound in either order. A missing or hidden part gives null for its attribute.
  function writeLabels(toast: string) {
    const root = rootOf(toast)
    if (!root) return
    const idOf = (slot: string) => {
      const el = ctx.element(slot, toast)
      return el && !el.hidden ? el.id : null
    }
    const names = { 'aria-labelledby': idOf('title'), 'aria-describedby': idOf('description') }
    writeAttributes(root, names, 'toast-labels')
  }

  const arbiter = createDragArbiter(onDestroy)

  function bindToast(el: HTMLElement, id: string): Cleanup {
    const { side, align } = store.get()
    const stops = [
      isLeaving(id) ? undefined : startEnterTransition(el),
      trackNaturalHeight(
        el,
        () => isLeaving(id),
        (height) => {
          // Stored before the layout is written, since the offsets of all older toasts build on
          // this height.
          heights.set(id, height)
          writeLayout()
        },
      ),
      listen(el, 'pointerdown', (event) => {
        // Looked up at each press of the pointer, as the toast may have been updated since it was
        // bound.
        const item = itemOf(id)
        if (!item || item.toast.dismissible === false) return
        swipeToast(el, event, {
          ...{ arbiter, side, align },
          // A swipe stops the time of the whole region, not just that of the toast being moved.
          onStart: () => timers.pause('swipe'),
          onEnd: () => timers.resume('swipe'),
          dismiss: (end) => close(id, 'swipe', end),
        })
      }),
    ]
    writeLabels(id)
    return () => {
      for (const stop of stops) stop?.()
      // A toast that still has its item keeps its height, so the stack doesn't close up if its
      // element is merely replaced.
      if (!itemOf(id)) heights.delete(id)
    }
  }

  function press({ key, toast, run, dismiss, reason, event }: ButtonPress) {
    const { buttons } = store.get()
    // One run at a time for a button: presses during a pending action are ignored.
    if (buttons[key]?.pending) return
    buttonsOf.set(key, toast)
    const write = (state: ButtonState | undefined) => {
      // Reads the store afresh, because other buttons may have changed while the action was on its
      // way.
      const { [key]: _, ...others } = store.get().buttons
      store.set({ buttons: state ? { ...others, [key]: state } : others })
    }
    runAction((details) => run?.(event, details), changeSourceOf(reason, event), {
      pending(pending) {
        write({ pending })
        // updateTimers passes this on as `held`, so it has to be called after the set has changed.
        if (pending) held.add(toast)
        else held.delete(toast)
        updateTimers()
      },
      done() {
        // The button's state goes first, then the toast is asked to close. With `dismiss` false
        // the button is simply idle again.
        write(undefined)
        if (dismiss) close(toast, reason, event)
      },
      // The toast isn't closed after a failure, so the error can be shown on it and the button
      // pressed again.
      failed: (error) => write({ pending: false, error }),
    })
  }
  announceWhilePending(ctx, () => Object.values(store.get().buttons).some(({ pending }) => pending))

  // The region -------------------------------------------------------------------------------------------------------------

  let connections = 0
  let disconnect: Cleanup | undefined

  function follow(): Cleanup {
    // Remembered to compare with: the subscriber below hears every change of the store, also those
    // that sync makes itself. Without the comparison, sync would set itself off again and again.
    let { toaster, maxVisible } = store.get()
    const attach = () => {
      const stops = [toaster.subscribe(sync), toasterInternals(toaster).attachRegion(placed)]
      return () => {
        for (const stop of stops) stop()
      }
    }
    let detach = attach()
    const stop = store.subscribe(() => {
      const now = store.get()
      const isAnother = now.toaster !== toaster
      if (isAnother || now.maxVisible !== maxVisible) {
        ;({ toaster, maxVisible } = now)
        if (isAnother) {
          // Leaves the old toaster before joining the new one, so the region isn't attached to
          // both.
          detach()
          detach = attach()
        }
        sync()
      }
      // Outside the condition, since sync also runs straight from the toaster, and the items it
      // marks as leaving start their exit here.
      letGo()
    })
    // Picks up toasts that were added before anybody listened.
    sync()
    letGo()
    timers.resume('detached')
    return () => {
      stop()
      detach()
      timers.pause('detached')
    }
  }

  /** For as long as somebody shows the toasts. */
  function connect(): Cleanup {
    // Connections share one follow. The first starts it, a second merely counts up to 2, and it
    // ends when the count is back at 0.
    if (connections++ === 0) disconnect = follow()
    let connected = true
    return () => {
      // Calling the same cleanup twice must not count down twice, or it would end the connection
      // of somebody else.
      if (!connected) return
      connected = false
      if (--connections === 0) disconnect?.()
    }
  }

  // The element may be bound before it is in the document, so this tries again frame by frame
  // until it is connected.
  function showOnTop(el: HTMLElement): Cleanup {
    let stop: Cleanup = () => {}
    const show = () => {
      if (el.isConnected) showInTopLayer(el)
      else stop = afterFrame(show)
    }
    show()
    // Not `stop` itself: each further frame puts a new cleanup into the variable, and the latest
    // is the one to call.
    return () => stop()
  }

  // Pauses go by reason, so the pointer leaving doesn't lift the pause that the focus has set.
  const attended = (reason: string, on: boolean) => (on ? timers.pause(reason) : timers.resume(reason))

  function bindRegion(el: HTMLElement): Cleanup {
    const doc = el.ownerDocument
    installPopoverReset(doc, ['[data-slot="toast-region"]'])
    ensureAnnouncers(doc)
    injectStyleSheet(doc, 'ui-sdk-toast-defaults', REGION_STYLES)
    const stops = [
      showOnTop(el),
      connect(),
      addPersistentElement(el),
      trackKeyboardInset(el),
      watchHoverFocusAway(el, {
        hover(hovered) {
          store.set({ hovered })
          attended('item-hover', hovered)
        },
        focus(focused, from) {
          // Must come before the store is set, as it asks for the state until now. Moving from
          // toast to toast inside the region doesn't count as entering, so the element that had
          // the focus outside isn't overwritten.
          if (focused && !store.get().focused) focus.entered(from)
          if (!focused) focus.left()
          store.set({ focused })
          attended('focus-in', focused)
        },
        away: attended,
      }),
      bindShortcut(
        () => store.get().shortcut,
        () => focus.focus(),
        {
          layer: el,
          get allowInInput() {
            // Function keys type nothing, so "F6" may work from within a text field. A chord such
            // as "Alt+T" or "Shift+F6" doesn't match and may not. As a getter it follows a changed
            // shortcut.
            return /^F\d+$/i.test(store.get().shortcut ?? '')
          },
          when: () => !focus.passes() && store.get().items.some(isShown),
          description: 'Move focus to notifications',
        },
        (listener) => store.subscribe(listener),
      ),
    ]
    // Toasts bound earlier found no region to write to; their layout is caught up on here.
    writeLayout()
    return () => {
      for (const stop of stops) stop()
      // With the listeners gone, no event would come to lift these pauses, and a region bound
      // later would find its time standing still. The hover and focus states are reset for the
      // same reason.
      for (const reason of ['item-hover', 'focus-in', 'window-blur', 'page-hide']) timers.resume(reason)
      store.set({ hovered: false, focused: false })
    }
  }

  return {
    focus: focus.focus,
    pause: timers.pause,
    resume: timers.resume,
    internal: { bindRegion, bindToast, keydown: focus.keydown, writeLabels, press, close, connect },
  }
}
