/*
 * Keeps the permission dial: where it stands, which stops it offers and how it moves to another. A
 * step picks the next stop and goes through the same choice as a direct pick; full access is first
 * held back for a yes or no, and all else is applied at once. With a threadId the change goes to
 * that conversation, with null to the defaults for new ones. What has been chosen but not yet
 * answered lives in a ref, so quick steps build on each other and not on the last drawing.
 */
import { useRef, useState } from 'react'
import { permissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import {
  lockPostureOptions,
  nextRingValue,
  permissionRingOptions,
  type RingValue,
  ringState,
  ringValue,
} from '#renderer/foundation/permissions/options.ts'
import { parsePermissionMode, parsePosture } from '#renderer/foundation/permissions/words.ts'
import { useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { chooseForNewThreads, chooseForThread, chooseInTurn, tellFailure } from './choices.ts'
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

  /** Where the dial stands by now, whatever was drawn last. */
  function look(): RingValue {
    // Reads the stores and not the drawn values, because it is called after waiting, when this
    // closure's posture and mode may be old.
    if (threadId === null) {
      const { mode, posture } = permissionDefaults.getState()
      return ringValue(mode ?? 'agent', posture)
    }
    const state = registry.get(threadId)?.conv.store.getState()
    return ringValue(parsePermissionMode(state?.mode), parsePosture(state?.permissionPosture))
  }

  async function make(next: RingValue): Promise<RingValue> {
    if (threadId === null) {
      await chooseForNewThreads(api, toasts, next)
      return look()
    }
    const now = await chooseForThread(api, toasts, threadId, next)
    if (!now) return look()
    take(now)
    void registry.get(threadId)?.conv.commands.refreshAutoReviewBlocks()
    return ringValue(now.mode ?? 'agent', now.posture)
  }

  async function apply(next: RingValue) {
    // Compared with what is under way: if 'ask' is drawn and 'plan' is on its way, 'plan' again is
    // ignored, but 'ask' goes through.
    if (next === current()) return
    // A new object each time, so that the check at the end goes by identity. With plan, ask, plan
    // in quick order, the first to finish must not clear the mark of the third.
    const own = { value: next }
    underWay.current = own
    await chooseInTurn({ threadId, wanted: next, make: () => make(next), look, tell: () => tellFailure(toasts) })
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
      // The question has to be answered first; a step would otherwise change the dial beneath it.
      if (isConfirming) return
      const { ring, current: from } = ringState(options, current(), declinedAt.current)
      choose(nextRingValue(ring, from))
    },

    answerFullAccess(isWanted: boolean) {
      setConfirming(false)
      // Straight to apply, since choose would ask again.
      if (isWanted) void apply('full_access')
      else declinedAt.current = current()
    },
  }
}
