import type { PopupListOptions, PopupListState } from '#renderer/kit/pickers/popupList/popupListState.ts'

export interface ComboboxOptions extends PopupListOptions {
  /** With so many chosen, the other rows can't be. */
  maxSelected?: number
  /** True: the first row that matches. "always": one also when nothing is typed. */
  autoHighlight?: boolean | 'always'
  /** With several values: what was typed stays when a row is chosen. */
  keepQuery?: boolean
  /** What was typed is a value too. */
  allowCustomValue?: boolean
}

export interface ComboboxState extends PopupListState {
  maxSelected?: number
  /** Typed, and not yet settled into a value. */
  dirty: boolean
  /** The field stands outside the popup. */
  inlineInput: boolean
}
