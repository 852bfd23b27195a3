/** The agents from outside that can run here now. One list for the page; their names are kept for conversations of old. */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { externalAgentsEnabled, listExternalAgents } from '#renderer/foundation/engine/externalAgents.ts'
import { changePref, readPref } from '#renderer/foundation/kept/prefs.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { isRecord, parseJson } from '#core/records/open.ts'

export interface RunnableAgent {
  id: string
  name: string
  version: string | null
  transport: 'acp' | 'cli' | null
  /** The person has set it up. */
  custom: boolean
}

type Host = Pick<HostApi, 'request' | 'state'>

interface Listing {
  /** Whose list it is. */
  host: Host | null
  version: string | null
  agents: readonly RunnableAgent[]
}

const none: readonly RunnableAgent[] = []
const store = createStore<Listing>(() => ({ host: null, version: null, agents: none }))
const begin = latest()
let loading: Promise<void> | null = null

/** `version` is the Engine's, where it is known. */
export function loadRunnableAgents(host: Host, version: string | null = null): Promise<void> {
  const shown = store.getState()
  if (!externalAgentsEnabled()) {
    begin()
    loading = null
    store.setState({ agents: none })
    return Promise.resolve()
  }
  const isSame = shown.host === host && (version === null || version === shown.version)
  if (isSame && loading) return loading
  // What another Engine could run says nothing about this one.
  if (!isSame) store.setState({ host, version: version ?? shown.version, agents: none })

  const isLatest = begin()
  const own = listExternalAgents(host, version).then((all) => {
    if (loading === own) loading = null
    if (!all || !isLatest()) return
    const agents = all
      .filter(({ found, runnable }) => found && runnable)
      .map(({ id, name, version, transport, custom }) => ({ id, name, version, transport, custom }))
    if (agents.length > 0) rememberNames(agents)
    store.setState({ agents })
  })
  loading = own
  return own
}

export function useRunnableAgents(host: Host, enabled: boolean, version: string | null = null) {
  useEffect(() => {
    if (enabled) void loadRunnableAgents(host, version)
  }, [host, enabled, version])
  const listing = useStore(store)
  const isMine = listing.host === host && (version === null || version === listing.version)
  return enabled && isMine && externalAgentsEnabled() ? listing.agents : none
}

function parseNames(text: string | null): Record<string, unknown> {
  const names = parseJson(text)
  return isRecord(names) ? names : {}
}

const rememberNames = (agents: readonly RunnableAgent[]) =>
  changePref('agent-names', (text) =>
    JSON.stringify({ ...parseNames(text), ...Object.fromEntries(agents.map(({ id, name }) => [id, name])) }),
  )

let lastRead: { text: string | null; names: Record<string, unknown> } = { text: null, names: {} }

/** What the agent is called now, or was when it could last run here. */
export function agentNameOf(id: string): string | null {
  const running = store.getState().agents.find((agent) => agent.id === id)
  if (running) return running.name
  const text = readPref('agent-names')
  if (text !== lastRead.text) lastRead = { text, names: parseNames(text) }
  const name = Object.hasOwn(lastRead.names, id) ? lastRead.names[id] : null
  return typeof name === 'string' ? name : null
}
