/** All that a branch has changed since it left another one. */
import { useEffect, useMemo, useReducer, useState } from 'react'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { listedChanges } from '#renderer/foundation/state/workspace/diff.ts'
import type { WorkspaceChanges } from '#renderer/foundation/state/workspace/types.ts'
import { listWorktrees } from '#renderer/foundation/workspace/worktrees.ts'
import { type BaseFacts, chooseReviewBase, reviewBaseCandidates, reviewBaseKey } from './base.ts'
import { workspaceChangeSource } from './folder.ts'
import { noChanges, type ChangeSource } from './types.ts'
import type { ReviewGit } from './useReviewGitStatus.ts'

/** The Engine cuts all patches together at this length. */
const longestDiff = 262_144

/**
 * `base` is null where there is nothing to compare with, as on the base branch itself. The whole
 * object is null while that is still undecided.
 */
export interface ReviewBase {
  base: string | null
  candidates: readonly string[]
  choose(base: string): void
}

const isText = (text: string): text is string => text !== ''

/** Null while git hasn't said which branches there are. */
export function useReviewBase({ status }: ReviewGit, threadId: string | null, enabled: boolean): ReviewBase | null {
  const folder = useHost(({ state }) => state.workspace)
  // Until the status is there, the key is made without remotes and may be another one than later.
  // No choice read under it gets out, because the result is null for as long.
  const key = reviewBaseKey(folder, status?.remotes ?? [])
  const [selectedBase] = usePref(key, isText, '')
  // Git's own default branch comes first in the choice, so the worktrees are listed only when the
  // status names none.
  const mainWorktreeBranch = useMainCheckout(threadId, enabled && status !== null && !status.default_branch)
  return useMemo(() => {
    if (!status || mainWorktreeBranch === undefined) return null
    const facts: BaseFacts = { selectedBase: selectedBase || null, status, mainWorktreeBranch }
    const choose = (base: string) => writePref(key, base)
    return { base: chooseReviewBase(facts), candidates: reviewBaseCandidates(facts), choose }
  }, [key, status, selectedBase, mainWorktreeBranch])
}

/** On which branch the repository's own folder stands. Only asked where git knows no better. Undefined while it is. */
function useMainCheckout(threadId: string | null, enabled: boolean): string | null | undefined {
  const api = useHost(({ api }) => api)
  // The thread is kept with its branch, so that after a switch the old answer isn't taken for the
  // new thread's.
  const [found, setFound] = useState<{ threadId: string | null; branch: string | null }>()
  useEffect(() => {
    if (!enabled) return
    let isOver = false
    void listWorktrees(api, threadId).then((told) => {
      // A failed listing also ends as null, not undefined; otherwise the base would stay undecided
      // for good.
      const branch = told.ok ? (told.value.worktrees.find(({ main }) => main)?.branch ?? null) : null
      if (!isOver) setFound({ threadId, branch })
    })
    return () => {
      isOver = true
    }
  }, [api, threadId, enabled])
  // Null lets the choice go on without this branch, undefined holds it back until the answer for
  // this thread is in.
  return enabled ? (found?.threadId === threadId ? found.branch : undefined) : null
}

/**
 * `asked` says which question the changes belong to. Null changes mean that it was answered
 * without a body, which is shown as unavailable.
 */
interface Answer {
  asked: string
  changes: WorkspaceChanges | null
}

/** The list stays while it is read again. */
export function useBranchChanges(threadId: string | null, base: string | null, { status }: ReviewGit): ChangeSource {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const [tries, retry] = useReducer((count: number) => count + 1, 0)
  const [answer, setAnswer] = useState<Answer>()
  // What the list is about. When this changes, the old files are of no use and are hidden at once.
  const asked = JSON.stringify([threadId, folder, base])
  // Without a revision, the listed files themselves stand in for one, so a change in their rows
  // still leads to a new reading.
  const version = status?.revision ?? JSON.stringify(status?.files)
  const [read, setRead] = useState('')
  // The question together with the state it was asked in. A new commit on the same base changes
  // `head_oid` and so this, but not `asked`: the diff is read again while the old files stay.
  const reading = `${asked} ${status?.head_oid} ${version} ${tries}`

  // Each new reading ends the one before it, whose late answer is then dropped and can't overwrite
  // a newer list.
  useEffect(() => {
    if (base === null) return
    let isOver = false
    void (async () => {
      const query = { limit: longestDiff, base, ...(await threadScope(api, threadId)) }
      const { body } = await ask(api, 'GET /v1/workspace/diff', { query, expectedWorkspace: folder })
      if (isOver) return
      const changes = body && {
        ...{ files: listedChanges(body), truncated: body.truncated === true, repo: body.git_repo ?? null },
      }
      setAnswer({ asked, changes: changes ?? null })
      // Marks this reading as answered, even when nothing came back, so that loading ends.
      setRead(reading)
    })()
    return () => {
      isOver = true
    }
  }, [api, threadId, folder, base, asked, reading])

  // The order matters: no base means an empty list that isn't loading, another question an empty
  // one that is. Only then are the files shown, as loading while a newer reading is under way.
  return useMemo(() => {
    if (base === null) return noChanges
    if (answer?.asked !== asked) return { ...noChanges, loading: true }
    return { ...workspaceChangeSource(answer.changes, retry), loading: read !== reading }
  }, [base, answer, asked, read, reading])
}
