/*
 * Draws an agent's brand mark, with the brand's key worked out from both its name and its id.
 */
import type { ReactNode } from 'react'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'

export const AgentMark = ({ service: { id, name } }: { service: ExternalAgent }): ReactNode => (
  <BrandMark kind="agent" name={name} service={brandKeyFor(name, id)} />
)
