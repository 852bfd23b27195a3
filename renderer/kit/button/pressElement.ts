/** What the pressable controls share: any element may be one, and a disabled `fieldset` around them counts. */
import { bindFormDisabled } from '#renderer/kit/collection/forms.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'
import {
  buttonLikeKeydown,
  buttonLikeKeyup,
  buttonRoleSpec,
  type ElementKind,
  elementKind,
} from '#renderer/kit/popup/buttonLike.ts'

export interface PressElementState {
  disabled: boolean
  formDisabled: boolean
  element: ElementKind
}

/** The role, for a root whose kind is in the state. */
export const pressElementRole = buttonRoleSpec(({ element }: PressElementState) => element)

export const flag = (on: boolean | undefined): string | null => (on ? '' : null)

/** Tells the store what the element really is, and whether a `fieldset` disables it. */
export function bindPressElement<S extends PressElementState>(el: HTMLElement, store: PrimitiveStore<S>): Cleanup {
  store.set({ element: elementKind(el) } as Partial<S>)
  return bindFormDisabled(el, store)
}

export const pressKeys = {
  keydown: (event: KeyboardEvent, { el }: { el: HTMLElement }) => buttonLikeKeydown(event, el),
  keyup: (event: KeyboardEvent, { el }: { el: HTMLElement }) => buttonLikeKeyup(event, el),
}
