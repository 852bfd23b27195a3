/** How another part of the window asks the home page to begin the next conversation in a certain mode. */
import { createSignal, type Off } from '#core/signal.ts'

const announced = createSignal<[id: string]>()
/** It waits here for a home page that isn't shown yet. */
let pending: string | null = null

export function announceMode(id: string): void {
  pending = id
  announced.tell(id)
}

export function takeAnnouncedMode(): string | null {
  const id = pending
  pending = null
  return id
}

export const subscribeModeAnnouncements = (listener: (id: string) => void): Off => announced.on(listener)
