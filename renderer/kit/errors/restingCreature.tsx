import { type ComponentType, createElement, type ReactNode } from 'react'

interface CreatureProps {
  /** In px. */
  size: number
}

let creature: ComponentType<CreatureProps> | null = null

/** Whoever draws the creature puts it in, once, before the pages render. */
export function fillRestingCreature(component: ComponentType<CreatureProps>): void {
  creature = component
}

/** The creature, at rest and silent. Its place stays empty until somebody draws it. */
export const RestingCreature = (props: CreatureProps): ReactNode => (creature ? createElement(creature, props) : null)
