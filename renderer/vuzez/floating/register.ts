/*
 * Loaded for its effects: it puts the bridge into its shell slot and adds the floating commands to
 * the shell's actions.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { FloatingBridgeSlot } from '#renderer/shell/slots.ts'
import { floatingCommands } from './commands.ts'
import { FloatingBridge } from './FloatingBridge.tsx'

fill(FloatingBridgeSlot, FloatingBridge)
addActions(floatingCommands)
