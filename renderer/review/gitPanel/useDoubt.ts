import { useEffect } from 'react'
import type { ReviewGit } from '#renderer/review/changes/useGitStatus.ts'
import { changeGitWork, gitStateOf, useGitWork } from './work.ts'

const lookAgainMs = 5000
const longestMs = 600_000

/** Git goes on when nobody waits for it any more. Looks until something has come of it: then that speaks for itself. */
export function useDoubt({ status, refresh }: ReviewGit): void {
  const doubt = useGitWork(({ said }) => said?.doubt ?? null)
  const isOver = doubt !== null && status !== null && gitStateOf(status) !== doubt
  useEffect(() => {
    if (isOver) changeGitWork({ said: null })
  }, [isOver])
  useEffect(() => {
    if (doubt === null) return
    const looking = setInterval(() => void refresh(), lookAgainMs)
    const end = setTimeout(() => clearInterval(looking), longestMs)
    return () => {
      clearInterval(looking)
      clearTimeout(end)
    }
  }, [doubt, refresh])
}
