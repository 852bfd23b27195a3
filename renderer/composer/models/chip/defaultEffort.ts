/** How hard new conversations think is a setting of the Engine, so that all windows begin them alike. */
import { useEffect } from 'react'
import { setConfigValue } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type EffortLevel, isEffortLevel } from '#renderer/foundation/models/records.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { type EngineDefaults, loadEngineDefaults } from '#renderer/foundation/state/window/defaults.ts'

let isWriting = false
let waiting: EffortLevel | null = null

const take = (effort: string | null) => modelChoice.setDefaultEffort(isEffortLevel(effort) ? effort : 'auto')

/** Counts at once, also for a message that leaves before the Engine has it. Of several that wait, only the last is written. */
export async function chooseDefaultEffort(api: EngineHost, toasts: Toasts, level: EffortLevel): Promise<void> {
  take(level)
  waiting = level
  if (isWriting) return
  isWriting = true
  while (waiting) {
    const next = waiting
    waiting = null
    const result = await setConfigValue(api, 'reasoning_effort', next)
    toastConfigResult(toasts, result)
    if (result.kind === 'applied' || waiting) continue
    const known = await loadEngineDefaults(api)
    if (known) take(known.effort)
  }
  isWriting = false
}

/** Takes over what somebody else has set. */
export function useDefaultEffort(config: EngineDefaults | null): void {
  const effort = config?.effort ?? null
  const isKnown = config !== null
  useEffect(() => {
    if (isKnown && !isWriting) take(effort)
  }, [isKnown, effort])
}
