/** What the browser's pane shows of things that are still to come. */
import type { ReactNode } from 'react'
import { componentSlot } from '#renderer/foundation/slots.ts'

/**
 * Where the agent has a computer of its own, the person chooses whose screen the pane shows (`useBrowserMode`); a page that
 * they open is always in theirs. The children are the person's browser.
 */
export const WhoseBrowser = componentSlot<{ visible: boolean; children: ReactNode }>(({ children }) => children)
