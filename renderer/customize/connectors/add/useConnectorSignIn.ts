import { useEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { McpServer } from '#core/engine/connectors.ts'
import { createSignInFlows, isUnderWay, type SignInFlows } from './signInFlows.ts'

export interface ConnectorSignIn {
  flows: SignInFlows
  /** Some connector is being connected or waits for the person. */
  pending: boolean
  /** Adds it first, if there is none of that name. */
  connect(name: string, url: string): Promise<void>
  signIn(name: string, url: string): Promise<void>
  cancel(name: string): void
}

/** `onDone`: the connectors may be other ones now. */
export function useConnectorSignIn(api: HostApi, onDone: (name: string) => void): ConnectorSignIn {
  const hear = useRef(onDone)
  useEffect(() => {
    hear.current = onDone
  })
  const { store, connect, signIn, cancel, leave } = useMemo(
    () => createSignInFlows(api, (name) => hear.current(name)),
    [api],
  )
  useEffect(() => leave, [leave])
  const flows = useStore(store, ({ flows }) => flows)
  const pending = [...flows.values()].some(isUnderWay)
  return { flows, pending, connect, signIn, cancel }
}

/** A connector that is off by now, or a command, offers no way to give up its sign-in; and while one waits, no other begins. */
export function useOvertakenSignIns(
  { flows, cancel }: ConnectorSignIn,
  servers: readonly McpServer[] | undefined,
): void {
  useEffect(() => {
    for (const { name, enabled, url } of servers ?? []) {
      if ((!enabled || !url) && isUnderWay(flows.get(name))) cancel(name)
    }
  }, [flows, cancel, servers])
}
