/*
 * Settles git actions whose ending nobody could tell. One effect polls the status until it differs
 * from the state kept in `doubt`, and another then clears that message from the shared git work. A
 * third reads the graph for a commit message still in use and finishes it once the head commit
 * carries it.
 */
import { useEffect } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { readGitGraph } from '#renderer/foundation/workspace/git.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { isMessageOf, useCommitMessage } from './commitMessage.ts'
import { changeGitWork, gitStateOf, useGitWork } from './work.ts'

const lookAgainMs = 5000
const longestMs = 600_000

/** Git goes on when nobody waits for it any more. Looks until something has come of it: then that speaks for itself. */
export function useDoubt({ scope, status, refresh }: ReviewGit): void {
  const api = useHost(({ api }) => api)
  const doubt = useGitWork(({ said }) => said?.doubt ?? null)
  const isOver = doubt !== null && status !== null && gitStateOf(status) !== doubt
  useEffect(() => {
    if (isOver) changeGitWork({ said: null })
  }, [isOver])

  const { text, mayBeUsed, finish } = useCommitMessage(status ?? {})
  const head = status?.head_oid
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each commit
  useEffect(() => {
    if (!mayBeUsed || !scope) return
    void readGitGraph(api, scope).then((told) => {
      // Only the head commit counts, so an older commit with the same text doesn't finish the
      // message.
      const last = told.ok && told.value.commits.find(({ id }) => id === head)
      if (last && isMessageOf(last, text)) finish(text)
    })
  }, [mayBeUsed, head])

  useEffect(() => {
    if (doubt === null) return
    const looking = setInterval(() => void refresh(), lookAgainMs)
    // Ends the polling after at most about 120 looks, but leaves the doubt itself standing.
    const end = setTimeout(() => clearInterval(looking), longestMs)
    return () => {
      clearInterval(looking)
      clearTimeout(end)
    }
  }, [doubt, refresh])
}
