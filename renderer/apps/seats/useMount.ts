/**
 * A plugin's interface in one place, from the question whether there is one to the frame that shows it:
 *
 * - The host grants a frame, and takes that back whenever Engine, person or plugin change. Then there is another question.
 * - The old frame stays until the next is there, so that a restart of the Engine takes nothing off the screen. From whoever
 *   works in it it is taken only when it needs the Engine.
 * - What comes late is given back: the host has only so many grants.
 */
import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react'
import type { PluginUiMount, PreparedPluginUi } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { pluginFrameName } from '#core/plugins/urls.ts'
import type { PluginUiProblem } from '#renderer/apps/frame/problems.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { engineConnectionKey } from './usePlugins.ts'
import { whenLeft } from './whenLeft.ts'

const READY_MS = 10_000
/** Who loses the grant again so soon would lose it for ever. */
const STEADY_MS = 60_000

export type Shown =
  | { kind: 'waiting' }
  /** It has nothing to show here. */
  | { kind: 'nothing' }
  | { kind: 'frame'; mount: PluginUiMount; isDrawn: boolean }
  | ({ kind: 'problem'; isAskedAgain?: boolean } & PluginUiProblem)

/** `isAsked`: the person waits for it, and is told why it doesn't come. */
export function useMount(plugin: string, slot: PluginSlot, isAsked: boolean) {
  const { pluginUi } = useHost(({ api }) => api)
  const connection = useHost(({ state }) => engineConnectionKey(state))
  const [shown, setShown] = useState<Shown>({ kind: 'waiting' })
  /** None before there is an Engine. */
  const [attempt, askAgain] = useReducer((count: number) => count + 1, 0)
  /** The grant that is in use, and since when it has shown something. */
  const held = useRef<{ id: string; since: number | null } | null>(null)
  const wasDrawn = useRef(false)
  const isAwaited = useRef(isAsked)
  const isSecond = useRef(false)
  /** The frame has asked for something that its grant doesn't give any more. */
  const isInNeed = useRef(false)

  const release = (id: string) => void pluginUi.release(id).catch(() => {})

  function fail(problem: PluginUiProblem) {
    if (held.current) release(held.current.id)
    held.current = null
    const { reason, detail } = problem
    setShown({ kind: 'problem', reason, ...(detail && { detail }) })
  }

  const show = useEffectEvent((told: PreparedPluginUi) => {
    if (told.kind === 'ready') setShown({ kind: 'frame', mount: told.mount, isDrawn: false })
    // The Engine has gone, which ended the grant. There is another question once it is back.
    else if (connection === null) return
    else if (wasDrawn.current) fail({ reason: 'retired' })
    else if (told.kind === 'unavailable' && isAwaited.current) fail(told)
    else setShown({ kind: 'nothing' })
  })

  /** The frame from which nothing is taken. */
  const used = useEffectEvent(() =>
    shown.kind === 'frame' && !isInNeed.current ? pluginFrameName(shown.mount.id) : null,
  )
  useEffect(() => {
    // Another Engine takes the grants of the last one.
    isSecond.current = false
    held.current = null
    if (connection !== null) return whenLeft(used(), askAgain)
  }, [connection])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is the same question
  useEffect(() => {
    if (attempt === 0) return
    let isOver = false
    let own: string | null = null
    pluginUi
      .prepare(plugin, slot, undefined)
      .catch((): PreparedPluginUi => ({ kind: 'unavailable', reason: 'unavailable' }))
      .then((told) => {
        if (told.kind === 'ready' && isOver) release(told.mount.id)
        if (isOver) return
        if (told.kind === 'ready') {
          own = told.mount.id
          held.current = { id: own, since: null }
          isInNeed.current = false
        }
        show(told)
      })
    return () => {
      isOver = true
      if (held.current?.id === own) held.current = null
      if (own) release(own)
    }
  }, [pluginUi, plugin, slot, attempt])

  const hearRetired = useEffectEvent((id: string) => {
    if (held.current?.id !== id) return
    const { since } = held.current
    const isSteady = since !== null && performance.now() - since >= STEADY_MS
    held.current = null
    if (isSecond.current && !isSteady) return fail({ reason: 'retired' })
    isSecond.current = true
    askAgain()
  })
  useEffect(() => pluginUi.onRetired((id) => hearRetired(id)), [pluginUi])

  const isLate = shown.kind === 'frame' && !shown.isDrawn
  const give = useEffectEvent(() => fail({ reason: 'timeout' }))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each frame has its own time
  useEffect(() => {
    if (!isLate) return
    const timer = setTimeout(() => give(), READY_MS)
    return () => clearTimeout(timer)
  }, [isLate, shown])

  return {
    shown,
    fail,
    needGrant() {
      // Who has lost its grant alone hears of it from the host.
      if (held.current || isInNeed.current) return
      isInNeed.current = true
      if (connection !== null) askAgain()
    },
    drawn() {
      wasDrawn.current = true
      if (held.current) held.current.since = performance.now()
      setShown((now) => (now.kind === 'frame' ? { ...now, isDrawn: true } : now))
    },
    /** What went wrong stays there until something better is known. */
    reload() {
      isSecond.current = false
      wasDrawn.current = false
      isAwaited.current = true
      setShown((now) => (now.kind === 'problem' ? { ...now, isAskedAgain: true } : { kind: 'waiting' }))
      askAgain()
    },
  }
}
