import { useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import { followLessMotion, prefersLessMotion } from '#renderer/foundation/page/media.ts'
import { stillMotion } from './stillMotion.ts'

/** The person wants the creature to stand still, or uses a screen reader. */
export const useVuzezStill = (): boolean => useStore(stillMotion, ({ still }) => still)

/** That, or the system asks everything to move less. */
export function useVuzezStillOrReducedMotion(): boolean {
  const isReduced = useSyncExternalStore(followLessMotion, prefersLessMotion)
  return useVuzezStill() || isReduced
}
