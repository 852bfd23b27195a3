/** What the browser's pane shows of things that are still to come. */
import type { ReactNode } from 'react'
import { componentSlot } from '#renderer/foundation/slots.ts'

export interface WhoseBrowserProps {
  visible: boolean
  /** What is in the person's browser: 'none' is no browser at all, null that nobody knows yet. */
  own: 'page' | 'empty' | 'none' | null
  children: ReactNode
}

/**
 * Where the agent has a computer of its own, the person chooses whose screen the pane shows (`useBrowserMode`); a page that
 * they open is always in theirs. The children are the person's browser.
 */
export const WhoseBrowser = componentSlot<WhoseBrowserProps>(({ children }) => children)
