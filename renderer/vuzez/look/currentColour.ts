/** The colour of this window's Vuzez. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { resolveVuzezColor, type VuzezGradient } from './colour.ts'

/**
 * The colour is null at first, and again after a text that resolves to none.
 */
const current = createStore<{ colour: VuzezGradient | null }>(() => ({ colour: null }))

/**
 * Lower case comes first because `resolveVuzezColor` takes no capitals: "#FF8800" would give null.
 */
export const setCurrentVuzezColor = (text: string | null | undefined): void =>
  current.setState({ colour: resolveVuzezColor(text?.toLowerCase()) })

/**
 * Gives the id, not the gradient: a character's key or the written "#rrggbb".
 */
export const useCurrentVuzezColor = (): string => useStore(current, ({ colour }) => colour?.id ?? 'scout')
