/**
 * What the window shows of folders above it. Whoever has the thing puts it in, in their `register.ts`; until then nothing is
 * drawn in its place, and what leads there isn't offered.
 */
import { componentSlot, slot } from '#renderer/foundation/slots.ts'

// The three columns ------------------------------------------------------------------------------------------------------

export const SidebarSlot = componentSlot()
/** Stands in for the sidebar while that is away, in the header of whatever the centre shows. */
export const CollapsedSidebarRail = componentSlot()
export const ConversationSlot = componentSlot()
export const RightPanelSlot = componentSlot()
/** The Vuzez's profile, over the right panel. */
export const SideViewSlot = componentSlot()

// What covers the conversation -------------------------------------------------------------------------------------------

export const CustomizeSlot = componentSlot()
export const VuzezSheetSlot = componentSlot()
export const RoutinesSlot = componentSlot()
export const PlacesSlot = componentSlot()
export const FullViewSlot = componentSlot()

// What lies over the window ----------------------------------------------------------------------------------------------

export const SettingsSlot = componentSlot<{ onClose(): void }>()
export const CallSlot = componentSlot()
/** The dialog that connects a provider or an agent. */
export const ConnectHost = componentSlot()

// What is always there, and takes no room of its own until it has something to show ---------------------------------------

export const OceanSlot = componentSlot<{ covered: boolean }>()
export const FloatingBridgeSlot = componentSlot()
export const EnvironmentsSheetSlot = componentSlot()
export const WorkspaceDialogsSlot = componentSlot()
/** What routines and check-ins ask, wherever the person is. */
export const RoutineDialogsSlot = componentSlot()
/** A hook: puts away what has been idle for long. */
export const useIdleArchiver = slot(() => {})

// Pieces that several views show -----------------------------------------------------------------------------------------

export const Creature = componentSlot<{
  size: number
  hollow?: boolean
  morphing?: boolean
  interactive?: boolean
  restOnly?: boolean
  color?: string | undefined
}>()
/** Where plugins may draw. */
export const PluginSeat = componentSlot<{ slot: 'conversation.chat.node' }>()
