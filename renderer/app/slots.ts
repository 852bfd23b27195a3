/**
 * What the page shows of folders that aren't there yet. Whoever builds one of these imports it where the slot stands now,
 * and takes the slot away.
 */
import type { ReactNode } from 'react'
import { componentSlot } from '#renderer/foundation/slots.ts'

/** Keeps what is changed in the settings and not saved, for one person and one sign-in. */
export const UnsavedEditsProvider = componentSlot<{ owner: string; children: ReactNode }>(({ children }) => children)
