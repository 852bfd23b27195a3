/** Everything that conversations have made, however long ago, and what a search has found besides. */
import { useEffect, useMemo, useState } from 'react'
import type { MadeFile } from '#core/engine/artifacts.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { isRecord, parseJson } from '#core/records/open.ts'
import { changePref } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { fetchRecentArtifacts, type KeptArtifact } from '#renderer/foundation/cloud/artifacts.ts'
import type { Account } from '#renderer/foundation/cloud/call.ts'
import { useAccount } from '#renderer/foundation/cloud/useAccount.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import type { ArtifactKind } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import { collectConversationArtifacts } from '#renderer/panes/artifacts/model/artifacts.ts'
import {
  type ArtifactFilter,
  FILE_KINDS,
  itemOfFile,
  itemOfKept,
  type MadeItem,
  mergeArtifactItems,
  type PlacedItem,
} from './items.ts'
import { mergeArtifactIndex, readArtifactIndex, writeArtifactIndex } from './localIndex.ts'

const none: readonly never[] = []
/** Until the person pauses. */
const searchDelay = 150

interface Answered {
  files: readonly MadeFile[]
  /** The Engine can list them. */
  isAble: boolean
  /** There may be older ones. */
  isCut: boolean
}

interface Wanted {
  search: string
  /** With commas between them; empty for all. */
  kinds: string
}

/** What the Engine lists. `isOn`: it is asked. */
function useFiles({ search, kinds }: Wanted, key: string, isOn = true) {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const isAway = useHost(({ state }) => state.engine.state === 'unavailable' || state.engine.state === 'stopped')
  /** How the last question has ended, and the last answer, be it to an earlier one. */
  const [told, setTold] = useState<{ asked: string; hasFailed: boolean; answer: Answered | null } | null>(null)
  const [tries, setTries] = useState(0)
  const [begin] = useState(latest)
  const asked = `${kinds}:${search}`

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key, or another try, is the reason to ask again
  useEffect(() => {
    const isLatest = begin()
    if (!isReady || !isOn) return
    const timer = setTimeout(
      async () => {
        const query = { ...(search && { search }), ...(kinds && { kinds }) }
        const { answer, body } = await ask(api, 'GET /v1/artifacts', { query })
        if (!isLatest()) return
        const isAble = answer?.status !== 404
        const hasFailed = !body && isAble
        const found = { files: body?.artifacts ?? none, isAble, isCut: body?.truncated === true }
        setTold((before) => ({ asked, hasFailed, answer: hasFailed ? (before?.answer ?? null) : found }))
      },
      search ? searchDelay : 0,
    )
    return () => clearTimeout(timer)
  }, [api, isReady, isOn, search, kinds, key, tries, begin])

  const isOver = told?.asked === asked
  const hasFailed = isOn && (isOver ? told.hasFailed : isAway)
  return {
    answer: isOn ? (told?.answer ?? null) : null,
    hasFailed,
    isUnderWay: isOn && !isOver && !hasFailed,
    retry: isAway ? null : () => setTries(tries + 1),
  }
}

/** Those of the conversations that this window follows. */
function useLiveItems(key: string): { live: readonly MadeItem[]; listed: ReadonlySet<string> } {
  const registry = useRegistry()
  const conversations = useApp(({ conversations }) => conversations)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a conversation makes something with each turn, and not with each word
  return useMemo(() => {
    const read = conversations.flatMap(({ id }) => {
      const { conv, meta } = registry.get(id) ?? {}
      const state = conv?.store.getState()
      const isShared = Boolean(meta?.role && meta.role !== 'owner')
      // One that hasn't been read yet tells nothing of what was made there.
      return state && state.entries.all.length > 0 ? [{ id, state, isShared }] : []
    })
    const live = read.flatMap(({ id, state, isShared }) =>
      collectConversationArtifacts(state, state.workspace, null).flatMap((item): MadeItem[] =>
        'picture' in item.target || 'text' in item.target
          ? []
          : [{ ...item, thread: id, session: conversationTitle(state), isShared }],
      ),
    )
    return { live, listed: new Set(read.map(({ id }) => id)) }
  }, [registry, key])
}

