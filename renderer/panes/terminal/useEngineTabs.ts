/** The terminals in which the agent's commands run for the conversation in view. */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Read } from '#core/engine/line.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { useThreadResourceKey } from '#renderer/shell/stores/threadResources.ts'
import type { EngineTerminalScope } from './transport/engine.ts'
import {
  type EngineTerminal,
  type EngineTerminalView,
  reconcileEngineTerminals,
  terminalsIn,
} from './transport/listing.ts'

type Listing = Read<EngineLines['GET /v1/threads/{id}/terminals']>

export interface EngineTabs {
  scope: EngineTerminalScope | null
  tabs: readonly EngineTerminal[]
  /** It is known what there is. */
  isReady: boolean
  /** The Engine has none. */
  isMissing: boolean
  problem: 'terminal.target' | 'terminal.folder_unavailable' | null
  /** The Engine has begun anew, and its terminals with it. */
  isRestarted: boolean
  forgetRestart(): void
  /** One of them is gone. */
  look(): void
  switchTo(lost: EngineTerminal): void
}

/** Which Engine a conversation was last seen with: a pane that opens later still notices another one. */
const instances = new Map<string, string>()
/**
 * One shared array, so `tabs` keeps its identity from render to render while there is nothing to
 * show.
 */
const none: readonly EngineTerminal[] = []
const readAtMostEvery = 1000
/** The agent may need another one at any moment. */
const workingMs = 2000

export function useEngineTabs(visible: boolean, onNew: (terminal: EngineTerminal) => void): EngineTabs {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const ownFolder = useThreadFolder()
  const key = useThreadResourceKey({ followSeq: false })
  const threadId = key?.threadId ?? null
  const entries = useConversationPart(({ state }) => state.entries.all.length) ?? 0
  // JSON keeps the two parts apart and null apart from the text "null", so two different pairs
  // can't give the same key.
  const scopeKey = JSON.stringify([threadId, folder])
  const [looks, setLooks] = useState(0)
  const [held, setHeld] = useState(() => ({ scopeKey, view: null as EngineTerminalView | null, isRestarted: false }))
  // Set while rendering, so React renders again before anything is painted and the tabs of the
  // conversation before don't flash up.
  if (held.scopeKey !== scopeKey) setHeld({ scopeKey, view: null, isRestarted: false })

  const asked = visible && threadId !== null ? { params: { id: threadId }, expectedWorkspace: folder } : null
  // A longer conversation or a call to `look` changes `seq`: 12 entries and 2 looks make 14, one
  // more of either makes 15. Only a running conversation is polled as well.
  const options = { seq: entries + looks, gap: readAtMostEvery, poll: key?.running ? workingMs : null }
  const { data, status } = usePolledEngineResource('GET /v1/threads/{id}/terminals', asked, options)
  const isElsewhere = data !== null && !isOurs(data.workspace, [folder, ownFolder])

  const take = useEffectEvent((listing: Listing) => {
    // A listing of another conversation or folder must not be filed under this one.
    if (listing.thread_id !== threadId || isElsewhere) return
    const { view: before } = held
    const { view, restarted } = reconcileEngineTerminals(before, instances.get(threadId) ?? null, terminalsIn(listing))
    instances.set(threadId, view.instance)
    // Once true it stays so until `forgetRestart` or another scope; otherwise the next listing
    // would take the news away again.
    setHeld({ scopeKey, view, isRestarted: restarted || held.isRestarted })
    // The first listing of a scope has nothing to be compared with, so none of its terminals
    // counts as new. From [a] to [a, b, c], `onNew` gets b.
    const added = before && view.tabs.find((tab) => !before.tabs.some(({ id }) => id === tab.id))
    if (added) onNew(added)
  })
  useEffect(() => {
    if (data) take(data)
  }, [data])

  // These empty the tabs but leave the held view alone, so the tabs are back as soon as an answer
  // is in order again.
  const isGone = status === 404 || isElsewhere || status === 409
  // A status without data counts as ready too, or a first read that failed would leave the pane
  // waiting.
  return {
    scope: threadId === null ? null : { api, threadId, workspace: folder },
    tabs: isGone ? none : (held.view?.tabs ?? none),
    isReady: threadId === null || isGone || held.view !== null || (status !== null && data === null),
    isMissing: status === 404,
    problem: status === 409 ? 'terminal.folder_unavailable' : isElsewhere ? 'terminal.target' : null,
    isRestarted: held.isRestarted,
    // The same object is handed back when there is nothing to forget, which spares a render.
    forgetRestart: () => setHeld((before) => (before.isRestarted ? { ...before, isRestarted: false } : before)),
    look: () => setLooks((before) => before + 1),
    switchTo({ id, lost }) {
      if (lost === null || lost === 'missing') return
      // The replacement takes the very position of the lost tab, and the others stay as they are.
      const put = (tab: EngineTerminal) => (tab.id === id ? lost.replacement : tab)
      setHeld((before) =>
        before.view ? { ...before, view: { ...before.view, tabs: before.view.tabs.map(put) } } : before,
      )
    },
  }
}

/** In the folder of the window or of the conversation, or in a copy that the Engine has made. */
function isOurs(workspace: string, folders: readonly (string | null)[]): boolean {
  // Makes paths comparable as text: `C:\work\` becomes `C:/work`.
  const plain = (path: string) => path.replaceAll('\\', '/').replace(/\/+$/, '')
  const known = folders.flatMap((folder) => (folder === null ? [] : [plain(folder)]))
  const path = plain(workspace)
  // With the last part cut off, only a direct child of the worktrees folder matches; a folder
  // deeper inside a copy doesn't.
  return known.some((folder) => path === folder || path.replace(/\/[^/]+$/, '') === `${folder}/.ridavuz/worktrees`)
}
