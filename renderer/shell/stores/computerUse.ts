/** The agent at the person's own screen, as the host tells it to every window. */
import { useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export type ComputerUseHost = NonNullable<HostApi['computerUse']>

export interface ComputerUse {
  /** Null where there is no such thing. */
  host: ComputerUseHost | null
  /** Null until the host has answered. */
  state: ComputerUseState | null
  busy: boolean
  /** One thing after the other: while the host is busy with one, another press does nothing. */
  run(ask: (host: ComputerUseHost) => Promise<ComputerUseState>): Promise<ComputerUseState | null>
}

export function useComputerUse(): ComputerUse {
  const host = useHost(({ api }): HostApi['computerUse'] | undefined => api.computerUse) ?? null
  const [state, setState] = useState<ComputerUseState | null>(null)
  const [busy, setBusy] = useState(false)
  const isBusy = useRef(false)
  useEffect(() => {
    if (!host) return
    const off = host.onChange(setState)
    // A change may have come before.
    host.get().then(
      (read) => setState((newer) => newer ?? read),
      () => {},
    )
    return off
  }, [host])

  async function run(ask: (host: ComputerUseHost) => Promise<ComputerUseState>) {
    if (!host || isBusy.current) return null
    isBusy.current = true
    setBusy(true)
    // What fails leaves all as it was.
    const next = await ask(host).catch(() => null)
    if (next) setState(next)
    isBusy.current = false
    setBusy(false)
    return next
  }
  return { host, state, busy, run }
}

/** Whether an agent has, or has had until now, the person's mouse and keyboard. */
export const isInControl = ({ enabled, running, sessions, mode, cleanupPending }: ComputerUseState): boolean =>
  enabled && running && (sessions.length > 0 || mode === 'paused' || cleanupPending)
