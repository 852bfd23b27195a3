/** What a link has put in the place of the open conversation. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from './hook.ts'

export interface LinkState {
  /** The conversation that it leads to, while nobody knows yet whether there is one. The window shows it as if it were open. */
  sought: string | null
  /** It leads nowhere, and a page that covers everything else says so. */
  isWrong: boolean
}

export const LinkStore = createStore<LinkState>(() => ({ sought: null, isWrong: false }))

export const useLink = hookOf(LinkStore)
