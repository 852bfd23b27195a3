/** Everything that conversations have made, however long ago, and what a search has found besides. */
import { useEffect, useMemo, useState } from 'react'
import type { MadeFile } from '#core/engine/artifacts.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { isRecord, parseJson } from '#core/records/open.ts'
import { changePref } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { collectConversationArtifacts } from '#renderer/panes/artifacts/model/artifacts.ts'
import { itemOfFile, type MadeItem, mergeArtifactItems, type PlacedItem } from './items.ts'
import { mergeArtifactIndex, readArtifactIndex, writeArtifactIndex } from './localIndex.ts'

const none: readonly never[] = []
/** Until the person pauses. */
const searchDelay = 150

interface Answered {
  files: readonly MadeFile[]
  /** The Engine can list them. */
  isAble: boolean
}

/** What the Engine lists for a search, or at all; null as long as it hasn't answered. `isWanted`: it is asked. */
function useFiles(search: string, key: string, isWanted = true) {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [answer, setAnswer] = useState<Answered | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [tries, setTries] = useState(0)
  const [begin] = useState(latest)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key, or another try, is the reason to ask again
  useEffect(() => {
    const isLatest = begin()
    if (!isReady || !isWanted) return
    const timer = setTimeout(
      async () => {
        const asked = await ask(api, 'GET /v1/artifacts', { query: { ...(search && { search }) } })
        if (!isLatest()) return
        const isUnable = asked.answer?.status === 404
        setFailed(!asked.body && !isUnable)
        if (asked.body || isUnable) setAnswer({ files: asked.body?.artifacts ?? none, isAble: !isUnable })
      },
      search ? searchDelay : 0,
    )
    return () => clearTimeout(timer)
  }, [api, isReady, isWanted, search, key, tries, begin])
  return { answer, hasFailed, retry: () => setTries(tries + 1) }
}

/** Those of the conversations that this window follows. */
function useLiveItems(key: string): { live: readonly MadeItem[]; listed: ReadonlySet<string> } {
  const registry = useRegistry()
  const conversations = useApp(({ conversations }) => conversations)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a conversation makes something with each turn, and not with each word
  return useMemo(() => {
    const read = conversations.flatMap(({ id }) => {
      const state = registry.get(id)?.conv.store.getState()
      // One that hasn't been read yet tells nothing of what was made there.
      return state && state.entries.all.length > 0 ? [{ id, state }] : []
    })
    const live = read.flatMap(({ id, state }) =>
      collectConversationArtifacts(state, state.workspace, null).flatMap((item): MadeItem[] =>
        'picture' in item.target || 'text' in item.target
          ? []
          : [{ ...item, thread: id, session: conversationTitle(state) }],
      ),
    )
    return { live, listed: new Set(read.map(({ id }) => id)) }
  }, [registry, key])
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
  hasFailed: boolean
  retry(): void
  markOpened(id: string): void
}

export function useMadeItems(search: string): MadeItems {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const key = useApp(({ conversations }) => conversations.map(({ id, ended }) => `${id} ${ended?.token ?? ''}`).join())
  const { answer: all, hasFailed, retry } = useFiles('', key)
  const { answer: matching } = useFiles(search, key, search !== '')
  const { live, listed } = useLiveItems(key)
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
    if (!all && !hasFailed) return null
    const files = [all, matching].flatMap((answer) => answer?.files ?? none).map(itemOfFile)
    // The Engine knows of files alone, and of those also which are gone.
    const others = isAble ? live.filter(({ target }) => !('path' in target)) : live
    return mergeArtifactItems([index, others, files], opened)
  }, [all, hasFailed, matching, isAble, live, index, opened])
  return { items, hasFailed, retry, markOpened }
}
