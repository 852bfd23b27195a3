/*
 * Keeps which accordion items are open, closing, mounted and present in one store, and builds the
 * calls that change them. Whatever opens or closes items goes through `setValue`, which asks the
 * item handlers before it hands the list to the controlled setter. A store listener then sees the
 * new list, notes why each item opened and marks those that still have to close visibly. Items and
 * panels register themselves, and their keys reach the store a microtask later. The reason must be
 * remembered before the value is set, or the listener can't find it.
 */
import { isDisabledState } from '#renderer/kit/collection/forms.ts'
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { devWarning } from '#renderer/kit/core/parts/definition.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import { changeSourceResolver, withChangeSource } from '#renderer/kit/core/state/source.ts'
import type { ChangeDetails, ChangeReason, Cleanup, Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createReasonMemory, openingKind } from './disclosurePanel.ts'

export interface AccordionOptions {
  value?: readonly string[]
  defaultValue?: readonly string[]
  onValueChange?(value: readonly string[], details: ChangeDetails): void
  multiple?: boolean
  /** Whether the last one that is open can be closed. */
  collapsible?: boolean
  disabled?: boolean
  keepMounted?: boolean
  /** The browser's search looks into closed panels too, and opens them. */
  hiddenUntilFound?: boolean
  controller?: object | null
}

export interface AccordionState {
  /** The open items. */
  value: readonly string[]
  multiple: boolean
  collapsible: boolean
  disabled: boolean
  formDisabled: boolean
  keepMounted: boolean
  hiddenUntilFound: boolean
  /** Closing, and still to be seen. */
  exiting: readonly string[]
  /** Whose panel is on the page. */
  panels: readonly string[]
  /** As they stand on the page. */
  items: readonly string[]
}

type Details = Partial<ChangeReason>

/**
 * With `multiple` and `collapsible` both off and `value` at ['a'], this holds for 'a' and not for
 * 'b'.
 */
export const isLockedOpen = ({ multiple, collapsible, value }: AccordionState, key: string) =>
  !multiple && !collapsible && value.includes(key)

/**
 * From ['a'], turning 'b' on gives ['a', 'b'] with `multiple` and ['b'] without. A key that is
 * already there gives back the same array; turning off builds a new one even if the key was
 * absent.
 */
export function toggleInList(list: readonly string[], key: string, on: boolean, multiple: boolean): readonly string[] {
  if (!on) return list.filter((each) => each !== key)
  if (list.includes(key)) return list
  return multiple ? [...list, key] : [key]
}

const unique = (keys: readonly string[]) => [...new Set(keys)]

