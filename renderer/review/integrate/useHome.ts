/** Follows the place where a conversation works, as long as somebody looks at it. */
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import type { PullRequestViewAnswer } from '#core/pullRequests/single.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { windowAttentive } from '#renderer/foundation/state/vuzez/attention.ts'
import { useJobOperations } from '#renderer/foundation/workspace/jobs/useJobOperations.ts'
import { viewPullRequest } from '#renderer/review/integrateActions/codeHost.ts'
import { useWorkspaceJobs } from '#renderer/shell/stores/threadResources.ts'
import { type IntegratePanelData, readIntegrateData } from './data.ts'
import { pullOf, trafficOf, workOf } from './facts.ts'
import { useMarks } from './useMarks.ts'

const everyMs = 4000
/** Where very many files have changed, a look takes long: so many times as long nobody looks again by the clock. */
const restFactor = 10

export interface Refresh {
  /** Also asks the code host. */
  looksUp?: boolean
}

export type Home = ReturnType<typeof useHome>

/** `isBusy`: a step is being done, after which all is read anew. */
export function useHome(threadId: string, isBusy: boolean) {
  const { data, isRead, lookup, refresh } = useGitAndHost(threadId, isBusy)
  const { storeId, operations, loading } = useJobOperations()
  const [changes, setChanges] = useState(0)
  const onSettled = useCallback(() => void refresh({ looksUp: true }), [refresh])
  const path = data?.tree.path ?? null
  const marks = useMarks({ storeId, threadId, path, operations, isBusy }, onSettled)

  const own = operations?.filter(({ thread_id }) => thread_id === threadId) ?? []
  const newest = own.toSorted((one, other) => other.updated_at_ms - one.updated_at_ms)[0]
  const folder = path ?? marks.folder ?? newest?.workspace ?? null
  const jobs = useWorkspaceJobs(folder, changes)
  const traffic = trafficOf({
    ...{ threadId, folder, marks, operations },
    jobs: { inside: jobs.data, around: jobs.overlaps },
  })
  const work = useMemo(() => data && workOf(data), [data])
  const byHost = useHost(({ api }) => api.worktrees !== undefined)
  return {
    ...{ threadId, storeId, data, isRead, work, lookup, pull: pullOf(lookup), marks, folder, traffic, jobs, refresh },
    /** Nobody can say yet what runs there. */
    isLoading: loading || jobs.status === null,
    areOperationsKnown: operations !== null,
    canBringBack: byHost || !traffic.isBlocked,
    onJobsChanged: () => setChanges((count) => count + 1),
  }
}

function useGitAndHost(threadId: string, isBusy: boolean) {
  const api = useHost(({ api }) => api)
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  const changesRead = useApp(({ changesRead }) => changesRead)
  const [data, setData] = useState<IntegratePanelData | null>(null)
  /** Git has answered, or can't. */
  const [isRead, setRead] = useState(false)
  const [lookup, setLookup] = useState<PullRequestViewAnswer | null>(null)
  const [begin] = useState(latest)
  const [beginLookup] = useState(latest)
  const last = useRef(data)

  const look = useCallback(
    async (data: IntegratePanelData) => {
      const isLatest = beginLookup()
      const branch = workOf(data).hasWay && data.status.remotes.length > 0 ? data.status.branch : null
      const found = branch ? await viewPullRequest(api, threadId, branch, { workspace: data.tree.path }) : null
      if (isLatest()) setLookup(found)
    },
    [api, threadId, beginLookup],
  )

  /** By the clock one never looks before that, nor while a look is under way. */
  const restsUntil = useRef(0)

  /** Somebody wants to know what the code host says: whichever reading is the last one asks, once git has answered. */
  const isLookupDue = useRef(false)

  const readAll = useCallback(
    async ({ looksUp = false }: Refresh) => {
      isLookupDue.current ||= looksUp
      const isLatest = begin()
      const began = performance.now()
      restsUntil.current = Number.POSITIVE_INFINITY
      const read = await readIntegrateData(api, threadId, isLookupDue.current ? null : last.current)
      const ended = performance.now()
      restsUntil.current = ended + restFactor * (ended - began)
      if (!isLatest()) return last.current
      last.current = read
      setData(read)
      setRead(true)
      if (read && isLookupDue.current) {
        isLookupDue.current = false
        void look(read)
      }
      return read
    },
    [api, threadId, begin, look],
  )

  const newest = useRef<Promise<IntegratePanelData | null>>(null)
  /** A reading that was overtaken has brought nothing: who waits for it waits for the newer one. */
  const refresh = useCallback(
    (asked: Refresh = {}) => {
      const own: Promise<IntegratePanelData | null> = readAll(asked).then((read) =>
        newest.current === own ? read : newest.current,
      )
      newest.current = own
      return own
    },
    [readAll],
  )

  const tick = useEffectEvent(() => {
    if (!isBusy) void refresh()
  })
  const lookAgain = useEffectEvent(() => {
    if (performance.now() >= restsUntil.current) tick()
  })
  useEffect(() => {
    let timer: ReturnType<typeof setInterval> | undefined
    const rest = () => clearInterval(timer)
    const come = () => {
      rest()
      if (!windowAttentive()) return
      void refreshChanges()
      void refresh({ looksUp: true })
      timer = setInterval(lookAgain, everyMs)
    }
    void refresh({ looksUp: true })
    if (windowAttentive()) timer = setInterval(lookAgain, everyMs)
    addEventListener('focus', come)
    addEventListener('blur', rest)
    return () => {
      rest()
      begin()
      beginLookup()
      removeEventListener('focus', come)
      removeEventListener('blur', rest)
    }
  }, [refresh, refreshChanges, begin, beginLookup])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading of the changes is a reason to look
  useEffect(tick, [changesRead])
  return { data, isRead, lookup, refresh }
}
