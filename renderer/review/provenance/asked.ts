/** The one question about a line or a file that the page answers, and where the focus was when it was asked. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'
import { giveFocus } from '#renderer/shell/stores/elements.ts'

export interface AskedLine {
  path: string
  /** Of the file, counted from 1. */
  line: number
  text: string
}

export type Question = ({ kind: 'line' } & AskedLine) | { kind: 'file'; path: string }

/** Each asking makes a new record, so that the same question is answered anew. */
const ProvenanceAskStore = createStore(() => ({ question: null as Question | null }))
const useAsked = hookOf(ProvenanceAskStore)

export const useProvenanceAsk = (): Question | null => useAsked(({ question }) => question)

/** What one can ask from passes, and so does the answer itself. */
const passing = '[role="menu"], [role="dialog"], [data-provenance]'
let lastFocus: HTMLElement | null = null
let returnFocus: HTMLElement | null = null

document.addEventListener('focusin', ({ target }) => {
  if (target instanceof HTMLElement && !target.closest(passing)) lastFocus = target
})

function ask(question: Question) {
  returnFocus = lastFocus
  ProvenanceAskStore.setState({ question })
}

export const askLineOrigin = ({ path, line, text }: AskedLine): void => ask({ kind: 'line', path, line, text })
export const askFileHistory = (path: string): void => ask({ kind: 'file', path })

/** `goesOn`: the focus is about to go elsewhere. */
export function closeProvenance(goesOn = false): void {
  const back = returnFocus
  returnFocus = null
  if (ProvenanceAskStore.getState().question) ProvenanceAskStore.setState({ question: null })
  if (back?.isConnected && !goesOn) giveFocus(back)
}
