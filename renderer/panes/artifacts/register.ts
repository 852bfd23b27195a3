/*
 * Puts the artifacts into two slots of the transcript; the strip component is imported dynamically
 * and isn't loaded along with this module.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { InlineArtifactsStrip, turnFileArtifacts } from '#renderer/transcript/slots.ts'
import { turnStripArtifacts } from './model/strip.ts'

fill(turnFileArtifacts, turnStripArtifacts)
fill(
  InlineArtifactsStrip,
  lazyPart(async () => (await import('./InlineArtifactsStrip.tsx')).InlineArtifactsStrip),
)
