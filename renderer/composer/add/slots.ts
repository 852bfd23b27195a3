import { componentSlot } from '#renderer/foundation/slots.ts'

/** The submenus for what the person can name in a message. What is chosen there is written into it. */
export const ToolSubmenus = componentSlot<{
  cloud: boolean
  onSkill(name: string): void
  onPlugin(name: string): void
  onConnector(name: string): void
}>()
