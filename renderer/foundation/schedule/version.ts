/** Nobody asks again and again whether a routine has run: each change raises a number, and whoever shows it reads anew. */
import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

const version = createStore<{ version: number }>(() => ({ version: 0 }))

/** After each change of routines, runs, check-ins and tasks. */
export const bumpRoutinesVersion = (): void => version.setState(({ version }) => ({ version: version + 1 }))

export const useRoutinesVersion = (): number => useStore(version, ({ version }) => version)

/** The Engine gives another mark after each change that it, or anybody else, has made. */
export function useFollowedSchedule(mark: string | undefined): void {
  const known = useRef(mark)
  useEffect(() => {
    if (mark === undefined || mark === known.current) return
    known.current = mark
    bumpRoutinesVersion()
  }, [mark])
}
