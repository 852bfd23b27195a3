/**
 * A plugin's interface in one place, from the question whether there is one to the frame that shows it:
 *
 * - The host grants a frame, and takes that back whenever Engine, person or plugin change. Then there is another question.
 * - The old frame stays until the next is there, so that a restart of the Engine takes nothing off the screen.
 * - What comes late is given back: the host has only so many grants.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PluginUiMount, PluginUiPrepared } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import type { PluginUiProblem } from '#renderer/apps/frame/problems.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { engineConnectionKey } from './usePlugins.ts'

const READY_MS = 10_000
/** Who loses the grant again so soon would lose it for ever. */
const STEADY_MS = 60_000

export type Shown =
  | { kind: 'waiting' }
  /** It has nothing to show here. */
  | { kind: 'nothing' }
  | { kind: 'frame'; mount: PluginUiMount; isDrawn: boolean }
  | ({ kind: 'problem' } & PluginUiProblem)

/** `isAsked`: the person waits for it, and is told why it doesn't come. */
export function useMount(plugin: string, slot: PluginSlot, isAsked: boolean) {
  const { pluginUi } = useHost(({ api }) => api)
  const connection = useHost(({ state }) => engineConnectionKey(state))
  const [shown, setShown] = useState<Shown>({ kind: 'waiting' })
  const [attempt, setAttempt] = useState(0)
  /** The grant that is in use, and since when it has shown something. */
  const held = useRef<{ id: string; since: number | null } | null>(null)
  const wasDrawn = useRef(false)
  const isSecond = useRef(false)

  const release = (id: string) => void pluginUi.release(id).catch(() => {})

  function fail(problem: PluginUiProblem) {
    if (held.current) release(held.current.id)
    held.current = null
    setShown({ kind: 'problem', ...problem })
  }

  const show = useEffectEvent((told: PluginUiPrepared) => {
    if (told.kind === 'ready') setShown({ kind: 'frame', mount: told.mount, isDrawn: false })
    else if (wasDrawn.current) fail({ reason: 'retired' })
    else if (told.kind === 'unavailable' && isAsked) fail(told)
    else setShown({ kind: 'nothing' })
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: another Engine takes the grants of the last one
  useEffect(() => {
    isSecond.current = false
  }, [connection])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is the same question
  useEffect(() => {
    if (connection === null) return
    let isOver = false
    let own: string | null = null
    pluginUi
      .prepare(plugin, slot, undefined)
      .catch((): PluginUiPrepared => ({ kind: 'unavailable', reason: 'unavailable' }))
      .then((told) => {
        if (told.kind === 'ready' && isOver) release(told.mount.id)
        if (isOver) return
        if (told.kind === 'ready') {
          own = told.mount.id
          held.current = { id: own, since: null }
        }
        show(told)
      })
    return () => {
      isOver = true
      if (held.current?.id === own) held.current = null
      if (own) release(own)
    }
  }, [pluginUi, connection, plugin, slot, attempt])

  const hearRetired = useEffectEvent((id: string) => {
    if (held.current?.id !== id) return
    const { since } = held.current
    const isSteady = since !== null && performance.now() - since >= STEADY_MS
    held.current = null
    if (isSecond.current && !isSteady) return fail({ reason: 'retired' })
    isSecond.current = true
    setAttempt((count) => count + 1)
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
    drawn() {
      wasDrawn.current = true
      if (held.current) held.current.since = performance.now()
      setShown((now) => (now.kind === 'frame' ? { ...now, isDrawn: true } : now))
    },
    reload() {
      isSecond.current = false
      wasDrawn.current = false
      setShown({ kind: 'waiting' })
      setAttempt((count) => count + 1)
    },
  }
}
