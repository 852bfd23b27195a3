/** The creature where rooms below this one have a place for it. */
import type { ComponentProps } from 'react'
import type { Creature } from '#renderer/shell/slots.ts'
import { DotPet } from './DotPet.tsx'

/** Its name stands beside it. */
export const SeatedCreature = ({ morphing, ...props }: ComponentProps<typeof Creature>) => (
  <DotPet {...props} morph={morphing} decorative />
)

export const RestingCreature = ({ size }: { size: number }) => <DotPet size={size} restOnly decorative />
