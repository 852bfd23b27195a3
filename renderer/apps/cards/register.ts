/*
 * Fills the content slots for plugin cards and pills with lazy parts, whose modules are imported
 * on demand.
 */
import * as content from '#renderer/content/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'

fill(
  content.PluginCard,
  lazyPart(async () => (await import('./PluginCard.tsx')).PluginCard),
)
fill(
  content.PluginPill,
  lazyPart(async () => (await import('./PluginPill.tsx')).PluginPill),
)
