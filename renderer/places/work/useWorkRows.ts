/** The conversations of the window as workers, with all that is known of where each works. */
import { useEffect, useMemo, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { chosenFolder } from '#renderer/foundation/state/list/folders.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useCloudFailureNotices } from '#renderer/foundation/state/conversations/cloudFailure.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { type SummaryIndex, useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { buildWorkerRows } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { keepFields, sameItems } from '#renderer/foundation/thread/identity.ts'
import { inBatches } from '#renderer/review/pulls/findRepositories.ts'
import { usePullRequests } from '#renderer/review/pulls/state.ts'
import { endingOf } from '#renderer/sidebar/list/session.ts'
import { useComputerLabels } from '#renderer/sidebar/list/useSessions.ts'
import { useCloudEnvironments } from '#renderer/sidebar/slots.ts'

/** What says the same stays the very same, so that only what is news is drawn. */
export function useKeptList<One extends { id: string }>(next: readonly One[]): readonly One[] {
  // Holds the list given out last. Each new item is matched to its forerunner by id, so a changed
  // order alone doesn't make items new, though it does make a new list.
  const kept = useRef<readonly One[]>([])
  return useMemo(() => {
    const before = new Map(kept.current.map((one) => [one.id, one]))
    const list = next.map((one) => keepFields(before.get(one.id), one))
    // Only a list that differs replaces the kept one. Otherwise the former array itself is given
    // back, and whatever depends on its identity stays still.
    if (!sameItems(kept.current, list)) kept.current = list
    return kept.current
  }, [next])
}

/**
 * Bounds the cost of a look: 12 folders at most, 3 at a time.
 */
const [mostFolders, foldersAtOnce] = [12, 3]

/** In which folders somebody may have started a server: the window's own first, then copies that were made for a task. */
function portFolders(
  conversations: readonly RosterRow[],
  index: SummaryIndex,
  own: string | null,
  scratch: string | null,
) {
  // Returning an empty array leaves a conversation out. That happens to those with a group,
  // without a summary or a workspace, archived, or working in the scratch folder.
  const folders = conversations.flatMap(({ id, group }) => {
    const summary = index.get(id)
    return !group && summary?.workspace && !summary.archived && summary.workspace !== scratch ? summary.workspace : []
  })
  const rank = (folder: string) => (folder === own ? 0 : folder.includes('/.ridavuz/worktrees/') ? 1 : 2)
  // Conversations that share a folder count once. Sorting comes before the cut, so the own folder
  // stays in when there are too many, and equal ranks go by name, which keeps the result the same
  // whatever order the conversations have. With own folder /c, the folders /b, /c and /a become
  // /c, /a, /b.
  return [...new Set(folders)].sort((a, b) => rank(a) - rank(b) || (a < b ? -1 : 1)).slice(0, mostFolders)
}

/**
 * From folder to the ports listened on there. A folder that is missing was not looked at or gave
 * no usable answer, whereas an empty list means that nothing listens.
 */
type Ports = ReadonlyMap<string, readonly number[]>

/** Looked for when there are other folders, and with another `seq`: each look starts programs. `folders`: a line each. */
function useFolderPorts(service: HostApi['ports'], folders: string, own: string | null, seq: number): Ports {
  const [ports, setPorts] = useState<Ports>(new Map())
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to look again
  useEffect(() => {
    if (!service || !folders) return
    // Set by the cleanup. Batches that haven't begun then ask nothing more, and what was found is
    // not stored over the result of a newer look.
    let isOver = false
    const found = new Map<string, readonly number[]>()
    async function look(folder: string) {
      if (isOver) return
      // The window's own folder is asked for as null. A failed call becomes null as well, so one
      // folder can't spoil the look at the others.
      const answer = await service!.list(folder === own ? null : folder).catch(() => null)
      if (answer?.kind === 'listening')
        found.set(
          folder,
          answer.listeners.map(({ port }) => port),
        )
    }
    // Stored in one go once all the batches are through. Until then the ports of the former look
    // stay in place.
    void inBatches(folders.split('\n'), foldersAtOnce, look).then(() => {
      if (!isOver) setPorts(found)
    })
    return () => {
      isOver = true
    }
  }, [service, folders, own, seq])
  return ports
}

export function useWorkRows(seq: number) {
  const locale = useLocale()
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const folder = useHost(({ state }) => chosenFolder(state))
  const scratch = useHost(({ state }) => state.scratchFolder ?? null)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const conversations = useApp(({ conversations }) => conversations)
  const homeId = useApp(({ homeId }) => homeId)
  const jobIds = useApp(useShallow(({ vuzez }) => vuzez.jobIds))
  // The selector builds a new Map each time. `useShallow` compares the entries, so the page is
  // drawn again only when an ending changed. Should an id occur twice, its last kind holds.
  const endings = useApp(useShallow(({ vuzez }) => new Map(vuzez.endings.map(({ id, kind }) => [id, kind]))))
  // The ids are passed as one string, which stays equal when conversations change in other ways.
  const { rows: index, reload } = useThreadSummaries(api, isReady, conversations.map(({ id }) => id).join())
  const repositories = usePullRequests(({ repositories }) => repositories)
  const environments = useCloudEnvironments()
  const computers = useComputerLabels(environments)
  const notices = useCloudFailureNotices(person)
  // One string rather than an array, so that the effect which looks for ports runs again only when
  // the folders differ and not at each render.
  const folders = portFolders(conversations, index, folder, scratch).join('\n')
  const ports = useFolderPorts(api.ports, folders, folder, seq)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the words are those of the language
  const rows = useMemo(() => {
    // Null stands for an environment that isn't known. It comes out for a conversation with a
    // group or without a summary, unless it has a computer, which is asked first.
    function environmentOf({ id, group, computerId }: RosterRow): string | null {
      // A computer without a label shows its id rather than nothing.
      if (computerId !== null) return computers.get(computerId) ?? computerId
      const summary = index.get(id)
      if (!summary || group) return null
      const { environment } = summary
      // A summary that names no environment counts as local, the same as one that says so.
      if (!environment || environment.providerKind === 'local' || environment.id === 'local') {
        return translate('settings.row.this_computer')
      }
      // An environment that is not in the list, say because the list hasn't come yet, goes by its
      // id.
      return environments.find((one) => one.id === environment.id)?.name ?? environment.id
    }
    return buildWorkerRows({
      ...{ conversations, homeId, index, scratch, repositories, ports, environmentOf },
      endingOf: (row) => endingOf(row, index.get(row.id), { jobIds, endings }),
      needsAttention: notices.needsAttention,
    })
  }, [
    conversations,
    homeId,
    index,
    scratch,
    repositories,
    ports,
    computers,
    environments,
    jobIds,
    endings,
    notices,
    locale,
  ])

  // The index, labels, notices and `reload` are passed on, so callers share this one reading.
  // `rows` goes through the kept list because the memo above makes a new array whenever one of its
  // inputs changes.
  return {
    ...{ index, computers, notices, reload },
    rows: useKeptList(rows),
    /** Those that call the person because something went wrong elsewhere. */
    failures: conversations.filter((row) => row.id !== homeId && !index.get(row.id)?.archived && notices.pending(row)),
  }
}