/** What the platform keeps of the person's cloud conversations; null until it has said. */
function useKept(key: string) {
  const api = useHost(({ api }) => api)
  const account = useAccount()
  const [told, setTold] = useState<{ account: Account; kept: readonly KeptArtifact[]; hasFailed: boolean } | null>(null)
  const [tries, setTries] = useState(0)
  const [begin] = useState(latest)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key, or another try, is the reason to ask again
  useEffect(() => {
    const isLatest = begin()
    if (!account) return
    void fetchRecentArtifacts(api, account).then((answer) => {
      if (!isLatest()) return
      const ownBefore = (before: typeof told) => (before?.account === account ? before.kept : none)
      setTold((before) => ({ account, kept: answer.ok ? answer.value : ownBefore(before), hasFailed: !answer.ok }))
    })
    return () => void begin()
  }, [api, account, key, tries, begin])
  const own = told && told.account === account ? told : null
  return {
    kept: own?.kept ?? (account ? null : none),
    hasFailed: own?.hasFailed ?? false,
    retry: () => setTries(tries + 1),
  }
}

const isText = (_text: string): _text is string => true

function useOpened() {
  const [text, follow] = usePref('artifacts-opened', isText, '{}')
  const opened = useMemo(() => {
    const kept = parseJson(text)
    return (isRecord(kept) ? kept : {}) as Record<string, string>
  }, [text])
  function markOpened(id: string) {
    const now = changePref('artifacts-opened', (text) => {
      const kept = parseJson(text)
      const others = Object.entries(isRecord(kept) ? kept : {}).filter(([other]) => other !== id)
      return JSON.stringify(Object.fromEntries([[id, new Date().toISOString()], ...others].slice(0, 500)))
    })
    follow(now)
  }
  return { opened, markOpened }
}

export interface MadeItems {
  /** Null while nobody has said yet what there is. */
  items: readonly PlacedItem[] | null
  /** Of which there are some, or may be. */
  kinds: ReadonlySet<ArtifactKind>
  /** What is wanted may still come. */
  isSearching: boolean
  hasFailed: boolean
  /** Null while nobody is there to be asked. */
  retry: (() => void) | null
  markOpened(id: string): void
}

export function useMadeItems({ query, kinds: wanted }: ArtifactFilter): MadeItems {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const key = useApp(({ conversations }) => conversations.map(({ id, ended }) => `${id} ${ended?.token ?? ''}`).join())
  const filter = { search: query.trim(), kinds: [...wanted].sort().join() }
  const { answer: all, ...listing } = useFiles({ search: '', kinds: '' }, key)
  const { answer: matching, ...search } = useFiles(filter, key, filter.search !== '' || filter.kinds !== '')
  const { live, listed } = useLiveItems(key)
  const { kept, ...keeping } = useKept(key)
  const { opened, markOpened } = useOpened()
  const isAble = all?.isAble

  const index = useMemo(
    () => (isAble === false ? mergeArtifactIndex(readArtifactIndex(person), live, listed) : none),
    [isAble, person, live, listed],
  )
  useEffect(() => {
    if (isAble === false && listed.size > 0) writeArtifactIndex(person, index)
  }, [isAble, person, index, listed])

  const items = useMemo(() => {
    if (!all && !listing.hasFailed) return null
    const files = [all, matching].flatMap((answer) => answer?.files ?? none).map(itemOfFile)
    // The Engine knows of files alone, and of those also which are gone.
    const ofEngine = isAble ? live.filter(({ target }) => !('path' in target)) : live
    const keptItems = (kept ?? none).map(itemOfKept)
    // What the platform keeps can be read at any time.
    const places = new Set(keptItems.map(({ thread, detail }) => `${thread} ${detail}`))
    const others = ofEngine.filter(({ thread, detail }) => !places.has(`${thread} ${detail}`))
    return mergeArtifactItems([index, others, files, keptItems], opened)
  }, [all, listing.hasFailed, matching, isAble, live, index, kept, opened])
  const kinds = useMemo(
    () => new Set([...(items ?? none).map(({ kind }) => kind), ...(all?.isCut ? FILE_KINDS : none)]),
    [items, all],
  )
  const failed = [listing, search, keeping].filter(({ hasFailed }) => hasFailed)
  function retry() {
    for (const one of failed) one.retry?.()
  }
  return {
    ...{ items, kinds, markOpened, isSearching: search.isUnderWay || kept === null, hasFailed: failed.length > 0 },
    retry: failed.some((one) => !one.retry) ? null : retry,
  }
}
