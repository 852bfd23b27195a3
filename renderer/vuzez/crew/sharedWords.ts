/**
 * The words that a specialist has both on this computer and in an account. What somebody has written on one side since both
 * had the same, the other takes over.
 */
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import type { AccountAgent } from './accountAgents.ts'

const names = ['name', 'purpose', 'instructions'] as const

export type SharedWords = Record<(typeof names)[number], string>

export const sharedOf = ({ name, purpose, instructions = '' }: VuzezIdentity): SharedWords => ({
  ...{ name, purpose, instructions },
})

/** `agreed` is what both had last. Where both have changed since, what stands here holds. */
export function compareWords(here: SharedWords, agent: AccountAgent, agreed: Partial<SharedWords> = {}) {
  const { name, about: purpose, instructions } = agent
  const there = { name, purpose, instructions: instructions?.trim() ?? here.instructions }
  const others = names.filter((one) => here[one] !== there[one])
  const newer = others.filter((one) => here[one] === agreed[one])
  const isLost = others.includes('instructions') && !newer.includes('instructions')
  return {
    both: { ...here, ...Object.fromEntries(newer.map((one) => [one, there[one]])) },
    /** In which they differ. */
    others,
    /** Instructions that nobody would have any more. */
    lost: isLost && there.instructions !== agreed.instructions ? there.instructions : '',
  }
}
