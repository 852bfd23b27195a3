/** One heading, and what it opens. */
import { bindFormDisabled, isDisabledState } from '#renderer/kit/collection/forms.ts'
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import type { ChangeDetails, ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import {
  activateOnKey,
  bindDisclosurePanel,
  createReasonMemory,
  focusWithoutScroll,
  makeButtonLike,
  openingKind,
  subscribeStoreAndProps,
} from './disclosurePanel.ts'
import { hiddenAttr } from './findable.ts'

export interface CollapsibleOptions {
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?(open: boolean, details: ChangeDetails): void
  /** It has come to rest. */
  onOpenChangeComplete?(open: boolean): void
  disabled?: boolean
  controller?: object | null
}

export interface CollapsibleState {
  open: boolean
  disabled: boolean
  formDisabled: boolean
  /** Closing, and still to be seen. */
  exiting: boolean
  /** Whether the panel is on the page. */
  panel: boolean
}

type Details = Partial<ChangeReason>

/**
 * Opening and closing go through `setOpen`; the store listener then settles why it opened and
 * whether the panel must still be seen closing. The panel binding reads both through `internal`
 * and reports back when it has come to rest.
 */
export function createCollapsibleApi(ctx: PrimitiveContext<CollapsibleOptions, CollapsibleState>) {
  const { store } = ctx
  const set = createControlledSetter(ctx)
  const reasons = createReasonMemory()
  let opening: string | undefined
  // A section open from the start causes no change here, so `opening` stays undefined and the
  // panel appears as 'mount', without a transition.
  let wasOpen = store.get().open

  store.subscribe(() => {
    const { open, panel } = store.get()
    if (open === wasOpen) return
    wasOpen = open
    const reason = reasons.take()
    opening = open ? reason : undefined
    // Without a panel on the page there is nothing to see closing, and no one to report the end of
    // it.
    store.set({ exiting: !open && panel })
  })
  // When the page controls `open`, `state.open` still holds the old value here, so `exiting` can
  // be derived for the incoming one.
  deriveStateFromOptions(ctx, ['exiting'], ({ open }, state) =>
    open === undefined || open === state.open ? undefined : { exiting: !open && state.panel },
  )

  function setOpen(open: boolean, { reason = 'imperative', event }: Details = {}): boolean {
    // Remembered first, because the listener takes the reason when it sees the change. If nothing
    // changed, it is taken back, so that a later change doesn't inherit it.
    reasons.set(reason)
    const changed = set('open', open, { reason, event })
    if (!changed) reasons.take()
    return changed
  }

  return {
    isOpen: () => store.get().open,
    setOpen,
    open: (details?: Details) => setOpen(true, details),
    close: (details?: Details) => setOpen(false, details),
    toggle: (details?: Details) => setOpen(!store.get().open, details),
    focus: () => ctx.element('trigger')?.focus(),
    internal: {
      opening: () => openingKind(opening),
      settled(open: boolean) {
        opening = undefined
        ctx.options().onOpenChangeComplete?.(open)
      },
      exited: () => store.set({ exiting: false }),
      // Both directions wait a microtask. `on` keeps a panel that went away in the meantime from
      // being announced, and the cleanup looks for a panel element again: if another has taken its
      // place, as after a remount, the state stays. Otherwise `exiting` ends too, as no transition
      // will finish it.
      mountPanel(): Cleanup {
        let on = true
        queueMicrotask(() => on && store.set({ panel: true }))
        return () => {
          on = false
          queueMicrotask(() => ctx.element('panel') || store.set({ panel: false, exiting: false }))
        }
      },
      trigger: () => ctx.element('trigger'),
    },
  }
}

const flag = (on: boolean) => (on ? '' : null)

const view = (state: CollapsibleState) => ({ open: state.open, disabled: isDisabledState(state) })

const attrs = (state: CollapsibleState) => ({
  ...openStateAttrs(state.open),
  'data-disabled': flag(isDisabledState(state)),
})

export const collapsible = definePrimitive({
  name: 'collapsible',
  options: {
    open: 'boolean',
    defaultOpen: 'boolean',
    onOpenChange: 'callback',
    onOpenChangeComplete: 'callback',
    disabled: 'boolean',
    controller: 'value',
  },
  state: ({ open, defaultOpen = false, disabled = false }: CollapsibleOptions): CollapsibleState => ({
    open: open ?? defaultOpen,
    disabled,
    formDisabled: false,
    exiting: false,
    panel: false,
  }),
  // An undefined `open` is left out, so that an uncontrolled section keeps its own state when the
  // options change.
  sync: ({ open, disabled = false }) => (open === undefined ? { disabled } : { open, disabled }),
  live: ['panel'],
  controlled: ['open'],
  agent: { actions: ['setOpen'] },
  api: createCollapsibleApi,
  slots: (slot) => ({
    root: slot({ state: view, attrs, bind: (el, { store }) => bindFormDisabled(el, store) }),
    trigger: slot({
      focus: 'native',
      state: view,
      attrs: (state, { id }) => ({
        id: `${id}-trigger`,
        type: 'button',
        'aria-expanded': String(state.open),
        'aria-disabled': isDisabledState(state) ? 'true' : null,
        ...attrs(state),
      }),
      live: liveAttrs((state: CollapsibleState, { id }) => ({ 'aria-controls': state.panel ? `${id}-panel` : null })),
      on: { keydown: (event, { el }) => activateOnKey(event, el) },
      // The trigger is marked by `aria-disabled`, not by the `disabled` attribute, so presses can
      // still arrive and have to be stopped here. Focus moves before the toggle, so the keyboard
      // goes on from the trigger.
      press({ el, store, api }, event) {
        if (isDisabledState(store.get())) return event.preventDefault()
        focusWithoutScroll(el)
        api.toggle({ reason: 'trigger-press', event })
      },
      bind: makeButtonLike,
    }),
    panel: slot({
      props: { keepMounted: 'boolean', hiddenUntilFound: 'boolean' },
      state: view,
      // `exiting` keeps the panel rendered until its closing transition has ended. With either
      // prop it stays rendered for good, closed or not.
      present: ({ open, exiting }, { props }) =>
        open || exiting || Boolean(props.keepMounted) || Boolean(props.hiddenUntilFound),
      attrs: (state, { id, props }) => ({
        id: `${id}-panel`,
        hidden: hiddenAttr(state.open || state.exiting, Boolean(props.hiddenUntilFound)),
        ...attrs(state),
      }),
      bind(el, part) {
        const { store, api } = part
        const unmount = api.internal.mountPanel()
        // `trigger`, `opening`, `settled` and `exited` come from `api.internal`; the rest is given
        // here as functions, so that the binding reads the state and props of the moment.
        const unbind = bindDisclosurePanel(el, {
          // One value serves both directions: 'auto' or '0px' without a width sets height and
          // width alike. While it moves, measured pixels come for each.
          size(panel, height, width = height) {
            panel.style.setProperty('--collapsible-panel-height', height)
            panel.style.setProperty('--collapsible-panel-width', width)
          },
          isOpen: api.isOpen,
          isExiting: () => store.get().exiting,
          isFindable: () => Boolean(part.props.hiddenUntilFound),
          reveal: (event) => void api.open({ reason: 'find-in-page', event }),
          // `hiddenUntilFound` is a prop of the panel and not in the store, so both have to be
          // heard.
          subscribe: (listener) => subscribeStoreAndProps(part, listener),
          ...api.internal,
        })
        // The binding stops listening before `mountPanel` takes the panel out of the state.
        return () => {
          unbind()
          unmount()
        }
      },
    }),
  }),
})
