/** What the list shows at this moment: the person's choices and filters, laid over all conversations. */
import { useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { projectFinder } from '#renderer/foundation/projects/finder.ts'
import { usePlacedProjects } from '#renderer/foundation/projects/useLocalProjects.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { foldRows } from '#renderer/foundation/state/list/groups.ts'
import { sortSessionRows } from '#renderer/foundation/state/list/order.ts'
import { filterSessionRows, passesSessionsFilter } from '#renderer/foundation/state/list/view.ts'
import { usePinnedSessions } from '#renderer/foundation/state/shared/pinned.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { usePendingDeletes } from '#renderer/shell/actions/pendingDeletes.ts'
import { useCloudEnvironments } from '#renderer/sidebar/slots.ts'
import { useHiddenSessions } from './hidden.ts'
import { type ShutSections, useListPreferences, useShutSections } from './preferences.ts'
import { arrangeSections, capOf, isSectionShut, type Section } from './sections.ts'
import { type Session, wordsOfSession } from './session.ts'
import { useListClock } from './useListClock.ts'
import type { SessionFilter } from './useSessionFilter.ts'

export interface FoldedSection extends Section, ReturnType<typeof foldRows<Session>> {
  /** There may be more that the list hasn't read yet. */
  hasOlder: boolean
  shut: boolean
  unfolded: boolean
  toggleShut(): void
  setUnfolded(unfolded: boolean): void
}

export type ListView = ReturnType<typeof useListView>

/** The conversation as it was when it was named. */
function useHeld(sessions: ReadonlyMap<string, Session>, id: string | null): Session | undefined {
  const [held, setHeld] = useState<{ id: string | null; session?: Session }>({ id: null })
  if (held.id !== id) setHeld({ id, session: sessions.get(id ?? '') })
  return held.session
}

/** All keys that were among these at any time. */
function useEver(keys: readonly string[]): ReadonlySet<string> {
  const [ever, setEver] = useState<ReadonlySet<string>>(new Set())
  if (keys.some((key) => !ever.has(key))) setEver(new Set([...ever, ...keys]))
  return ever
}

/**
 * `inUse` is being renamed or asked about, or has its menu open. Its row shows whatever the filters say, and stays in its
 * section whatever happens in the conversation: a move would take the field or menu away from under the person's hands.
 */
export function useListView(sessions: ReadonlyMap<string, Session>, filter: SessionFilter, inUse: string | null) {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const windowFolder = useHost(({ state }) => state.workspace)
  const scratchFolder = useHost(({ state }) => state.scratchFolder ?? null)
  const conversations = useApp(({ conversations }) => conversations)
  const activeId = useApp(({ activeId }) => activeId)
  const preferences = useListPreferences(person)
  const [shut, toggleShut] = useShutSections()
  const pinned = usePinnedSessions()
  const hiddenIds = useHiddenSessions(person, conversations)
  const deleted = usePendingDeletes()
  const environments = useCloudEnvironments()
  const projects = usePlacedProjects()
  const projectOf = useMemo(() => projectFinder(projects, scratchFolder), [projects, scratchFolder])
  const hasOlder = useStore(threadSummaries(api).store, ({ hasMore }) => hasMore) && !filter.isFiltering
  const now = useListClock()
  const held = useHeld(sessions, inUse)

  const [showsArchive, setShowsArchive] = useState(false)
  const [showsHiddenFor, setShowsHiddenFor] = useState<string | null>(null)
  const [unfolded, setUnfolded] = useState<Readonly<Record<string, boolean>>>({})
  /** What was found isn't behind a heading that was shut before. */
  const [shutFound, setShutFound] = useState<ShutSections>({})

  const { grouping, customOrder, view } = preferences
  const { recent, automations, plugins, environments: places } = view.filter
  const all = [...sessions.values()]
    .filter(({ id }) => !deleted.has(id))
    .map((one) => (one.id === held?.id ? held : one))
  const listed = all.filter(({ archived }) => !archived)
  const hasPromptTimes = all.some(({ lastPromptAt }) => lastPromptAt)
  const sort = preferences.sort === 'prompt' && !hasPromptTimes ? 'updated' : preferences.sort

  const wordsOf = (session: Session) => wordsOfSession(session, scratchFolder)
  const fitting = filterSessionRows(all, filter.query ?? '', wordsOf)
  const fits = new Set([inUse, ...[...fitting, ...filter.found].map(({ id }) => id)])
  const passes = (session: Session) => session.id === inUse || passesSessionsFilter(session, view.filter, now)
  const visible = listed.filter((session) => !hiddenIds.has(session.id) && fits.has(session.id) && passes(session))
  const archived = all.filter((session) => session.archived && fits.has(session.id))

  const place = { activeId, windowFolder, scratchFolder, projectOf, environments }
  const how = { grouping, sort, customOrder, pinned, autoPin: view.autoPin, ...place }
  const { sections, depths } = arrangeSections(visible, how)

  const isShutNow = (section: Section) => isSectionShut(section, sections, shut, place)
  const isOpen = (section: Section) => !filter.isFiltering && !isShutNow(section)
  // None shuts by itself: all below it would jump under the pointer that has just opened a conversation there.
  const staysOpen = useEver(sections.filter(isOpen).map(({ key }) => key))

  function fold(section: Section): FoldedSection {
    const { key, rows } = section
    const isShut = filter.isFiltering
      ? shutFound[key] === true
      : isShutNow(section) && (Object.hasOwn(shut, key) || !staysOpen.has(key))
    const state = { shut: isShut, unfolded: unfolded[key] ?? false }
    return {
      ...section,
      ...state,
      ...foldRows(rows, { ...state, cap: capOf(section), activeId, inUse }),
      hasOlder: hasOlder && key !== 'groups',
      toggleShut: () => (filter.isFiltering ? setShutFound({ ...shutFound, [key]: !isShut }) : toggleShut(key, isShut)),
      setUnfolded(on) {
        setUnfolded({ ...unfolded, [key]: on })
        if (on) threadSummaries(api).loadMore()
      },
    }
  }

  return {
    preferences,
    now,
    /** The stored one, as far as there is anything to sort by. */
    sort,
    hasPromptTimes,
    listed,
    visible,
    sections: sections.map(fold),
    depths,
    archived: sortSessionRows(archived, 'updated', (session) => session),
    hidden: listed.filter(({ id }) => hiddenIds.has(id)),
    isFiltered: recent || !automations || !plugins || places.length > 0 || filter.isFiltering,
    filter,
    showsArchive,
    setShowsArchive,
    showsHidden: person !== null && showsHiddenFor === person,
    setShowsHidden: (shown: boolean) => setShowsHiddenFor(shown ? person : null),
    terminal: { shut: shut.terminal ?? true, onToggle: () => toggleShut('terminal') },
  }
}
