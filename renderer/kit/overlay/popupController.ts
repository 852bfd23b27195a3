/**
 * The engine behind every popup. It follows `open` in the component's store: shows the content in the top layer, places
 * it, puts a layer on the stack, takes the focus in and gives it back. It closes nothing by itself: whatever asks for that
 * goes to the owner, who may refuse.
 */
import { ensureModalityTracking, focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { canTakeFocus, tabbablesIn } from '#renderer/kit/core/focus/tabbing.ts'
import { setOpenAttributes, startEnterTransition, startExitTransition } from '#renderer/kit/core/focus/transitions.ts'
import { afterFrame, afterTask } from '#renderer/kit/core/page/timing.ts'
import { onControlledOpenChange } from '#renderer/kit/core/state/derivations.ts'
import type {
  Cleanup,
  CloseResult,
  Placement,
  PopupBindConfig,
  PopupController as Controller,
  PopupControllerOptions,
  PopupLayer,
  PopupOpener,
  ReturnFocus,
} from '#renderer/kit/core/types.ts'
import { resolvePopupBehavior } from './behaviors.ts'
import { watchDismissals } from './dismissal.ts'
import { createFocusReturn, focusedElement } from './focusReturn.ts'
import {
  hasLayerAbove,
  layerContains,
  pushedLayers,
  pushLayer,
  registerPopupElement,
  rememberClosedTarget,
} from './layers.ts'
import { createModalLock, keepAboveLocks, type ModalLock } from './modalLock.ts'
import { createLayer, isBlocking, watchBack, watchDialogForms, watchFocusLoss } from './popupLayer.ts'
import { handleTab } from './tabKey.ts'
import { hideFromTopLayer, keepingFocus, showAgain, showInTopLayer } from './topLayer.ts'

type InitialFocus = () => HTMLElement | null | undefined

interface Bound {
  el: HTMLElement
  config: PopupBindConfig
}

/** The content while it is on the screen. */
interface Shown extends Bound {
  /**
   * What goes into the top layer: `el` itself, unless the config supplies another element.
   */
  host: HTMLElement
  backdrop: HTMLElement | null
  layer: PopupLayer
  lock: ModalLock
  placement: Placement | undefined
  cleanups: (Cleanup | void)[]
  /**
   * Kept apart from `cleanups` because closing stops it at once, while the others wait in `hide`
   * for the end of the way out.
   */
  stopBack: Cleanup | undefined
}

export function PopupController(options: PopupControllerOptions): Controller {
  const { store } = options
  const behavior = resolvePopupBehavior(options.preset, options)
  const isOpen = () => store.get().open
  const tabMode = () => (typeof behavior.tab === 'function' ? behavior.tab(options.modal()) : behavior.tab)

  let opener: PopupOpener = isOpen() ? 'initial' : 'imperative'
  let openedByPress = false
  let wantsFocus = behavior.focusOnMount && isOpen()
  // True from an opening until its end has been told. Content that is bound anew while open runs
  // its enter transition again, but must not report a second opening.
  let tellsWhenOpen = false
  let returnMode: ReturnFocus = true
  let bound: Bound | null = null
  let shown: Shown | null = null
  let cancelExit: Cleanup | undefined
  let observer: ((open: boolean) => CloseResult | undefined) | undefined
  const focusReturn = createFocusReturn(options, isOpen())

  // Opening ------------------------------------------------------------------------------------------------------------

  function opens() {
    observer?.(true)
    options.onOpenChange?.(true)
    // The callback may have closed it again already; going on would mount a popup that is shut.
    if (!isOpen()) return
    // Opened again on the way out: the running exit must not reach its end, or it would unmount
    // what has just been opened.
    cancelExit?.()
    cancelExit = undefined
    if (shown) for (const el of elementsOf(shown)) setOpenAttributes(el, true)
    wantsFocus = true
    tellsWhenOpen = true
    returnMode = true
    focusReturn.opening(opener, bound?.el.ownerDocument ?? document)
    store.set({ mounted: true })
    // Without content yet, `mounted` is all that can be set; `bind` sees it later and does the
    // showing.
    if (!bound) return
    // `mounted` is true by now, so this runs the cleanups of an earlier showing but leaves the
    // host in the top layer.
    hide()
    show(bound)
  }

  function show({ el, config }: Bound) {
    const host = config.host?.() ?? el
    const backdrop = config.backdrop?.() ?? null
    focusReturn.mounting(el, opener)
    el.removeAttribute('hidden')
    host.removeAttribute('hidden')
    const cleanups: Shown['cleanups'] = []
    // The backdrop goes first, since in the top layer the later one covers the earlier one.
    if (backdrop) cleanups.push(showBackdrop(backdrop))
    if (!config.inline) showInTopLayer(host)
    const placement = place(el, config)
    cleanups.push(placement, placement && config.rendered?.(placement.follow))
    cleanups.push(startEnterTransition(el, entered))
    ensureModalityTracking()

    const layer = createLayer({
      options,
      behavior,
      el,
      isOpen,
      // Read at each call, because `backdrop()` below may put in another one while the popup is
      // shown.
      backdrop: () => shown?.backdrop ?? null,
      returnTarget: (test) => focusReturn.target(el, test),
    })
    // The list is built only when the lock asks. It must not ask before `shown` is set below, as
    // `elementsOf` cannot read null.
    const lock = createModalLock(layer, () => [
      ...elementsOf(shown!),
      ...(options.persistent?.() ?? []),
      ...(behavior.keepTrigger ? [options.trigger()].filter((trigger) => trigger !== null) : []),
    ])
    shown = { el, config, host, backdrop, layer, lock, placement, cleanups, stopBack: undefined }
    cleanups.push(pushLayer(layer), watchDismissals(el.ownerDocument))
    cleanups.push(keepAboveLocks(layer, elementsOf(shown)), lock.release)
    cleanups.push(options.onShow?.(layer), config.onShow?.(layer))

    if (options.modal().inertAndLock) lock.takeSoon(keepFocusInside)
    if (tabMode() === 'flow' && behavior.dismissOnFocusLoss) cleanups.push(watchFocusLoss(layer, options))
    // Who goes back on a phone means what covers the page, not the page. What has a host is a sheet.
    if (behavior.closeWatcher || config.host) shown.stopBack = watchBack(options)
    cleanups.push(watchDialogForms(layer, options))
    // A trap with the focus nowhere useful would leave the keyboard outside, so it takes the focus
    // even where the behavior does not ask for it on mount.
    if (isOpen() && tabMode() === 'trap' && !canTakeFocus(focusedElement(el.ownerDocument))) wantsFocus = true
    // Put off until the running code is done; `takeFocus` then checks anew that the popup is still
    // open and shown.
    queueMicrotask(() => takeFocus(config.initialFocus))
  }

  function place(el: HTMLElement, { anchor, position }: PopupBindConfig) {
    return position && options.position?.(() => anchor?.() ?? options.trigger(), el, position)
  }

  function entered() {
    if (!tellsWhenOpen) return
    tellsWhenOpen = false
    options.onOpenChangeComplete?.(true)
  }

  function showBackdrop(el: HTMLElement): Cleanup {
    el.removeAttribute('hidden')
    showInTopLayer(el)
    const cancel = startEnterTransition(el)
    return () => {
      cancel()
      // While still mounted, the cleanup comes from a change of content or backdrop, not from the
      // end of a closing, so the element keeps its place in the top layer.
      if (!store.get().mounted) hideFromTopLayer(el)
    }
  }

  function hide() {
    if (!shown) return
    const { cleanups, host, config, stopBack } = shown
    for (const cleanup of cleanups) cleanup?.()
    stopBack?.()
    shown = null
    // Whoever ends a closing must set `mounted` to false before calling `hide`; otherwise the host
    // stays in the top layer.
    if (!store.get().mounted && !config.inline) hideFromTopLayer(host)
  }

  // Focus --------------------------------------------------------------------------------------------------------------

  /** A finger must not raise the keyboard, and who only hovers keeps the focus where it is. */
  function firstFocus(el: HTMLElement, target: InitialFocus | undefined) {
    if (opener === 'hover' || (opener === 'initial' && !behavior.focusOnMount)) return null
    return opener === 'touch' ? el : target?.()
  }

  function takeFocus(target: InitialFocus | undefined) {
    if (!wantsFocus || !shown || !isOpen() || !behavior.movesFocus) return
    // One opening moves the focus once; later calls do nothing until something sets the wish
    // again.
    wantsFocus = false
    const { el } = shown
    const focus = () => {
      // A frame may have passed: by now the popup can be closed or show another element.
      if (!isOpen() || shown?.el !== el) return
      const first = firstFocus(el, target)
      if (first) focusQuietly(first)
    }
    // The browser still has to give the focus to what is being pressed.
    if (openedByPress) afterFrame(focus)
    else focus()
  }

  /** The lock may have taken the focus from an element of the page. */
  function keepFocusInside() {
    if (!shown || tabMode() !== 'trap' || canTakeFocus(focusedElement(shown.el.ownerDocument))) return
    wantsFocus = true
    takeFocus(shown.config.initialFocus)
  }

  // True when the focus is nowhere or in the content. In something else that belongs to the layer
  // it also counts, except in the trigger, which has no need to get it back.
  function needsFocusBack({ el, layer }: Shown): boolean {
    const focused = focusedElement(el.ownerDocument)
    if (!focused || el.contains(focused)) return true
    return layerContains(layer, focused) && !options.trigger()?.contains(focused)
  }

  function giveFocusBack(el: HTMLElement, mode: Exclude<ReturnFocus, false>) {
    const doc = el.ownerDocument
    if (mode === true) {
      focusReturn.giveBack(el)
    } else if (mode === 'unless-moved') {
      // Taken before the microtask, so that a layer which comes up in the meantime is noticed and
      // keeps the focus.
      const before = pushedLayers()
      queueMicrotask(() => {
        const focused = focusedElement(doc)
        const moved = focused && !el.contains(focused)
        if (!moved && !hasLayerAbove(before)) focusReturn.giveBack(el)
      })
    } else {
      whenReleased(doc, () => {
        if (!focusedElement(doc)) focusReturn.giveBack(el)
      })
    }
  }

  /** Whoever had it on the screen took it away without closing it. */
  function giveBackWhenGone(el: HTMLElement) {
    const doc = el.ownerDocument
    // The element may be put back into the document within the frame; then the popup lives on and
    // the focus is left alone.
    afterFrame(() => {
      if (!el.isConnected && !focusedElement(doc)) focusReturn.giveBack(el)
    })
  }

  // Closing ------------------------------------------------------------------------------------------------------------

  function closes() {
    // The mode counts for one closing only. After `returnFocus(false)` this is false and nothing
    // is given back; the next line restores the default.
    const mode = behavior.movesFocus && returnMode
    returnMode = true
    wantsFocus = false
    tellsWhenOpen = false
    opener = 'imperative'
    const result = observer?.(false)
    // Closed before any content was shown: there is no way out to wait for, so `mounted` falls and
    // the end is told at once.
    if (!shown) {
      options.onOpenChange?.(false, result)
      if (isOpen()) return
      store.set({ mounted: false })
      options.onOpenChangeComplete?.(false, result)
      return
    }
    const leaving = shown
    // Before the focus goes back, because an inert element cannot take it.
    leaving.lock.releaseInert()
    leaving.stopBack?.()
    leaving.stopBack = undefined
    rememberClosedTarget(leaving.layer.returnTarget())
    // Asked before the callbacks run, since they may move the focus themselves.
    const needsFocus = needsFocusBack(leaving)
    options.onOpenChange?.(false, result)
    leaving.config.onClose?.()
    if (isOpen()) return
    // Before the way out, which may be over at once: who hears of its end may want the focus elsewhere.
    if (mode && needsFocus) giveFocusBack(leaving.el, mode)
    leave(leaving, () => options.onOpenChangeComplete?.(false, result))
  }

  function leave(leaving: Shown, done: () => void) {
    const elements = elementsOf(leaving)
    // Counts the elements still on their way out. With a backdrop it starts at 2: the first end
    // makes it 1 and returns, the second makes it 0 and unmounts.
    let left = elements.length
    const oneLeft = () => {
      if (--left) return
      cancelExit = undefined
      store.set({ mounted: false })
      // Another showing may have taken the place of this one; its cleanups must not run here.
      if (shown === leaving) hide()
      done()
    }
    const cancels = elements.map((el) => {
      setOpenAttributes(el, false)
      return startExitTransition(el, oneLeft)
    })
    // Transitions can end while `map` is still running. Then `left` is 0 already, and a stored
    // cancel would belong to an exit that is over.
    if (left > 0) {
      cancelExit = () => {
        for (const cancel of cancels) cancel()
      }
    }
  }

  // The store ----------------------------------------------------------------------------------------------------------

  let wasOpen = isOpen()
  // The store also reports changes of `mounted`, which are passed over. `wasOpen` turns before the
  // handlers run, because they set the store themselves and come back in here.
  store.subscribe(() => {
    if (isOpen() === wasOpen) return
    wasOpen = !wasOpen
    if (wasOpen) opens()
    else closes()
  })
  /** What is still on its way out stays mounted. */
  const mountedAs = (open: boolean) => open || shown !== null
  onControlledOpenChange({ store }, ['mounted'], (open) => ({ mounted: mountedAs(open) }))

  return {
    bind(el, config = {}) {
      const unregister = registerPopupElement(el)
      const mine: Bound = { el, config }
      let there = true
      const enter = () => {
        // An element not yet in the document gets here a microtask later, when it may have been
        // unbound or still not be attached.
        if (!there || !el.isConnected) return
        bound = mine
        if (!store.get().mounted) return
        hide()
        show(mine)
      }
      if (el.isConnected) enter()
      else queueMicrotask(enter)
      return () => {
        there = false
        unregister()
        // A newer `bind` has taken over, and this late cleanup must not tear down its content.
        if (bound !== mine) return
        bound = null
        if (shown?.el !== el) return
        if (isOpen() && behavior.movesFocus && needsFocusBack(shown)) giveBackWhenGone(el)
        hide()
      }
    },
    opening(by, event) {
      opener = by
      // Only a pointerdown makes `takeFocus` wait a frame; a click or a key lets the focus move at
      // once.
      openedByPress = event?.type === 'pointerdown'
    },
    opener: () => opener,
    observe(callback) {
      observer = callback
    },
    requestClose: (reason, event) => options.close(reason, { event, focus: true }),
    returnFocus(mode) {
      returnMode = mode
    },
    initialFocus: takeFocus,
    keydown(event) {
      if (event.key !== 'Tab' || !shown) return
      handleTab(event, {
        mode: tabMode(),
        content: shown.el,
        trigger: options.trigger(),
        // No focus is given back, as Tab is taking it onward.
        close: () => options.close('focus-out', { event, focus: false }),
      })
    },
    triggerKeydown(event) {
      // Shift+Tab goes backwards, away from the content, and stays with the browser.
      if (event.key !== 'Tab' || event.shiftKey || !shown || !isOpen() || tabMode() !== 'flow') return
      event.preventDefault()
      const target = tabbablesIn(shown.el)[0] ?? shown.el
      target.focus({ preventScroll: true })
    },
    place: () => shown?.placement?.place(),
    checkPlacement: () => shown?.placement?.follow(),
    updateModal() {
      if (!shown) return
      const { layer, lock } = shown
      const modal = options.modal()
      // The layer copied these values when it was created, so a change of mode has to be written
      // into it.
      layer.modal = modal.consumeOutsidePress
      layer.blocking = isBlocking(behavior, modal)
      // A popup on its way out does not take the lock again, or the page would be inert once more
      // after `closes` freed it.
      if (!modal.inertAndLock) lock.release()
      else if (isOpen()) lock.take()
    },
    layer: () => shown?.layer ?? null,
    element: () => shown?.el ?? null,
    mountedAs,
    backdrop(el) {
      const under = shown
      // The same backdrop needs no second showing, and its cleanup then has nothing to undo.
      if (!under || under.backdrop === el) return () => {}
      under.backdrop = el
      const hideBackdrop = showBackdrop(el)
      // What is shown last lies on top.
      keepingFocus(el.ownerDocument, () => showAgain(under.host))
      const release = under.layer.keep?.(el)
      return () => {
        release?.()
        // By the time of the cleanup another backdrop may have been put in; only its own entry is
        // cleared.
        if (under.backdrop === el) under.backdrop = null
        hideBackdrop()
      }
    },
  }
}

const elementsOf = ({ el, backdrop }: Shown) => (backdrop ? [el, backdrop] : [el])

/** Once the pointer is up; at the latest after a second. */
function whenReleased(doc: Document, run: () => void) {
  const view = doc.defaultView ?? window
  const finish = () => {
    // Pointerup and time limit each cancel the other, so `run` comes once, a task after whichever
    // was first.
    view.removeEventListener('pointerup', finish, true)
    cancelLimit()
    afterTask(run)
  }
  const cancelLimit = afterTask(finish, 1000)
  view.addEventListener('pointerup', finish, true)
}
