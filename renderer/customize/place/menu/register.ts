/*
 * Fills the composer's slot with the tool submenus, whose module is fetched by dynamic import.
 */
import { ToolSubmenus } from '#renderer/composer/add/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'

fill(
  ToolSubmenus,
  lazyPart(async () => (await import('./ToolSubmenus.tsx')).ToolSubmenus),
)
