/** Questions to the browser about the system; where it can't answer, the answer is no. */
import type { Off } from '#core/signal.ts'

const ask = (query: string): MediaQueryList | undefined => globalThis.matchMedia?.(query)

const lightQuery = '(prefers-color-scheme: light)'
const contrastQuery = '(prefers-contrast: more)'
const motionQuery = '(prefers-reduced-motion: reduce)'

export const prefersLightScheme = (): boolean => ask(lightQuery)?.matches ?? false
export const prefersMoreContrast = (): boolean => ask(contrastQuery)?.matches ?? false
export const prefersLessMotion = (): boolean => ask(motionQuery)?.matches ?? false

function follow(query: string, heard: () => void): Off {
  const list = ask(query)
  list?.addEventListener('change', heard)
  return () => list?.removeEventListener('change', heard)
}

export const followLightScheme = (heard: () => void): Off => follow(lightQuery, heard)
export const followMoreContrast = (heard: () => void): Off => follow(contrastQuery, heard)
export const followLessMotion = (heard: () => void): Off => follow(motionQuery, heard)
