/*
 * Puts the group of terminal sessions into its sidebar slot on import.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { TerminalSessionsGroup as GroupSlot } from '#renderer/sidebar/slots.ts'
import { TerminalSessionsGroup } from './TerminalSessionsGroup.tsx'

fill(GroupSlot, TerminalSessionsGroup)
