/** What the open palette lists: all that there is, and what the Engine finds meanwhile. */
import { useEffect, useMemo, useState } from 'react'
import { HOST_CAN, isPaneAvailable } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useRunnableAgents } from '#renderer/foundation/state/summaries/runnableAgents.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { useOfferedConversations } from '#renderer/shell/actions/offered.ts'
import { usePendingDeletes } from '#renderer/shell/actions/pendingDeletes.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import type { PaletteOverlayState } from '#renderer/shell/stores/palette.ts'
import { type PaletteFocus, paletteActionItems } from './actionItems.ts'
import { agentLaunchItems } from './agentItems.tsx'
import { foundItem, listedItems, needsYouItems } from './conversationItems.ts'
import type { PaletteSection, ThingItem } from './items.ts'
import { projectItems } from './projectItems.tsx'
import { normalizePaletteText, paletteScore } from './score.ts'
import { fitsFile, useConversationSearch, useFileSearch } from './search.ts'
import { CONVERSATION_LIMITS, filesSection, paletteSections, pickerSections } from './sections.ts'
import { settingsItems, usePullItems } from './slots.ts'

/** So many files show beside everything else, and so many alone. */
const PALETTE_FILE_LIMIT = 12
const QUICK_OPEN_FILE_LIMIT = 30

/**
 * The actions are made anew whenever `context` or `focus` is another object, so the caller should
 * keep the same ones while nothing has changed.
 */
interface Asked extends Pick<PaletteOverlayState, 'mode' | 'picker'> {
  query: string
  context: CommandContext
  focus: PaletteFocus
}

/**
 * The two searches fail separately: rows of one can show while the other has failed.
 */
export interface Listed {
  sections: readonly PaletteSection[]
  searching: boolean
  failed: { conversations: boolean; files: boolean }
}

/**
 * Every hook runs in every mode, since React needs the same order at each drawing. What isn't
 * wanted is turned off through its arguments: a null query for conversations, a null place for
 * files. What the Engine finds is then merged with what the window knows, and `sections.ts` puts
 * it in order.
 */
