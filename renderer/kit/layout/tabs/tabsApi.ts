/*
 * Keeps the behaviour of a set of tabs in a store: which value is chosen, which tab the Tab key
 * reaches and which panels are still on their way out. A click, a key, a find in the page or a
 * call from outside ends in `setValue`, which turns disabled tabs down and hands the rest to the
 * controlled setter. A subscription to the store compares the value with the last one it dealt
 * with and adds direction and exits. Elements join through the bind functions, and each change of
 * the items leads to `settleValue`, which looks for another value when the present one has no tab.
 */
import { createRovingFocus, type RovingPart } from '#renderer/kit/button/rovingFocus.ts'
import { startEnterTransition, startExitTransition } from '#renderer/kit/core/focus/transitions.ts'
import { keepTabStop } from '#renderer/kit/core/focus/tabbing.ts'
import { createSignal } from '#core/signal.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import type { ChangeDetails, ChangeReason, Cleanup, PartRecord, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { focusWithoutScroll, subscribeStoreAndProps } from '#renderer/kit/layout/disclosure/disclosurePanel.ts'
import { bindFindablePresence } from '#renderer/kit/layout/disclosure/findable.ts'
import { type ElementKind, elementKind, opensElsewhere } from '#renderer/kit/popup/buttonLike.ts'
import { offsetRectWithin, type RectWithin, trackIndicatorRect } from './rects.ts'

/**
 * `value` left undefined lets the tabs choose for themselves; null is an owner's answer too, and
 * means that none is chosen.
 */
export interface TabsOptions {
  value?: string | null
  defaultValue?: string | null
  onValueChange?(value: string | null, details: ChangeDetails): void
  orientation?: 'horizontal' | 'vertical'
  /** "manual": the arrows only move the focus. */
  activation?: 'automatic' | 'manual'
  loop?: boolean
  hiddenUntilFound?: boolean
  controller?: object | null
}

/**
 * Directions as seen on the screen, not along the text.
 */
export type ActivationDirection = 'none' | 'left' | 'right' | 'up' | 'down'

export interface TabsState {
  value: string | null
  orientation: 'horizontal' | 'vertical'
  hiddenUntilFound: boolean
  /** Where the last change went. */
  direction: ActivationDirection
  /** Whose panel is leaving. */
  exiting: readonly string[]
  /** The tab that the Tab key reaches. */
  stop: string | null
  /**
   * A copy of the set of bound panels, written a microtask after it changes.
   */
  panels: readonly string[]
  /** What the tabs are; a button where nothing is said. */
  elements: Readonly<Record<string, ElementKind>>
}

type Details = Partial<ChangeReason>

/**
 * Each name is both a field of the measured rect and the end of an `--active-tab-` property, so
 * styles depend on the spelling.
 */
const RECT_KEYS = ['left', 'right', 'top', 'bottom', 'width', 'height'] as const

/** As little scrolling as brings it into view. Places before the start are negative in text from right to left. */
const nearest = (scroll: number, size: number, start: number, length: number) =>
  Math.min(start, Math.max(scroll, start + length - size))

