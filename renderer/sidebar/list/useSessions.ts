/** Gathers what is known of every conversation, and keeps it up to date. */
import { useEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { useRoutinesSnapshot } from '#renderer/foundation/schedule/snapshot.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import {
  type ThreadSummary,
  threadSummaries,
  useThreadSummaries,
} from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { dropSettledChanges, type MarksStore } from '#renderer/sidebar/actions/marks.ts'
import { loadPullRequestsOnce, type Named, useCloudEnvironments, useComputers } from '#renderer/sidebar/slots.ts'
import { describeSession, isUnderWay, type Session, type Surroundings } from './session.ts'

const useApi = () => useHost(({ api }) => api)
const useIsReady = () => useHost(({ state }) => state.engine.state === 'ready')

const keyOf = (rows: readonly RosterRow[]) =>
  rows
    .map(({ id, title }) => `${id} ${title}`)
    .sort()
    .join()

/**
 * Read anew when conversations come or go or get a name, and when work begins or ends in one or for one. Each message brings its
 * conversation back from the archive, also one whose work was over before anybody saw it begin.
 */
function useSummaries(conversations: readonly RosterRow[]) {
  const api = useApi()
  const isReady = useIsReady()
  const refresh = useApp(({ refresh }) => refresh)
  const working = keyOf(conversations.filter(({ row }) => isUnderWay(row.state)))
  const known = useRef(working)
  useEffect(() => {
    if (known.current === working) return
    known.current = working
    void refresh()
  }, [working, refresh])
  const endings = useStore(threadSummaries(api).store, ({ rows }) =>
    conversations.flatMap(({ id, ended }) => (rows.get(id)?.archived ? (ended?.token ?? []) : [])).join(),
  )
  const helpers = conversations.map(({ helpers }) => helpers).join()
  return useThreadSummaries(api, isReady, `${keyOf(conversations)}|${working}|${endings}|${helpers}`).rows
}

function useAutomationDestinations(): ReadonlySet<string> {
  const ids = useRoutinesSnapshot(({ snapshot }) =>
    JSON.stringify(snapshot.routines.flatMap((one) => one.destination_thread_id || [])),
  )
  return useMemo(() => new Set(JSON.parse(ids)), [ids])
}

/** By its id, the name of a cloud computer and how it is doing. */
export function useComputerLabels(environments: readonly Named[]): ReadonlyMap<string, string> {
  const { computers, offline } = useComputers()
  const locale = useLocale()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words are those of the language
  return useMemo(() => {
    const labels = computers.map(({ id, name, environmentId, stateWord }) => {
      const a = environments.find((environment) => environment.id === environmentId)?.name ?? name
      return [id, translate('common.pair', { a, b: offline ? translate('state.reconnecting') : stateWord })] as const
    })
    return new Map(labels)
  }, [computers, offline, environments, locale])
}

/**
 * By id: those that the window follows, in their order; then the others, and what a search has `found` among still older
 * ones. The Vuzez's own is none of them.
 */
export function useSessions(marksStore: MarksStore, found: readonly ThreadSummary[]): ReadonlyMap<string, Session> {
  const api = useApi()
  const isReady = useIsReady()
  const isEngineGone = useHost(({ state }) => state.engine.state === 'unavailable')
  const windowFolder = useHost(({ state }) => state.workspace)
  const scratchFolder = useHost(({ state }) => state.scratchFolder ?? null)
  const conversations = useApp(({ conversations }) => conversations)
  const homeId = useApp(({ homeId }) => homeId)
  // The Vuzez's look changes with every step of the work; these two seldom do.
  const jobIds = useApp(useShallow(({ vuzez }) => vuzez.jobIds))
  const endings = useApp(useShallow(({ vuzez }) => new Map(vuzez.endings.map(({ id, kind }) => [id, kind]))))
  const marks = useStore(marksStore)
  const listed = useSummaries(conversations)
  // Only they tell where each one works: rows that came sooner would jump into other sections.
  const isRead = useStore(threadSummaries(api).store, ({ isRead }) => isRead)
  const summaries = useMemo(
    () => new Map([...listed, ...found.filter(({ id }) => !listed.has(id)).map((one) => [one.id, one] as const)]),
    [listed, found],
  )
  const destinations = useAutomationDestinations()
  const environments = useCloudEnvironments()
  const computerLabels = useComputerLabels(environments)
  const rows = useMemo(() => new Map(conversations.map((row) => [row.id, row])), [conversations])

  useEffect(() => {
    if (isReady && (listed.size > 0 || windowFolder)) {
      loadPullRequestsOnce(api, listed, scratchFolder, windowFolder)
    }
  }, [api, isReady, listed, scratchFolder, windowFolder])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the listing may have been quicker than the mark
  useEffect(() => {
    dropSettledChanges(marksStore, {
      title: (id) => rows.get(id)?.title ?? summaries.get(id)?.title ?? undefined,
      archived: (id) => summaries.get(id)?.archived,
    })
  }, [marksStore, marks, rows, summaries])

  return useMemo(() => {
    const cloudIds = new Set(environments.map(({ id }) => id))
    const around: Surroundings = {
      marks,
      jobIds,
      endings,
      destinations,
      cloudIds,
      computerLabels,
      windowFolder,
      isEngineGone,
    }
    const ids = new Set([...rows.keys(), ...summaries.keys(), ...marks.archived.keys()])
    const sessions = [...ids]
      .map((id) => describeSession(id, rows.get(id), summaries.get(id), around))
      .filter(
        ({ id, local, conversation, archived }) => id !== homeId && (isRead || !local) && (conversation || archived),
      )
    return new Map(sessions.map((session) => [session.id, session]))
  }, [
    rows,
    summaries,
    isRead,
    homeId,
    marks,
    jobIds,
    endings,
    destinations,
    environments,
    computerLabels,
    windowFolder,
    isEngineGone,
  ])
}
