/** Which changes the review shows, and of whom. */
import { useEffect, useEffectEvent, useMemo } from 'react'
import { z } from '#core/schema.ts'
import { useApp, useHost, useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { parseExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { workspaceChangeSource, withStatus } from '#renderer/review/changes/folder.ts'
import { noChanges, type ChangeSource, type ReviewScope } from '#renderer/review/changes/types.ts'
import { type ReviewBase, useBranchChanges, useReviewBase } from '#renderer/review/changes/useBranchChanges.ts'
import { type ReviewGit, useReviewGitStatus } from '#renderer/review/changes/useReviewGitStatus.ts'
import { useSessionChanges } from '#renderer/review/changes/useSessionChanges.ts'
import { rememberReviewScope, useReviewPlace } from '#renderer/shell/stores/review.ts'

/**
 * All that the pane needs to draw one review. The scope is one of the scopes, and the changes
 * belong to that scope.
 */
export interface ShownReview {
  /** The conversation whose folder it is; null for the window's own. */
  threadId: string | null
  scope: ReviewScope
  /** Which others there are; one, where there is no choice. */
  scopes: readonly ReviewScope[]
  setScope(scope: ReviewScope): void
  /** Where a file is shown that isn't among these changes. */
  scopeWith(path: string): ReviewScope | null
  changes: ChangeSource
  git: ReviewGit
  base: ReviewBase | null
  /** On the base branch: there is nothing to compare it with. */
  isOnBase: boolean
}

/**
 * A target of another shape becomes an empty object instead of an error, and the review then opens
 * as if nobody had led it anywhere.
 */
const Target = z.object({ path: z.string().nullish(), agentKey: z.string().nullish() }).catch({})

/** What somebody has opened the review at. */
export function useTarget() {
  const { target } = useReviewTarget()
  return useMemo(() => {
    const { path = null, agentKey = null } = Target.parse(target ?? {})
    return { path, agentKey }
  }, [target])
}

/**
 * Gathers the three sources of changes, settles which scopes can be had and which one is shown,
 * and gives out the source of that scope with the git status worked in.
 */
export function useReview(): ShownReview {
  const { agentKey } = useTarget()
  const hasConversation = useConversationPart(({ id }) => id) !== null
  const isShared = useConversationPart(({ state }) => state.conversationId !== null) === true
  const isOutside = useConversationPart(({ state }) => parseExecutor(state.executor) !== null) === true
  // A conversation with a conversationId gives null here, so it shares the remembered scope of the
  // window's own folder.
  const threadId = useConversationPart(({ state }) => (state.conversationId ? null : state.threadId))
  const folder = useApp(({ changes }) => changes)
  const isFolderRead = useApp(({ changesRead }) => changesRead > 0)
  const refresh = useApp(({ refreshChanges }) => refreshChanges)
  // Out of sight it asked nothing, and in a terminal anything can have happened to the files.
  const catchUp = useEffectEvent(() => {
    // Before the first read there is nothing to catch up on. The effect runs on mounting and again
    // when a hidden Activity is shown.
    if (isFolderRead) void refresh()
  })
  useEffect(() => catchUp(), [])
  const hasPlace = useHost(({ state }) => state.workspace !== null)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')

  const session = useSessionChanges(agentKey)
  // A folder that hasn't been read yet counts as one with a repository; only a plain false rules
  // it out. Looking at one agent leaves the folder out too.
  const hasFolder = hasPlace && !isShared && agentKey === null && folder?.repo !== false
  const chosen = useReviewPlace(threadId).scope
  // With no files and reportedEdits at 0 the session has nothing of its own to show, and the
  // working changes are the usual scope instead.
  const hasOwn = session.files.length > 0 || session.reportedEdits === null
  const usual: ReviewScope = hasConversation && !isOutside && hasOwn ? 'session' : 'working'
  const scopes = scopesOf(hasConversation, hasFolder)
  // The remembered choice wins, but only where it can be had. With branch chosen and an agent
  // opened, the scopes are just session, so that is shown and the choice stays stored.
  const scope = [chosen, usual].find((one) => one && scopes.includes(one)) ?? scopes[0]!

  const git = useReviewGitStatus(threadId, hasFolder)
  const base = useReviewBase(git, threadId, scope === 'branch')
  const branch = useBranchChanges(threadId, scope === 'branch' ? (base?.base ?? null) : null, git)
  // A base of null means that it isn't known yet, and that counts as loading below. A base whose
  // own base is null means that there is nothing to compare with.
  const isOnBase = scope === 'branch' && base?.base === null

  const working = useMemo(() => {
    if (!hasPlace) return noChanges
    // No folder after a read, with the engine ready, is an answer and not a wait, so it doesn't
    // show as loading for ever.
    const isLoading = folder === null && (!isFolderRead || !isReady)
    return isLoading ? { ...noChanges, loading: true } : workspaceChangeSource(folder, () => void refresh())
  }, [hasPlace, folder, isFolderRead, isReady, refresh])

  const source = { session, working, branch }[scope]
  const isWaiting = scope === 'branch' && base === null
  const changes = useMemo(
    () => ({
      ...source,
      loading: source.loading || isWaiting,
      files: source.local ? withStatus(source.files, git.status, scope === 'working') : source.files,
    }),
    [source, isWaiting, git.status, scope],
  )
  const setScope = (next: ReviewScope) => rememberReviewScope(threadId, next)
  function scopeWith(path: string): ReviewScope | null {
    // The working files are matched with the status here whatever scope is shown, as a file may be
    // known from the status only.
    const known = { session: session.files, working: withStatus(working.files, git.status, true) }
    const has = (one: 'session' | 'working') => known[one].some((file) => file.path === path)
    // The session comes first: a file in both session and working leads to session.
    const found = (['session', 'working'] as const).find((one) => scopes.includes(one) && has(one))
    // What was committed since is in none of them.
    return found ?? (base?.base && scopes.includes('branch') ? 'branch' : null)
  }
  return { threadId, scope, scopes, setScope, scopeWith, changes, git, base, isOnBase }
}

function scopesOf(hasConversation: boolean, hasFolder: boolean): readonly ReviewScope[] {
  // Without a folder there is no choice, but the list is never empty, which useReview relies on
  // when it falls back to the first.
  if (!hasFolder) return [hasConversation ? 'session' : 'working']
  return hasConversation ? ['session', 'working', 'branch'] : ['working', 'branch']
}