export function createTabsApi(ctx: PrimitiveContext<TabsOptions, TabsState>) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)
  // Values whose panel is bound now. `leaving` asks this set and not the store, whose copy lags
  // behind.
  const panels = new Set<string>()
  // Makes the indicator measure again when items come or go, which can move the active tab while
  // the value stays.
  const listChanged = createSignal()
  /** The tabs have been counted once. */
  let reported = false
  /** There has been another value before this one. */
  let changed = false
  /** The key by which a tab that is a link is being clicked. */
  let keyEvent: KeyboardEvent | null = null

  // Which tab is which -----------------------------------------------------------------------------------------------------

  const roving = createRovingFocus(ctx, {
    key: 'stop',
    remember: false,
    orientation: () => store.get().orientation,
    loop: () => options().loop ?? true,
    disabled: ({ props }) => Boolean(props.disabled),
    preferred: ({ props }) => props.value === store.get().value,
    // While the value is null each enabled tab qualifies; after that just the tab that carries the
    // value, even if it is disabled.
    claims: ({ value }, { props }) => (value === null ? !props.disabled : props.value === value),
    onItemsChange: settleValue,
  })

  const tabOf = (value: string | null) => roving.items().find(({ props }) => props.value === value)
  // A value without a tab counts as enabled, so it can be set before its tab is there.
  const isDisabled = (value: string | null) => Boolean(tabOf(value)?.props.disabled)

  /** Until the tabs have been counted, the one that would be chosen looks chosen already. */
  function shows(state: TabsState, part: RovingPart): boolean {
    // An owner's null counts as known: no tab looks chosen then, not even the one with the tab
    // stop.
    const isKnown = reported || state.value !== null || options().value !== undefined
    return isKnown ? part.props.value === state.value : roving.tabIndex(state, part) === '0'
  }

  // Without an owner's `value`, a value that has no tab, null included, gives way to the first
  // enabled tab. With a disabled, b and c enabled and the value gone, that is b. If all are
  // disabled, the value stays as it is.
  function settleValue() {
    const isFirst = !reported
    reported = true
    const items = roving.items()
    const isThere = items.some(({ props }) => props.value === store.get().value)
    const next = items.find(({ props }) => !props.disabled)?.props.value
    if (options().value === undefined && !isThere && next !== undefined) {
      // The first choice is a starting point and not a change, so it goes past the setter and
      // gives no reason.
      if (isFirst) settleSilently(next)
      else set('value', next, { reason: 'item-removed' })
    }
    listChanged.tell()
  }

  // Changing ---------------------------------------------------------------------------------------------------------------

  function directionOf(from: string | null, to: string | null): ActivationDirection {
    // Compares the drawn edges, so a row from right to left needs no case of its own: from left
    // 200 to left 80 is "left". A null value or a missing tab gives "none".
    const [old, now] = [from, to].map((value) => tabOf(value)?.el.getBoundingClientRect())
    if (!old || !now) return 'none'
    if (store.get().orientation === 'vertical') return now.top > old.top ? 'down' : now.top < old.top ? 'up' : 'none'
    return now.left > old.left ? 'right' : now.left < old.left ? 'left' : 'none'
  }

  // A panel that is chosen again stops leaving: from b to a, with a still in `exiting`, gives just
  // b. A value without a bound panel isn't added, since nothing would end its exit.
  function leaving(from: string | null, to: string | null, exiting: readonly string[]): readonly string[] {
    const still = exiting.filter((key) => key !== to)
    return from !== null && panels.has(from) && !still.includes(from) ? [...still, from] : still
  }

  // The value that the subscription below has dealt with. The store also tells of other fields, so
  // a comparison is needed.
  let last = store.get().value
  function settleSilently(value: string) {
    // Has to come before the write, or the subscription would take it for a change and set off
    // direction and exits.
    last = value
    store.set({ value })
    roving.queueCheck()
  }

  store.subscribe(() => {
    const { value, exiting } = store.get()
    if (value === last) return
    const before = last
    // Moved on before the write below, which calls this listener again: that call finds nothing
    // new and returns.
    last = value
    changed = true
    store.set({ direction: directionOf(before, value), exiting: leaving(before, value, exiting) })
    roving.check()
    revealTab(value)
  })

  deriveStateFromOptions(ctx, ['direction', 'exiting', 'stop'], ({ value }, state) => {
    if (value === undefined || value === state.value) return undefined
    // Undefined when no tab answers; `stop` is then left out of the result instead of being
    // overwritten.
    const stop = roving.stopFor(({ props }) => props.value === value)
    return {
      direction: directionOf(state.value, value),
      exiting: leaving(state.value, value, state.exiting),
      ...(stop === undefined ? {} : { stop }),
    }
  })

  /** In a row that is longer than its place. What has the focus the browser has brought into view itself. */
  function revealTab(value: string | null) {
    const list = ctx.element('list')
    const tab = tabOf(value)?.el
    if (!list || !tab || tab.contains(tab.ownerDocument.activeElement)) return
    if (list.scrollWidth <= list.clientWidth && list.scrollHeight <= list.clientHeight) return
    const { left, top, width, height } = offsetRectWithin(tab, list)
    // With 300 px in view at scroll 0, a tab from 350 to 430 gives max(0, 130) = 130, and its far
    // edge just shows. From scroll 400 it gives min(350, 400) = 350, its near edge. A tab longer
    // than the view ends up at its start.
    list.scrollLeft = nearest(list.scrollLeft, list.clientWidth, left, width)
    list.scrollTop = nearest(list.scrollTop, list.clientHeight, top, height)
  }

  // False for a disabled tab, else what the setter answers. Null and values without a tab go
  // through to it.
  function setValue(value: string | null, { reason = 'imperative', event }: Details = {}): boolean {
    return !isDisabled(value) && set('value', value, { reason, event })
  }

  // The person's doing -----------------------------------------------------------------------------------------------------

  function press(el: HTMLElement, value: string, disabled: boolean, event: MouseEvent) {
    // Keeps a disabled tab that is a link from being followed.
    if (disabled) return event.preventDefault()
    if (opensElsewhere(event, el)) return
    // Comes before the new value: `revealTab` then finds the focus in this tab and leaves the
    // scroll position alone.
    focusWithoutScroll(el)
    setValue(value, keyEvent ? { reason: 'list-navigation', event: keyEvent } : { reason: 'item-press', event })
  }

  // `click()` runs its handlers before it returns, so `press` sees the key and reports navigation.
  // Clearing it afterwards keeps a later click of the pointer from being put down to that key.
  function clickLink(el: HTMLElement, event: KeyboardEvent) {
    keyEvent = event
    try {
      el.click()
    } finally {
      keyEvent = null
    }
  }

  function keydown(event: KeyboardEvent) {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    // Just keys pressed on a tab itself count, not those from something inside it.
    const item = roving.items().find(({ el }) => el === event.target)
    if (!item) return
    if (event.key === 'Enter' || event.key === ' ') {
      const kind = elementKind(item.el)
      // The browser turns these keys into a click, which arrives in `press`; acting here as well
      // would choose twice.
      if (kind === 'button' || (kind === 'link' && event.key === 'Enter')) return
      event.preventDefault()
      if (kind === 'link') item.el.click()
      else if (!item.props.disabled) setValue(item.props.value, { reason: 'item-press', event })
      return
    }
    const move = roving.keydown(event, item.el)
    // Manual activation ends here: the focus has been dealt with, the value stays.
    if (!move || move.key === move.from || options().activation === 'manual') return
    const to = roving.items().find(({ key }) => key === move.key)
    if (!to || to.props.disabled) return
    // A link is clicked and not merely chosen, so that it is followed too.
    if (elementKind(to.el) === 'link') clickLink(to.el, event)
    else setValue(to.props.value, { reason: 'list-navigation', event })
  }

  // Elements ---------------------------------------------------------------------------------------------------------------

  let scheduled = false
  // Panels bound in one go lead to a single write, which reads the set as it stands by then.
  function publishPanels() {
    if (scheduled) return
    scheduled = true
    queueMicrotask(() => {
      scheduled = false
      store.set({ panels: [...panels] })
    })
  }

  // Also called when a panel is unbound halfway through its exit, so that its value doesn't stay
  // in the list.
  const finishExit = (value: string) => store.set({ exiting: store.get().exiting.filter((key) => key !== value) })

  function bindTab(el: HTMLElement, part: PartRecord): Cleanup {
    const { value } = part.props
    const kind = elementKind(el)
    const { elements } = store.get()
    // Nothing is written for a button, which is what a missing entry stands for.
    if ((elements[value] ?? 'button') !== kind) store.set({ elements: { ...elements, [value]: kind } })
    return roving.bind(el, part)
  }

  function bindPanel(el: HTMLElement, part: PartRecord): Cleanup {
    const { value } = part.props
    const isSelected = () => showsPanel(store.get(), value)
    const isLeaving = () => store.get().exiting.includes(value)
    panels.add(value)
    publishPanels()
    const presence = bindFindablePresence(el, {
      // A leaving panel stays shown, or its exit would have nothing to show.
      shown: () => isSelected() || isLeaving(),
      findable: () => part.props.hiddenUntilFound ?? store.get().hiddenUntilFound,
      reveal: (event) => void setValue(value, { reason: 'find-in-page', event }),
    })
    const tabStop = keepTabStop(el, () => true)

    let was = isSelected()
    // The panel that is there from the start appears without a transition; one bound after a
    // change gets it.
    let transition = was && changed ? startEnterTransition(el) : undefined
    const stop = subscribeStoreAndProps(part, () => {
      presence.check()
      // The listener also hears of other fields and props; just a flip of the selection goes on
      // from here.
      if (isSelected() === was) return
      was = !was
      // Ends the running transition first, as a quick change back could otherwise leave two at
      // work on one element.
      transition?.()
      transition = undefined
      el.toggleAttribute('data-selected', was)
      if (was) transition = startEnterTransition(el)
      else if (isLeaving()) transition = startExitTransition(el, () => finishExit(value))
    })
    return () => {
      stop()
      presence()
      tabStop.stop()
      transition?.()
      panels.delete(value)
      finishExit(value)
      publishPanels()
    }
  }

  /** A panel asks for its tab, which has been drawn before it. */
  const showsPanel = (state: TabsState, value: string) => shows(state, { key: value, props: { value, disabled: true } })

  return {
    getValue: () => store.get().value,
    setValue,
    select: setValue,
    focus: () => roving.focus(),
    internal: {
      shows,
      showsPanel,
      tabIndex: roving.tabIndex,
      press,
      keydown,
      bindTab,
      bindPanel,

      bindIndicator(el: HTMLElement): Cleanup {
        const write = (rect: RectWithin | undefined) => {
          for (const key of RECT_KEYS) {
            // The rect goes straight into the style of the element; without a rect the properties
            // are removed, so no old place lingers.
            if (rect) el.style.setProperty(`--active-tab-${key}`, `${rect[key]}px`)
            else el.style.removeProperty(`--active-tab-${key}`)
          }
        }
        return trackIndicatorRect({
          list: () => ctx.element('list') ?? el.parentElement,
          active: () => tabOf(store.get().value)?.el ?? null,
          itemSelector: '[role="tab"]',
          subscribe(listener) {
            let value = store.get().value
            const stops = [
              listChanged.on(listener),
              store.subscribe(() => {
                // Lets writes of other fields, such as `stop` or `exiting`, pass without a new
                // measurement.
                if (store.get().value === value) return
                value = store.get().value
                listener()
              }),
            ]
            return () => {
              for (const stop of stops) stop()
            }
          },
          write,
        })
      },
    },
  }
}
