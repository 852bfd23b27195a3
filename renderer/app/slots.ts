/**
 * What the page shows of folders that aren't there yet. Whoever builds one of these imports it where the slot stands now,
 * and takes the slot away.
 */
import type { ReactNode } from 'react'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'

/** The dialog that asks for a key of a cloud computer. */
export const CloudKeyHost = componentSlot()
/** A hook: what it is asked for. */
export const useKeyAsk = slot((): object | null => null)

/** Keeps what is changed in the settings and not saved, for one person and one sign-in. */
export const UnsavedEditsProvider = componentSlot<{ owner: string; children: ReactNode }>(({ children }) => children)