export function usePalette({ query, mode, picker, context, focus }: Asked) {
  const locale = useLocale()
  const api = useHost(({ api }) => api)
  const host = useHost(({ state }) => state)
  const { workspace: folder, scratchFolder = null } = host
  const isReady = host.engine.state === 'ready'
  const words = normalizePaletteText(query)
  // After a slash only commands are listed, so neither search need be asked.
  const isPlain = words !== '' && !words.startsWith('/')

  // Conversations --------------------------------------------------------------------------------------------------------
  const [most, setMost] = useState({ query: '', limit: CONVERSATION_LIMITS[0]! })
  // A raised limit counts only for the query it was raised for. After 100 for "plan", typing
  // "plans" is back at 20 in the same drawing, with no effect to reset it.
  const limit = most.query === query ? most.limit : CONVERSATION_LIMITS[0]!
  const rows = useOfferedConversations()
  const homeId = useApp(({ homeId }) => homeId)
  const activeId = useApp(({ activeId }) => activeId)
  const deleted = usePendingDeletes()
  const { rows: summaries } = useThreadSummaries(api, isReady)
  // A command can only act on what the window lists; opening one is another matter.
  const opens = !picker || picker.action === 'app.open_conversation'
  // A null query also clears the previous answer, so no found rows linger once this turns false.
  const asksEngine = isReady && mode === 'all' && isPlain && opens
  // Asks for one row beyond the limit. At 20 up to 21 come back, and the 21st is what makes
  // `hasMore` true. When the limit rises to 100, `search.limit` is still 20 until the new answer,
  // so 20 rows and the row for more stay in place.
  const search = useConversationSearch(api, folder, asksEngine ? query : null, limit)
  // Until more have come, the way to them stays where it is.
  const mostConversations = Math.min(limit, search.limit ?? limit)

  // Both lists are made together, since `needsYou` is picked from `listed` under the same
  // conditions. `homeId` and `deleted` are dependencies because `isWithheld` reads them.
  const { listed, needsYou } = useMemo(() => {
    const isWithheld = (id: string) => id === homeId || deleted.has(id)
    const around = { rows, summaries, folder, scratchFolder, activeId, isWithheld }
    const listed = listedItems(around)
    return { listed, needsYou: needsYouItems(listed, around) }
  }, [rows, summaries, folder, scratchFolder, activeId, homeId, deleted])
  const conversations = useMemo(() => {
    // Found rows don't go through `isWithheld`, so the home conversation and those about to be
    // deleted are named again here. The listed ids keep a conversation from showing twice.
    const known = new Set([homeId, ...deleted, ...listed.map(({ id }) => id)])
    const found = search.found
      .filter(({ id }) => !known.has(id))
      .map((summary) => foundItem(summary, { folder, scratchFolder }))
    // While a search runs, the rows may belong to an earlier query, so only those whose label fits
    // are kept. An answer to the present query is kept whole, even where the label alone wouldn't
    // fit.
    const fits = search.searching ? found.filter(({ label }) => paletteScore(query, { label }) !== null) : found
    return [...listed, ...fits]
  }, [listed, search.found, search.searching, query, homeId, deleted, folder, scratchFolder])

  // Files ----------------------------------------------------------------------------------------------------------------
  const threadId = useApp(({ readThread }) => readThread)
  const conversationFolder = useConversationPart(({ state }) => state.workspace, threadId)
  const isShared = useConversationPart(({ state }) => Boolean(state.conversationId)) === true
  // All of these must hold. With a picker a conversation is being chosen, so files would be out of
  // place.
  const hasFiles = HOST_CAN.files && isPaneAvailable('editor') && isReady && folder !== null && !isShared && !picker
  // In `files` mode an empty query is asked too, and gets the files at the top of the folder. This
  // object is new at each drawing, which starts no new search: `useFileSearch` compares it as
  // JSON.
  const place = hasFiles && (mode === 'files' || isPlain) ? { threadId, folder, conversationFolder } : null
  const fileSearch = useFileSearch(api, place, query, mode === 'files' ? QUICK_OPEN_FILE_LIMIT : PALETTE_FILE_LIMIT)
  // The same care as for conversations, but by path: for "src pal" an earlier `src/palette.ts`
  // stays, because both words occur in it.
  const files = fileSearch.searching ? fileSearch.found.filter((file) => fitsFile(file, query)) : fileSearch.found

  // Commands, and all else -----------------------------------------------------------------------------------------------
  // biome-ignore lint/correctness/useExhaustiveDependencies: conversations come and go, and another language has other words
  const actions = useMemo(() => paletteActionItems(context, host, focus), [context, host, focus, rows, locale])
  const runnable = useRunnableAgents(api, isReady, host.engine.version)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  const agents = useMemo(() => agentLaunchItems(runnable), [runnable, locale])
  const [settings, setSettings] = useState<readonly ThingItem[]>([])
  const [projects, setProjects] = useState<readonly ThingItem[]>([])
  // Runs again when `api` or `host` is another. Projects are there at once, settings come later;
  // `isOver` keeps a late answer for an earlier host from replacing the newer one.
  useEffect(() => {
    let isOver = false
    setProjects(projectItems({ api, state: host }))
    void settingsItems({ api, state: host }).then((items) => isOver || setSettings(items))
    return () => {
      isOver = true
    }
  }, [api, host])

  // Two hooks are called inside this object, so it can't be moved into a branch or a memo.
  // `hasMore` counts the rows as they were found, before the known ones were taken out.
  const content = {
    ...{ query, actions, agents, conversations, needsYou, files, projects, settings, mostConversations },
    vuzezName: useApp(({ vuzez }) => vuzez.name),
    pulls: usePullItems(),
    hasMore: search.found.length > mostConversations,
  }
  // The `files` mode goes before a picker, and the other content is then not looked at.
  const sections = mode === 'files' ? filesSection(files) : picker ? pickerSections(content) : paletteSections(content)
  return {
    sections,
    // Beside other rows files come when they come; before there are any, they may be what is sought.
    searching: search.searching || (fileSearch.searching && (mode === 'files' || sections.length === 0)),
    failed: { conversations: search.failed, files: fileSearch.failed },
    // Keeps the query beside the limit, for the comparison above. The higher limit makes the
    // search ask again.
    showMore: (limit: number) => setMost({ query, limit }),
  }
}
