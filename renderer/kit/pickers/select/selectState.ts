import type { PopupListOptions, PopupListState } from '#renderer/kit/pickers/popupList/popupListState.ts'

export interface SelectOptions extends PopupListOptions {
  /** Shown while nothing is chosen. */
  placeholder?: string
  autoComplete?: string
}

export interface SelectState extends PopupListState {
  /** There is a field that searches the list. */
  searchable: boolean
  placeholder?: string
  autoComplete?: string
}