export function createAccordionApi(ctx: PrimitiveContext<AccordionOptions, AccordionState>) {
  const { store } = ctx
  const sourceOf = changeSourceResolver()
  const set = createControlledSetter(ctx, sourceOf)
  const reasons = createReasonMemory()
  // Keys of mounted panels, current at once, while `panels` in the store lags by a microtask.
  const panels = new Set<string>()
  const items = new Map<string, HTMLElement>()
  /** Why an item opened, until it has come to rest. */
  const openings = new Map<string, string>()

  // Closing takes a while --------------------------------------------------------------------------------------------------

  const closingKeys = (before: readonly string[], next: readonly string[], exiting: readonly string[]) => {
    // With 'a' open, 'c' still closing and 'b' next, this gives ['c', 'a']. A key that opens again
    // drops out, one without a panel has nothing to show while closing, and one that is already
    // closing isn't added twice.
    const still = exiting.filter((key) => !next.includes(key))
    return [...still, ...before.filter((key) => !next.includes(key) && panels.has(key) && !exiting.includes(key))]
  }

  let last = store.get().value
  store.subscribe(() => {
    const { value, exiting } = store.get()
    // Compared by identity. `last` moves on before the `store.set` below, so a notification from
    // that call ends here.
    if (value === last) return
    const before = last
    last = value
    const reason = reasons.take()
    for (const key of value) if (!before.includes(key)) openings.set(key, reason)
    for (const key of before) if (!value.includes(key)) openings.delete(key)
    store.set({ exiting: closingKeys(before, value, exiting) })
  })
  // For a value that comes in by the options: `state.value` is still the old list here, so what
  // closes can be worked out from the two.
  deriveStateFromOptions(ctx, ['exiting'], ({ value }, state) =>
    value === undefined || value === state.value
      ? undefined
      : { exiting: closingKeys(state.value, value, state.exiting) },
  )

  const finishExit = (key: string) => store.set({ exiting: store.get().exiting.filter((each) => each !== key) })

  // The items on the page --------------------------------------------------------------------------------------------------

  let scheduled = false
  let itemsChanged = false

  // Items found among the connected parts come first, in that order; registered ones that aren't
  // found there follow. Found ['c', 'a'] with 'a', 'b' and 'c' registered gives ['c', 'a', 'b'].
  function syncItems() {
    itemsChanged = false
    const ordered = connectedParts(ctx as PrimitiveContext, 'item')
      .map(({ props }) => props.value as string)
      .filter((key) => items.has(key))
    store.set({ items: unique([...ordered, ...items.keys()]) })
  }

  // Many registrations in one go lead to a single write. `||=` keeps an item's request alive when
  // a panel registers after it.
  function publishSoon(ofItem = false) {
    itemsChanged ||= ofItem
    if (scheduled) return
    scheduled = true
    queueMicrotask(() => {
      // Reset before the writes, so that a registration they set off gets a microtask of its own.
      scheduled = false
      store.set({ panels: [...panels] })
      if (itemsChanged) syncItems()
    })
  }

  /** An item to which the page gives an id of its own is kept under that. */
  const itemProps = (key: string): Loose => {
    const props = ctx.props('item', key)
    if (props) return props
    for (const part of ctx.parts()) if (part.slot === 'item' && part.props.value === key) return part.props
    return undefined
  }
  const isItemDisabled = (key: string) => Boolean(itemProps(key)?.disabled)
  const triggers = () => connectedParts(ctx as PrimitiveContext, 'trigger')
  const trigger = (key: string) => triggers().find(({ props }) => props.value === key)?.el ?? null

  // Opening and closing ----------------------------------------------------------------------------------------------------

  const isOpen = (key: string) => store.get().value.includes(key)

  // Without `multiple` only the first key counts: ['a', 'b'] becomes ['a']. Callers that must
  // respect locked or disabled items check that beforehand.
  function setValue(list: readonly string[], { reason = 'imperative', event }: Details = {}): boolean {
    const { value, multiple } = store.get()
    const next = multiple ? list : list.slice(0, 1)
    // Items open now are asked before those about to open, and items that stay as they are aren't
    // asked. One cancel ends it with nothing set, though earlier handlers have already been
    // called.
    for (const key of unique([...value, ...next])) {
      const willOpen = next.includes(key)
      const { onOpenChange } = itemProps(key) ?? {}
      if (willOpen === value.includes(key) || !onOpenChange) continue
      const details: ChangeDetails = withChangeSource({ reason, event }, sourceOf(reason, event))
      onOpenChange(willOpen, details)
      if (details.canceled) return false
    }
    reasons.set(reason)
    const changed = set('value', next, { reason, event })
    // A change that didn't happen must not leave its reason to the next one.
    if (!changed) reasons.take()
    return changed
  }

  function change(key: string, on: boolean, details?: Details): boolean {
    const state = store.get()
    if (isOpen(key) === on || (!on && isLockedOpen(state, key))) return false
    return setValue(toggleInList(state.value, key, on, state.multiple), details)
  }

  return {
    getValue: () => store.get().value,
    setValue,
    isOpen,
    open: (key: string, details?: Details) => change(key, true, details),
    close: (key: string, details?: Details) => change(key, false, details),
    toggle: (key: string, details?: Details) => change(key, !isOpen(key), details),

    openAll(details?: Details): boolean {
      if (!store.get().multiple) {
        devWarning('openAll() needs an accordion with `multiple`.', { component: 'accordion', id: ctx.id })
        return false
      }
      // Items that have just registered may still wait for their microtask, and would be missed.
      if (itemsChanged) syncItems()
      const state = store.get()
      const enabled = isDisabledState(state) ? [] : state.items.filter((key) => !isItemDisabled(key))
      return setValue(unique([...state.value, ...enabled]), details)
    },

    closeAll(details?: Details): boolean {
      const state = store.get()
      // What stays open: the locked item, a disabled item, and everything when the whole accordion
      // is disabled.
      const stays = (key: string) => isLockedOpen(state, key) || isDisabledState(state) || isItemDisabled(key)
      return setValue(state.value.filter(stays), details)
    },

    focus(key?: string) {
      const el = key === undefined ? triggers()[0]?.el : trigger(key)
      el?.focus()
    },

    internal: {
      isItemDisabled,
      finishExit,
      trigger,
      opening: (key: string) => openingKind(openings.get(key)),
      // Once the reason is forgotten, `opening` answers 'mount' for this key until it opens anew.
      settled(key: string, open: boolean) {
        openings.delete(key)
        itemProps(key)?.onOpenChangeComplete?.(open)
      },

      registerItem(key: string, el: HTMLElement): Cleanup {
        items.set(key, el)
        publishSoon(true)
        return () => {
          // A newer element may have taken the key before the old one cleans up; its entry must
          // survive.
          if (items.get(key) === el) items.delete(key)
          publishSoon(true)
        }
      },

      registerPanel(key: string): Cleanup {
        panels.add(key)
        publishSoon()
        return () => {
          panels.delete(key)
          // No panel is left to finish the exit, so the key would stay in `exiting`.
          finishExit(key)
          publishSoon()
        }
      },

      /** Items that change places tell nobody. What happens inside one is its own affair. */
      watchOrder(root: HTMLElement): Cleanup {
        const observer = new MutationObserver((records) => {
          // `contains` is also true for the item itself, so children added directly to an item
          // don't count as a change of order.
          const isInside = (target: Node) => [...items.values()].some((item) => item.contains(target))
          if (records.some(({ target }) => !isInside(target))) syncItems()
        })
        observer.observe(root, { childList: true, subtree: true })
        return () => observer.disconnect()
      },
    },
  }
}
