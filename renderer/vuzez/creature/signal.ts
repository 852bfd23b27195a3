/** What the Vuzez is doing, for all creatures of the page that aren't told otherwise. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { VuzezSignal } from '#renderer/foundation/slots.ts'
import type { VuzezMark, VuzezStateName } from '#renderer/foundation/thread/types.ts'

/** Of one Vuzez; whoever knows more of it says so. */
export type CreatureSignal = Pick<VuzezSignal, 'act'> &
  Partial<VuzezSignal> & {
    state?: VuzezStateName
    mark?: VuzezMark | null
    runningJobs?: number
    /** Nobody knows what it does. */
    hollow?: boolean
  }

const current = createStore<{ signal: CreatureSignal | null }>(() => ({ signal: null }))

export const setVuzezSignal = (signal: CreatureSignal | null): void => current.setState({ signal })

export const useVuzezSignal = (): CreatureSignal | null => useStore(current, ({ signal }) => signal)
