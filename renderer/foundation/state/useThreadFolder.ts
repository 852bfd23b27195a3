/** The folder in which a conversation works: the window's own, or a copy of it. */
import { useCallback, useContext, useSyncExternalStore } from 'react'
import { createStore } from 'zustand/vanilla'
import { record, someWords, words } from '#core/records/open.ts'
import { type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'
import { AppContext, HostContext, RegistryContext } from './contexts.ts'

const ThreadWorkspace = record(() => ({ thread: record(() => ({ id: words, workspace: someWords })) }))

export async function readThreadWorkspace(host: EngineHost, threadId: string): Promise<string | null> {
  const read = await lookAs(host, ThreadWorkspace, 'GET /v1/threads/{id}', { params: { id: threadId } })
  return read?.thread.id === threadId ? read.thread.workspace : null
}

interface Source<State> {
  getState(): State
  subscribe(heard: () => void): () => void
}

type Folder = { workspace: string | null }

const asked = new WeakMap<EngineHost, Map<string, Source<Folder>>>()

/** The Engine is asked once a page, when somebody first listens. */
function askedFolder(host: EngineHost, threadId: string): Source<Folder> {
  const folders = asked.get(host) ?? new Map<string, Source<Folder>>()
  asked.set(host, folders)
  const known = folders.get(threadId)
  if (known) return known

  const store = createStore<Folder>(() => ({ workspace: null }))
  let isAsked = false
  const folder = {
    getState: store.getState,
    subscribe(heard: () => void) {
      if (!isAsked) void readThreadWorkspace(host, threadId).then((workspace) => store.setState({ workspace }))
      isAsked = true
      return store.subscribe(heard)
    },
  }
  folders.set(threadId, folder)
  return folder
}

const never = () => () => {}

/** Messages are also drawn outside a window's providers. */
function usePart<State, Part>(source: Source<State> | null | undefined, select: (state: State) => Part) {
  const follow = useCallback((heard: () => void) => source?.subscribe(heard) ?? never(), [source])
  return useSyncExternalStore(follow, () => (source ? select(source.getState()) : null))
}

/** Of the thread that is named, else of the one in view. The window's folder while that isn't known, and without a thread. */
export function useThreadFolder(threadId?: string | null): string | null {
  const host = useContext(HostContext)
  const app = useContext(AppContext)
  const registry = useContext(RegistryContext)
  const api = usePart(host, ({ api }) => api)
  const windowFolder = usePart(host, ({ state }) => state.workspace)
  const activeId = usePart(app, ({ activeId }) => activeId)
  const readThread = usePart(app, ({ readThread }) => readThread)
  const followRoster = registry?.subscribe ?? never
  const active = useSyncExternalStore(followRoster, () => registry?.get(activeId)?.meta)

  const thread = active?.conversationId ? null : (threadId ?? readThread ?? active?.threadId)
  // A conversation that is kept in step has its folder already; asking again would read all of it a second time.
  const live = useSyncExternalStore(followRoster, () => {
    const entry = registry?.get(thread)
    return entry?.live ? entry.conv.store : null
  })
  const source = thread && api ? (live ?? askedFolder(api, thread)) : null
  return usePart<Folder, string | null>(source, ({ workspace }) => workspace) ?? windowFolder
}
