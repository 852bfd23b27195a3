/** The commands of the open conversation. The panel asks for them once, whoever in it shows them. */
import { createContext, type ReactNode, use, useMemo, useRef, useState } from 'react'
import { type EngineJob, jobsOf } from '#renderer/foundation/state/polled/resources.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { backgroundJobs, useThreadResourceKey } from '#renderer/shell/stores/threadResources.ts'
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'

interface LiveJobs {
  /** Those that go on by themselves, or run now. */
  jobs: readonly EngineJob[]
  /** When they were as they are here. */
  at: number
  /** Something was done to one of them. */
  refresh(): void
}

const LiveJobsContext = createContext<LiveJobs>({ jobs: [], at: 0, refresh() {} })

export const useLiveJobs = (): LiveJobs => use(LiveJobsContext)

const BUSY_MS = 1500
/** Nobody but the agent begins any, and that is heard of. */
const RESTING_MS = 20_000

/** The same, and those that run grow older with every second. */
export function useAgeingJobs(): LiveJobs {
  const live = useLiveJobs()
  const now = useLiveClock(live.jobs.some(isJobLive))
  const age = Math.max(0, now - live.at)
  return { ...live, jobs: live.jobs.map((job) => (isJobLive(job) ? { ...job, elapsedMs: job.elapsedMs + age } : job)) }
}

export const isJobLive = ({ status, stale }: EngineJob): boolean => status === 'Running' && !stale

const none: readonly EngineJob[] = []

export function LiveJobsProvider({ isSeen, children }: { isSeen: boolean; children: ReactNode }): ReactNode {
  const key = useThreadResourceKey({ followSeq: false })
  const [refreshes, setRefreshes] = useState(0)
  const last = useRef<{ thread: string | null; jobs: readonly EngineJob[] }>({ thread: null, jobs: [] })
  const thread = key?.threadId ?? null
  if (last.current.thread !== thread) last.current = { thread, jobs: [] }

  const isBusy = key?.running || last.current.jobs.some(isJobLive)
  const { data } = usePolledEngineResource(
    'GET /v1/threads/{id}/jobs',
    isSeen && thread !== null ? { params: { id: thread } } : null,
    { view: jobsOf, seq: refreshes * 2 + (key?.running ? 1 : 0), poll: isBusy ? BUSY_MS : RESTING_MS },
  )
  const told = useMemo(() => data && backgroundJobs(data), [data])
  const jobs = told ?? none
  last.current = { thread, jobs }
  const live = useMemo(() => ({ jobs, at: Date.now(), refresh: () => setRefreshes((count) => count + 1) }), [jobs])
  return <LiveJobsContext value={live}>{children}</LiveJobsContext>
}
