/** The creature where rooms below this one have a place for it. */
import type { ComponentProps } from 'react'
import type { CompanionHero } from '#renderer/composer/home/slots.ts'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import type { Creature } from '#renderer/shell/slots.ts'
import { DotPet } from './DotPet.tsx'

/** Its name stands beside it. */
export const SeatedCreature = ({ morphing, ...props }: ComponentProps<typeof Creature>) => (
  <DotPet {...props} morph={morphing} decorative />
)

export const RestingCreature = ({ size }: { size: number }) => <DotPet size={size} restOnly decorative />

/** Its body stands on the text edge, not its canvas. */
export const HomeCreature = ({ name, size }: ComponentProps<typeof CompanionHero>) => (
  <div style={{ marginInlineStart: -0.116 * size }}>
    <DotPet size={size} label={name} morph interactive onPet={() => playCue('pet')} />
  </div>
)
