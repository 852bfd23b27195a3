import type { ModalSetting, PopupOptions, PopupState, Presentation } from './types.ts'

export function initialPopupState({ open, defaultOpen = false }: PopupOptions): PopupState {
  const isOpen = open ?? defaultOpen
  return {
    open: isOpen,
    mounted: isOpen,
    trigger: null,
    payload: undefined,
    titled: null,
    described: false,
    modal: false,
    presentation: 'popover',
  }
}

/** A sheet covers the page, so the page rests beneath it unless told otherwise. */
export const resolveModalSetting = (
  presentation: Presentation,
  option: ModalSetting | undefined,
  fallback: ModalSetting,
): ModalSetting => option ?? (presentation === 'sheet' || fallback)

/** Read out of a text: menus and lists know no more than these. */
export function parseModalOption(text: string | null): ModalSetting | undefined {
  const modal = parseDialogModalOption(text)
  return modal === 'trap-focus' ? true : modal
}

export function parseDialogModalOption(text: string | null): ModalSetting | undefined {
  if (text === null) return undefined
  return text === 'pointer' || text === 'trap-focus' ? text : text !== 'false'
}
