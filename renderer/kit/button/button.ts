/** A button whose press may take a while or fail: until then it takes no other, and tells that it is busy. */
import { isDisabledState } from '#renderer/kit/collection/forms.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { announceWhilePending } from '#renderer/kit/core/parts/pending.ts'
import { runAction } from '#renderer/kit/core/state/action.ts'
import { changeSourceResolver } from '#renderer/kit/core/state/source.ts'
import type { ChangeSource, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { buttonLikeAttrs } from '#renderer/kit/popup/buttonLike.ts'
import { bindPressElement, flag, pressElementRole, type PressElementState, pressKeys } from './pressElement.ts'

type PressDetails = { source: ChangeSource }

export interface ButtonOptions {
  disabled?: boolean
  /** Keeps its place in the tab order while disabled. */
  focusableWhenDisabled?: boolean
  type?: 'button' | 'submit' | 'reset'
  /** What a screen reader hears when the action takes more than a second. */
  pendingAnnouncement?: string
  /**
   * May return a promise: the button is pending until it settles, and a rejection ends up in
   * `error`.
   */
  action?(event: Event, details: PressDetails): unknown
}

export interface ButtonState extends PressElementState {
  focusableWhenDisabled: boolean
  type: string
  pending: boolean
  /** Why the last press failed. */
  error: unknown
}

/**
 * `pending` in the store is the lock: `runAction` sets it through the callback, and the next
 * `press` reads it.
 */
export function createButtonApi({ store, options, ...ctx }: PrimitiveContext<ButtonOptions, ButtonState>) {
  const sourceOf = changeSourceResolver()
  announceWhilePending({ store, options, ...ctx }, () => store.get().pending)

  // `options()` is read at the press, not when the api is made, so the action called is the one
  // given by then. A caller with its own `run` keeps the same lock and error handling.
  function press(event: Event, run = (details: PressDetails) => options().action?.(event, details)) {
    const state = store.get()
    // A refused press loses its default too, or a pending submit button would send its form a
    // second time.
    if (isDisabledState(state) || state.pending) {
      event.preventDefault()
      return
    }
    // Cleared before the action runs, so that a failure told at once by `failed` isn't wiped out
    // again.
    store.set({ error: undefined })
    runAction(run, sourceOf('action', event), {
      pending: (pending) => store.set({ pending }),
      done: () => {},
      failed: (error) => store.set({ error }),
    })
  }

  return { internal: { press } }
}

/**
 * Holds just what comes from the options. `sync` uses it too, so it leaves out `formDisabled`,
 * `element`, `pending` and `error`, which are written while the button lives.
 */
const settingsOf = ({ disabled, focusableWhenDisabled, type = 'button' }: ButtonOptions) => ({
  disabled: Boolean(disabled),
  focusableWhenDisabled: Boolean(focusableWhenDisabled),
  type,
})

export const button = definePrimitive({
  name: 'button',
  options: {
    disabled: 'boolean',
    focusableWhenDisabled: 'boolean',
    type: 'string',
    pendingAnnouncement: 'string',
    action: 'action',
  },
  state: (options: ButtonOptions): ButtonState => ({
    ...settingsOf(options),
    formDisabled: false,
    element: 'unknown',
    pending: false,
    error: undefined,
  }),
  sync: settingsOf,
  // There are thousands, and few are ever pressed.
  asleep: () => true,
  api: createButtonApi,
  slots: (slot) => ({
    root: slot({
      ...pressElementRole,
      focus: 'native',
      state: (state) => ({ disabled: isDisabledState(state), pending: state.pending, error: state.error }),
      attrs(state) {
        const disabled = isDisabledState(state)
        const { element, type, pending, focusableWhenDisabled: focusable } = state
        const attrs = buttonLikeAttrs(element, { disabled, focusable, type })
        // While pending the button gets `aria-disabled` and not the native `disabled`, which could
        // cost it the focus. If it is disabled as well, the choice of `buttonLikeAttrs` stands.
        return {
          ...attrs,
          'aria-disabled': pending && !disabled ? 'true' : attrs['aria-disabled'],
          'aria-busy': pending ? 'true' : null,
          'data-disabled': flag(disabled),
          'data-pending': flag(pending),
        }
      },
      on: pressKeys,
      press: ({ api }, event) => api.internal.press(event),
      asleep: (el, { store }) => bindPressElement(el, store),
    }),
  }),
})
