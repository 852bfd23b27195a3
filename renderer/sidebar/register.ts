/*
 * Fills the shell's two sidebar slots on import. The full sidebar is loaded lazily, while the
 * collapsed rail comes in together with this module.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { CollapsedSidebarRail as RailSlot, SidebarSlot } from '#renderer/shell/slots.ts'
import { CollapsedSidebarRail } from './frame/CollapsedSidebarRail.tsx'

// Only main windows have a sidebar.
const Sidebar = lazyPart(async () => (await import('./frame/Sidebar.tsx')).Sidebar)

fill(SidebarSlot, Sidebar)
fill(RailSlot, CollapsedSidebarRail)
