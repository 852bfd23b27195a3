import { lateComponent } from '#renderer/kit/styled/lateComponent.tsx'

/** The creature, at rest and silent; `size` in px. Its place stays empty until somebody draws it. */
export const [restingCreature, fillRestingCreature] = lateComponent<{ size: number }>()
