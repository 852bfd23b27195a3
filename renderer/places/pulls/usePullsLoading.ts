/** Reads the pull requests anew when the page opens, and whenever there are other folders to look into. */
import { useEffect, useRef, useSyncExternalStore } from 'react'
import {
  readLocalProjects,
  readProjectLocalFolders,
  subscribeLocalProjects,
} from '#renderer/foundation/projects/localProjects.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { pullRequestFoldersKey } from '#renderer/review/pulls/findRepositories.ts'
import { pullRequests } from '#renderer/review/pulls/load.ts'

/** Of the person's projects, a line each. */
function projectFolders(person: string | null): string {
  // Joined into one string because useSyncExternalStore compares snapshots by identity: a new
  // array at each reading would look like a change each time. The Set keeps a folder named twice
  // from appearing twice.
  const own = readLocalProjects(person).flatMap(({ folders }) => folders)
  return [...new Set([...own, ...Object.values(readProjectLocalFolders(person))])].join('\n')
}

export function usePullsLoading(): void {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const folder = useHost(({ state }) => state.workspace)
  const scratchFolder = useHost(({ state }) => state.scratchFolder ?? null)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // A string too, so that changes to conversations other than to their ids or order give an equal
  // value.
  const listed = useApp(({ conversations }) => conversations.map(({ id }) => id).join())
  const { rows } = useThreadSummaries(api, isReady, listed)
  const named = useSyncExternalStore(subscribeLocalProjects, () => projectFolders(person))

  const threads = [...rows.values()]
  // Splitting an empty string gives one empty entry, which would pass for a folder.
  const folders = named.split('\n').filter(Boolean)
  const key = pullRequestFoldersKey(threads, scratchFolder, folders)
  // Carries the latest lists into the effect without making them dependencies. They are new arrays
  // at each render and would start a load each time; key stands for them instead.
  const now = useRef({ threads, folders })
  now.current = { threads, folders }
  // biome-ignore lint/correctness/useExhaustiveDependencies: other conversations in the same folders change nothing
  useEffect(() => {
    // Waits for the engine. As isReady is a dependency, the load follows once it is ready, and
    // again whenever it returns to that state.
    if (isReady) void pullRequests.load({ api, scratchFolder, folder, ...now.current })
  }, [api, isReady, key, scratchFolder, folder])
}
