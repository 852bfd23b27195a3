/**
 * What the page shows of folders that aren't there yet. Whoever builds one of these imports it where the slot stands now,
 * and takes the slot away.
 */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'

export const Gallery = componentSlot()
export const FloatingApp = componentSlot<{ solid: boolean }>()

/** The dialogs that connect a provider or an agent, and that ask for a key of a cloud computer. */
export const ConnectHost = componentSlot()
export const CloudKeyHost = componentSlot()
/** A hook: what the second one is asked for. */
export const useKeyAsk = slot((): object | null => null)

/** Keeps what is changed in the settings and not saved, for one person and one sign-in. */
export const UnsavedEditsProvider = componentSlot<{ owner: string; children: ReactNode }>(({ children }) => children)
/** Brings the focus back when what had it is gone. */
export const useFocusRecovery = slot(() => {})

export const Creature = componentSlot<{ size: number; hollow?: boolean; morphing?: boolean; interactive?: boolean }>()
export const ConnectionDetails = componentSlot<{ state: HostState; api: HostApi }>()
