/*
 * Fills the `FactOfCall` slot with a part whose module is imported through a callback.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { FactOfCall } from '#renderer/transcript/tools/slots.ts'

fill(
  FactOfCall,
  lazyPart(async () => (await import('./FactOfCall.tsx')).FactOfCall),
)
