/*
 * Asks the engine about the folder and the current provider while the details are open, and keeps
 * the two answers as one probe. Both must arrive before anything is shown. A change of folder,
 * person or engine readiness discards the old probe and, if still possible, starts over.
 */
import { useEffect, useState } from 'react'
import type { HostState } from '#core/records/hostState.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import type { RecoveryProbe } from './recoveryReport.ts'

/** Asks the Engine while somebody looks. What it said of another folder or person counts for nothing. */
export function useRecoveryProbe(host: EngineHost, { engine, workspace, account }: HostState, isOpen: boolean) {
  const [probe, setProbe] = useState<RecoveryProbe | null>(null)
  const [round, setRound] = useState(0)
  const canAsk = HOST_CAN.thisComputer && engine.state === 'ready'
  const person = account.person?.id
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever else it is, and who asks again, gets an answer of their own
  useEffect(() => {
    if (!isOpen || !canAsk) return
    let isOver = false
    void Promise.all([probeFolder(host, workspace), probeProvider(host, workspace)]).then(([folder, provider]) => {
      if (!isOver) setProbe({ folder, provider })
    })
    // The flag stops a late answer from overwriting a newer one; the reset puts the report back to
    // unchecked meanwhile.
    return () => {
      isOver = true
      setProbe(null)
    }
  }, [host, isOpen, canAsk, workspace, person, account.incarnation, round])
  // Raising the round reruns the effect. Null tells the caller to offer no button.
  return { probe, askAgain: canAsk ? () => setRound((last) => last + 1) : null }
}

async function probeFolder(host: EngineHost, folder: string | null): Promise<boolean | null> {
  if (folder === null) return null
  const { answer, body } = await ask(host, 'GET /v1/workspace/status', { expectedWorkspace: folder })
  // These two count as a clear no; other failures stay unknown.
  if (answer?.status === 403 || answer?.status === 410) return false
  // An answer about a different folder proves nothing about this one.
  return body?.workspace && samePath(body.workspace, folder) ? true : null
}

async function probeProvider(host: EngineHost, folder: string | null): Promise<RecoveryProbe['provider']> {
  // The list may name its current provider by model_provider_id, which goes before id.
  const list = await loadProviders(host, folder)
  return list?.providers.find((one) => (one.model_provider_id ?? one.id) === list.current) ?? null
}
