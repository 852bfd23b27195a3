/*
 * Turns what a person asks of git into calls of `runGitAction`, each with a busy key, a client
 * call and a text for success. The hook hands the actions a ref, so they read the git state when
 * they are called and not when they were built. Switching with changed files and discarding first
 * put a question into the shared git work; `confirm` clears it and carries it out.
 */
import { useEffect, useMemo, useRef } from 'react'
import type { GitFileStatus, GitStatus } from '#core/engine/git.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import * as client from '#renderer/foundation/workspace/git.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { changeGitWork, type GitActor, type GitQuestion, runGitAction } from './work.ts'

const pathsOf = (rows: readonly GitFileStatus[]) => rows.map(({ path }) => path)

export type GitActions = ReturnType<typeof createGitActions>

function createGitActions(actor: GitActor) {
  // The promise gives false without calling the client when there is no scope or status, or while
  // another action is busy. Callers therefore needn't check this themselves.
  const run = (busy: string, operation: Parameters<typeof runGitAction>[2], done: (status: GitStatus) => string) =>
    runGitAction(actor, busy, operation, done)

  // Creating and switching share one client call, told apart by `create`. The text prefers the
  // branch that git reports afterwards and falls back to the name asked for.
  const switchTo = (name: string, create: boolean) =>
    run(
      create ? 'create' : `switch:${name}`,
      (api, scope, status) => client.switchGitBranch(api, scope, status, name, create),
      ({ branch }) =>
        translate(create ? 'review.git.done.create' : 'review.git.done.switch', { branch: branch ?? name }),
    )

  return {
    stage: (path: string) =>
      run(
        `stage:${path}`,
        (api, scope, status) => client.stageGitPaths(api, scope, status, [path]),
        () => translate('review.git.done.stage', { path }),
      ),
    unstage: (path: string) =>
      run(
        `unstage:${path}`,
        (api, scope, status) => client.unstageGitPaths(api, scope, status, [path]),
        () => translate('review.git.done.unstage', { path }),
      ),
    /** `rows`: only these; null for everything that has changed. */
    stageAllInScope: (rows: readonly GitFileStatus[] | null) =>
      run(
        'stage_all',
        (api, scope, status) =>
          rows ? client.stageGitPaths(api, scope, status, pathsOf(rows)) : client.stageAllGit(api, scope, status),
        () => translate('review.git.done.stage_all'),
      ),
    unstageAllInScope: (rows: readonly GitFileStatus[] | null) =>
      run(
        'unstage_all',
        (api, scope, status) =>
          rows ? client.unstageGitPaths(api, scope, status, pathsOf(rows)) : client.unstageAllGit(api, scope, status),
        () => translate('review.git.done.unstage_all'),
      ),
    commit: (message: string) =>
      run(
        'commit',
        (api, scope, status) => client.commitGit(api, scope, status, message),
        ({ head }) => translate('review.git.done.commit', { short: head ?? '' }),
      ),
    push(remote: string, follow: boolean) {
      // Read before the push, because `done` only gets the status after it, which no longer tells
      // whether there was anything to send. With branch `main`, remote `origin`, upstream
      // `origin/main` and `ahead` 0, the text says that nothing new was pushed, though the push
      // still runs.
      const before = actor.git().status
      const target = `${remote}/${before?.branch}`
      // Who has yet to commit must not believe that their work has left.
      const isNothingNew = before?.upstream === target && before.ahead === 0
      return run(
        'push',
        (api, scope, status) => client.pushGit(api, scope, status, remote, follow),
        ({ branch }) =>
          isNothingNew
            ? translate('review.git.done.push_none', { target })
            : translate('review.git.done.push', { branch: branch ?? '' }),
      )
    },
    createBranch: (name: string) => switchTo(name, true),

    /** Asks first when there are changes that would come along. */
    switchBranch(branch: string) {
      const seen = actor.git().status
      // Without a status the count is 0, so no question is asked, and `runGitAction` then turns
      // the switch down.
      const count = seen?.files.length ?? 0
      if (seen && count > 0) changeGitWork({ question: { kind: 'switch', branch, count, seen } })
      else void switchTo(branch, false)
    },
    discard({ path, staged }: GitFileStatus) {
      const seen = actor.git().status
      if (seen) changeGitWork({ question: { kind: 'discard', path, staged, seen } })
    },
    /** The person has read what becomes of their changes. */
    confirm(question: GitQuestion) {
      changeGitWork({ question: null })
      if (question.kind === 'switch') return switchTo(question.branch, false)
      // The discard is sent with the status from the time of the question, not the current one
      // that `runGitAction` passes, so it stays tied to what the person agreed to. A switch uses
      // the current one.
      const { path, seen } = question
      const paths = [path]
      return run(
        `discard:${path}`,
        (api, scope) => client.discardGitPaths(api, scope, seen, paths, { paths }),
        () => translate('review.git.done.discard', { path }),
      )
    },
  }
}

/** The same object for as long as the page is there. */
export function useGitActions(git: ReviewGit): GitActions {
  const api = useHost(({ api }) => api)
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  const latest = useRef(git)
  useEffect(() => {
    latest.current = git
  }, [git])
  // `git` is passed as a function. With the object itself, the actions would either keep an old
  // status or have to be rebuilt with each change of it.
  return useMemo(() => createGitActions({ api, refreshChanges, git: () => latest.current }), [api, refreshChanges])
}
