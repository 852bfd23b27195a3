/** Somebody outside a conversation has asked to see what it waits for. Its view does that as soon as it can. */
import { systemClock } from '#core/clock.ts'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { createStore } from 'zustand/vanilla'
import { useStore } from 'zustand'

/** Later than this, the focus would move for no reason that the person remembers. */
export const REVEAL_MS = 10_000

export interface Need {
  /** The conversation. */
  id: string
  approvalId?: string | null
  questionId?: string | null
  /** To the button that skips the question. */
  skips?: boolean
}

export interface RevealRequest extends Need {
  at: number
  stillWaits: StillWaits
  nonce: number
}

const request = createStore<RevealRequest | null>(() => null)
let nonces = 0

export const revealNeed = (need: Need): void =>
  request.setState({ ...need, at: systemClock.elapsed(), stillWaits: personWaits(), nonce: ++nonces }, true)

export const clearReveal = (): void => request.setState(null, true)

export function pendingReveal(id: string): RevealRequest | null {
  const asked = request.getState()
  if (asked?.id !== id) return null
  if (systemClock.elapsed() - asked.at < REVEAL_MS && asked.stillWaits()) return asked
  clearReveal()
  return null
}

/** Another number with every request; 0 without one. */
export const useRevealNonce = (): number => useStore(request, (asked) => asked?.nonce ?? 0)
