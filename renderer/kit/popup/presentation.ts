/** How a popup is shown. All have their usual form: beside their trigger, or as a dialog. */
import type { PopupController, PrimitiveStore } from '#renderer/kit/core/types.ts'
import type { PopupState, PopupWiring, Presentation, PresentationHook } from './types.ts'

export function PopupPresentation(
  store: PrimitiveStore<PopupState>,
  popup: () => PopupController,
  usual: Presentation,
): PresentationHook {
  const resolve = () => usual
  return {
    resolve,
    open: () => store.set({ presentation: resolve() }),
    bind: (el, config) => popup().bind(el, config),
  }
}

export function presentationChoice({ store, preset, popup }: PopupWiring): PresentationHook {
  const usual = preset.behavior === 'dialog' ? 'dialog' : 'popover'
  store.set({ presentation: usual })
  return PopupPresentation(store, () => popup, usual)
}
