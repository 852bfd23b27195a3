import { useRef, useState } from 'react'
import {
  lockPostureOptions,
  nextRingValue,
  permissionRingOptions,
  type RingValue,
  ringState,
  ringValue,
} from '#renderer/foundation/permissions/options.ts'
import { useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { chooseForNewThreads, chooseForThread, inTurn } from './choices.ts'
import { useThreadPosture } from './useThreadPosture.ts'

/** Where the dial stands, and turning it: for a conversation, or without one for all new ones. */
export function useDial(threadId: string | null) {
  const api = useHost(({ api }) => api)
  const registry = useRegistry()
  const toasts = useToastManager()
  const { posture, mode, offered, editable, take } = useThreadPosture(threadId)
  /** Whether the person is being asked about full access. */
  const [isConfirming, setConfirming] = useState(false)
  const declinedAt = useRef<RingValue | null>(null)
  /** What was chosen last, while the Engine hasn't answered: the next step goes on from there. */
  const underWay = useRef<{ value: RingValue } | null>(null)

  const value = ringValue(mode, posture)
  const options = lockPostureOptions(permissionRingOptions(offered, posture), !editable, posture)
  const current = () => underWay.current?.value ?? value

  async function change(next: RingValue) {
    if (threadId === null) return chooseForNewThreads(api, toasts, next)
    const now = await chooseForThread(api, toasts, threadId, next)
    if (!now) return
    take(now)
    void registry.get(threadId)?.conv.commands.refreshAutoReviewBlocks()
  }

  async function apply(next: RingValue) {
    if (next === current()) return
    const own = { value: next }
    underWay.current = own
    await inTurn(() => change(next))
    if (underWay.current === own) underWay.current = null
  }

  function choose(next: RingValue) {
    if (posture === null) return
    declinedAt.current = null
    if (next === 'full_access' && posture !== 'full_access') setConfirming(true)
    else void apply(next)
  }

  return {
    ...{ posture, mode, value, options, editable, isConfirming, choose },

    step() {
      if (isConfirming) return
      const { ring, current: from } = ringState(options, current(), declinedAt.current)
      choose(nextRingValue(ring, from))
    },

    answerFullAccess(isWanted: boolean) {
      setConfirming(false)
      if (isWanted) void apply('full_access')
      else declinedAt.current = current()
    },
  }
}
