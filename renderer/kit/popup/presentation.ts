/**
 * How a popup is shown: in its usual form, beside its trigger or as a dialog; or as a sheet, where the page asks for it.
 * What a sheet needs is loaded then, or at leisure on a screen where one may be needed.
 */
import { whenIdle } from '#renderer/kit/core/page/timing.ts'
import type { PopupController, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { registerPopupElement } from '#renderer/kit/overlay/layers.ts'
import type * as SheetPresentation from '#renderer/kit/sheet/presentSheet.ts'
import type { PopupState, PopupWiring, Presentation, PresentationHook, PresentationOption } from './types.ts'

const TOUCH = '(pointer: coarse)'
const SMALL_TOUCH = `(max-width: 640px) and ${TOUCH}`

let sheets: Promise<typeof SheetPresentation> | undefined

const loadSheetPresentation = () =>
  (sheets ??= import('#renderer/kit/sheet/presentSheet.ts').catch((error: unknown) => {
    sheets = undefined
    throw error
  }))

/** A list comes half way and can be pulled up; everything else is as high as what it holds. */
export const LIST_SHEET_SNAP_POINTS = [0.5, 1] as const

export function PopupPresentation(
  store: PrimitiveStore<PopupState>,
  popup: () => PopupController,
  option: () => PresentationOption | undefined,
  usual: Presentation,
  dismissible: () => boolean,
): PresentationHook {
  const resolve = () => {
    const asked = option()
    return asked === 'sheet' || (asked === 'auto' && matchMedia(SMALL_TOUCH).matches) ? 'sheet' : usual
  }
  const open = () => store.set({ presentation: resolve() })

  const atFirst = option()
  if (atFirst === 'sheet') open()
  if (!sheets && (atFirst === 'sheet' || (atFirst === 'auto' && matchMedia(TOUCH).matches))) {
    whenIdle(() => {
      loadSheetPresentation().then(
        ({ prepareVariables }) => prepareVariables(),
        () => {},
      )
    })
  }

  return {
    resolve,
    open,
    bind(el, config = {}) {
      // It was open before anybody could say how.
      if (popup().opener() === 'initial' && store.get().open && option() === 'auto') queueMicrotask(open)
      if (store.get().presentation !== 'sheet') return popup().bind(el, config)
      el.hidden = true
      let there = true
      let unbind = registerPopupElement(el)
      const bindAs = (bind: () => () => void) => {
        if (!there) return
        unbind()
        unbind = bind()
      }
      loadSheetPresentation().then(
        ({ presentSheet }) => bindAs(() => presentSheet(el, popup(), { dismissible, ...config })),
        () => bindAs(() => popup().bind(el, config)),
      )
      return () => {
        there = false
        unbind()
      }
    },
  }
}

export function presentationChoice({ store, preset, popup, options, rules }: PopupWiring): PresentationHook {
  const usual = preset.behavior === 'dialog' ? 'dialog' : 'popover'
  store.set({ presentation: usual })
  const option = () => (rules.presentation ? rules.presentation() : options().presentation)
  const dismissible = () => options().dismissible !== false
  return PopupPresentation(store, () => popup, option, usual, dismissible)
}
