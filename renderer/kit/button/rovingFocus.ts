/**
 * One stop for Tab among controls that stand in a line; arrows move the focus between them. The stop is a key of the
 * component's store, so that each part renders its `tabindex` from the state.
 */
import {
  arrowKeyStep,
  firstValueLatch,
  type Orientation,
  rovingTabStop,
  stepIndex,
} from '#renderer/kit/collection/navigation.ts'
import { createDomOrderedRegistry } from '#renderer/kit/core/focus/documentOrder.ts'
import { activeElementDeep, isRtlElement, listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { onPartProps, Part } from '#renderer/kit/core/parts/registry.ts'
import type { Cleanup, Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'

export interface RovingPart {
  readonly key: string
  readonly props: Loose
}

export interface RovingItem extends RovingPart {
  readonly el: HTMLElement
}

export interface RovingFocusConfig<S extends object = Loose> {
  /** The key of the store that holds the stop. */
  key: keyof S & string
  /** Whether the part that had the focus last is the stop. Else it is the preferred one. */
  remember?: boolean
  orientation?(): Orientation
  /** Can't be the preferred stop. */
  disabled?(part: RovingPart): boolean
  /** Whether the part can have the focus at all. */
  focusable?(part: RovingPart): boolean
  /** The stop while nothing is remembered: the selected tab, the pressed toggle. */
  preferred?(part: RovingPart): boolean
  /** Whether the part may be the stop of the first render, before anybody knows them all. */
  claims?(state: S, part: RovingPart): boolean
  /** In place of the arrows. */
  move?(event: KeyboardEvent, around: { from: RovingItem; items: readonly RovingItem[]; rtl: boolean }): Loose
  /** Goes round at the ends. */
  loop?(): boolean
  onItemsChange?(): void
}

export interface RovingMove {
  key: string
  from: string
  shift: boolean
}

interface FocusRequest {
  key: string
  /** What had the focus. When something else has it by now, the person has gone on. */
  from: Element | null
  /** The focused part has left, and may come back under another key. */
  left: boolean
  rememberedBefore: string | null
}

export type RovingFocus = ReturnType<typeof createRovingFocus>

export function createRovingFocus<S extends object>(
  { store, onDestroy }: Pick<PrimitiveContext<Loose, S>, 'store' | 'onDestroy'>,
  config: RovingFocusConfig<S>,
) {
  const { remember: remembers = true, disabled = () => false, focusable = () => true, preferred = () => false } = config
  const registry = createDomOrderedRegistry<{ key: string; el: HTMLElement; part: RovingPart }>()
  const isFirstClaim = firstValueLatch<string>()
  let remembered: string | null = null
  let request: FocusRequest | null = null
  let lastFocused: HTMLElement | null = null

  const stopIn = (state: S) => (state as Loose)[config.key] as string | null
  const setStop = (key: string | null) => store.set({ [config.key]: key } as Loose)
  let seen = stopIn(store.get())

  // The stop -----------------------------------------------------------------------------------------------------------

  /** Nothing while it can't be told. */
  function choose(prefers: (part: RovingPart) => boolean): string | null | undefined {
    const entries = registry.list().map(({ key, part }) => ({
      key,
      focusable: focusable(part),
      disabled: disabled(part),
      preferred: prefers(part),
    }))
    const isComing = request && !entries.some((entry) => entry.key === request!.key && entry.focusable)
    return !entries.length || isComing ? undefined : rovingTabStop(entries, remembered)
  }

  function check() {
    const stop = choose(preferred)
    if (stop !== undefined) setStop(stop)
  }

  let scheduled = false
  let partsChanged = false

  function scheduleCheck() {
    if (scheduled) return
    scheduled = true
    queueMicrotask(() => {
      scheduled = false
      check()
      completeRequest()
      if (!partsChanged) return
      partsChanged = false
      config.onItemsChange?.()
    })
  }

  onDestroy(
    store.subscribe(() => {
      const stop = stopIn(store.get())
      if (stop === seen && registry.size()) scheduleCheck()
      seen = stop
    }),
  )

  function remember(key: string) {
    if (!remembers) return
    remembered = key
    setStop(key)
  }

  // The focus ----------------------------------------------------------------------------------------------------------

  function takesFocus(el: HTMLElement): boolean {
    el.focus()
    return activeElementDeep(el.ownerDocument) === el
  }

  /** For a part that isn't there yet. It has until the next task to come. */
  function requestFocus(key: string, from: Element | null, left = false) {
    const mine = { key, from, left, rememberedBefore: remembered }
    request = mine
    if (!left) {
      if (remembers) remembered = key
      setStop(key)
    }
    afterTask(() => {
      if (request !== mine) return
      completeRequest()
      if (request !== mine) return
      request = null
      if (remembered === mine.key) remembered = mine.rememberedBefore
      scheduleCheck()
    })
  }

  function completeRequest() {
    const entry = request && registry.get(request.key)
    if (!entry?.el.isConnected || !focusable(entry.part)) return
    const active = activeElementDeep(entry.el.ownerDocument)
    const hasGoneOn = active && active !== request!.from && active !== entry.el.ownerDocument.body
    if (hasGoneOn || takesFocus(entry.el)) request = null
  }

  function focus(key?: string) {
    const entry = registry.get(key ?? seen ?? '') ?? (key === undefined ? registry.list()[0] : undefined)
    if (entry && focusable(entry.part) && takesFocus(entry.el)) return
    const wanted = key ?? entry?.key
    if (wanted !== undefined) requestFocus(wanted, activeElementDeep(document))
  }

  // The parts ----------------------------------------------------------------------------------------------------------

  const items = (): RovingItem[] =>
    registry
      .list()
      .filter(({ part }) => focusable(part))
      .map(({ key, el, part: { props } }) => ({ key, el, props }))

  function bind(el: HTMLElement, part: RovingPart): Cleanup {
    const { key } = part
    const remove = registry.add({ key, el, part })
    if (request?.left && request.from === el) {
      request.key = key
      remember(key)
      setStop(key)
      if (activeElementDeep(el.ownerDocument) === el) lastFocused = el
    }
    const stops = [
      listen(el, 'focus', () => {
        lastFocused = el
        remember(key)
      }),
      // An element that is taken away loses the focus too, just before its part hears of it.
      listen(el, 'blur', () => queueMicrotask(() => lastFocused === el && !hasFocus(el) && (lastFocused = null))),
      part instanceof Part ? onPartProps(part, scheduleCheck) : undefined,
    ]
    partsChanged = true
    scheduleCheck()
    return () => {
      for (const stop of stops) stop?.()
      remove()
      const fellToPage = lastFocused === el && activeElementDeep(el.ownerDocument) === el.ownerDocument.body
      if ((hasFocus(el) || fellToPage) && !request && stopIn(store.get()) === key) requestFocus(key, el, true)
      partsChanged = true
      scheduleCheck()
    }
  }

  return {
    bind,
    items,
    check,
    focus,
    remember,
    /** For a change that neither the store nor the props of a part tell. */
    queueCheck: scheduleCheck,

    tabIndex(state: S, part: RovingPart): '0' | '-1' {
      const stop = stopIn(state)
      if (stop !== null) return stop === part.key ? '0' : '-1'
      const claims = config.claims ? config.claims(state, part) : !disabled(part) && focusable(part)
      return isFirstClaim(part.key, claims) ? '0' : '-1'
    },

    /** Answers when the key was for this: the focus has moved, or is about to. */
    keydown(event: KeyboardEvent, el: HTMLElement): RovingMove | undefined {
      if (event.defaultPrevented || event.altKey) return undefined
      const all = items()
      const at = all.findIndex((item) => item.el === el)
      const from = all[at]
      if (!from) return undefined
      const rtl = isRtlElement(el)
      let target: string | null | undefined
      if (config.move) target = config.move(event, { from, items: all, rtl })
      else if (!event.ctrlKey && !event.metaKey) {
        const step = arrowKeyStep(event.key, config.orientation?.() ?? 'vertical', rtl)
        if (step !== undefined) target = all[stepIndex(at, step, all.length, config.loop?.() ?? false)]!.key
      }
      if (target === undefined || target === null) return undefined
      event.preventDefault()
      const to = all.find(({ key }) => key === target)
      if (target !== from.key && !(to && takesFocus(to.el))) requestFocus(target, el)
      return { key: target, from: from.key, shift: event.shiftKey }
    },

    /** The stop, were these the preferred parts. Nothing when there are none. */
    stopFor(predicate: (part: RovingPart) => boolean): string | null | undefined {
      return registry.list().some(({ part }) => predicate(part)) ? choose(predicate) : undefined
    },
  }
}

const hasFocus = (el: HTMLElement) => activeElementDeep(el.ownerDocument) === el
