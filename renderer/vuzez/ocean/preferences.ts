/** What the person wants to see in the water. */
import { usePref } from '#renderer/foundation/kept/usePref.ts'

export const VISITS = ['never', 'rarely', 'sometimes'] as const

/** How often a large animal swims by. */
export type VuzezVisits = (typeof VISITS)[number]

const isOff = (text: string): text is 'off' => text === 'off'
const isVisits = (text: string): text is VuzezVisits => VISITS.some((visits) => visits === text)

export function useOceanPrefs() {
  const [life, keepLife] = usePref<'off' | 'on'>('ocean-life', isOff, 'on')
  const [visits, keepVisits] = usePref('vuzez-visits', isVisits, 'rarely')
  return {
    life: life === 'on',
    visits,
    setLife: (life: boolean) => keepLife(life ? null : 'off'),
    setVisits: (visits: VuzezVisits) => keepVisits(visits === 'rarely' ? null : visits),
  }
}
