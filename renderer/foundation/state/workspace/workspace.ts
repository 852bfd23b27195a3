/** What a window knows of its folder: whether the person trusts it, its branch, its changes. */
import { createStore } from 'zustand/vanilla'
import { resetCapabilityCaches } from '#renderer/foundation/engine/capabilities.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { keepFields } from '#renderer/foundation/thread/identity.ts'
import { askedOf, readChanges, readStatus, type WorkspacePlace } from './changes.ts'
import type { WorkspaceChanges, WorkspaceInfo } from './types.ts'

export interface WorkspaceScope extends WorkspacePlace {
  /** The folder in which that conversation works, if it is known already. */
  checkout?: string | null
  /** The Engine can be asked. While it can't, what it said last still holds. */
  ready: boolean
}

interface WorkspaceState {
  info: WorkspaceInfo | null
  changes: WorkspaceChanges | null
  /** How often they were read here. What git says beside them may have changed while they are the same. */
  changesRead: number
}

const nothing: WorkspaceState = { info: null, changes: null, changesRead: 0 }

/** Without a conversation it is the window's folder. */
const checkoutOf = ({ folder, threadId, checkout }: WorkspaceScope) => (threadId === null ? folder : checkout)

export function createWorkspaceStatus(host: EngineHost) {
  const store = createStore<WorkspaceState>(() => nothing)
  const beginScope = latest()
  const beginStatus = latest()
  let scope: WorkspaceScope = { folder: null, threadId: null, ready: false }
  /** Whether whoever began under the present scope may still speak. */
  let isCurrent = beginScope()
  let isTrusting = false
  /** What was known of each checkout of the folder when it was left. Whoever comes back finds it whole, without loading. */
  const left = new Map<string, WorkspaceState>()
  /** The reading of the changes that is under way, and whether somebody has asked for another one. */
  let reading: { isCurrent: () => boolean; again: boolean } | null = null

  async function loadStatus() {
    if (!scope.ready) return
    const isMine = isCurrent
    const isLatest = beginStatus()
    const info = await readStatus(host, scope)
    if (info && isMine() && isLatest())
      store.setState(({ info: old }) => ({ info: keepFields(old ?? undefined, info) }))
  }

  async function refreshChanges(): Promise<void> {
    if (!scope.ready) return
    if (reading?.isCurrent === isCurrent) {
      reading.again = true
      return
    }
    const own = { isCurrent, again: true }
    reading = own
    while (own.again && own.isCurrent()) {
      own.again = false
      const changes = await readChanges(host, scope, own.isCurrent)
      if (!own.isCurrent()) break
      store.setState(({ changes: old, changesRead }) => ({
        // Who draws a tree of files begins anew with every other object. Nobody's answer leaves what is known.
        changes: changes === undefined ? old : changes && keepFields(old ?? undefined, changes),
        changesRead: changesRead + 1,
      }))
    }
    if (reading === own) reading = null
  }

  return {
    store,
    refreshChanges,
    /** What is known of the window's own folder, wherever the open conversation works. */
    ofFolder(): WorkspaceInfo | null {
      const { folder } = scope
      const known = checkoutOf(scope) === folder ? store.getState() : folder !== null && left.get(folder)
      return known ? known.info : null
    },

    /** Another folder, conversation or Engine. */
    setScope(next: WorkspaceScope) {
      const isElsewhere = next.folder !== scope.folder || next.threadId !== scope.threadId
      if (!isElsewhere && next.ready === scope.ready) {
        scope = next
        return
      }
      if (next.folder !== scope.folder || !next.ready) resetCapabilityCaches(host)
      const isBack = next.ready && (isElsewhere || !scope.ready)
      const [from, to] = [checkoutOf(scope), checkoutOf(next)]
      if (from) left.set(from, store.getState())
      if (next.folder !== scope.folder) left.clear()
      scope = next
      isCurrent = beginScope()
      // It holds for all who work there, until it is read anew.
      if (isElsewhere) store.setState((to && left.get(to)) || nothing)
      if (!isBack) return
      void loadStatus()
      void refreshChanges()
    },

    /** The person is back from elsewhere, where they may have done anything to the folder. */
    look() {
      void loadStatus()
      void refreshChanges()
    },

    /** Of the folder whose status is shown. Answers whether the Engine says the same now. */
    async trust(trusted: boolean): Promise<boolean> {
      if (!scope.ready || isTrusting) return false
      isTrusting = true
      try {
        const isMine = isCurrent
        const asked = await askedOf(host, scope)
        if (!isMine()) return false
        // Whatever is being read was written before this.
        beginStatus()
        const { body: now } = await ask(host, 'POST /v1/workspace/trust', { ...asked, body: { trusted } })
        if (!isMine()) return false
        left.clear()
        const { info } = store.getState()
        if (now && info) store.setState({ info: { ...info, trusted: now.workspace_trusted } })
        await loadStatus()
        return isMine() && now?.workspace_trusted === trusted
      } finally {
        isTrusting = false
      }
    },
  }
}
