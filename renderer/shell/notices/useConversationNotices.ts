/**
 * Tells the person outside the window what happens in conversations: that one waits for them, has failed or is done. Every
 * window does, and the host shows it once. What is settled is taken back.
 */
import { useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import {
  keepFinished,
  markFinishedSeen,
  markFinishedUnseen,
  notifyDesktop,
  reportBadgeCount,
  settleNotice,
  useUnseenFinished,
  wantsReadySound,
} from '#renderer/foundation/notices/desktop.ts'
import { playCueOnce, soundscapeOn } from '#renderer/foundation/notices/sounds.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { windowAttentive } from '#renderer/foundation/state/vuzez/attention.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { compareRows, type KnownRows, type News } from './rowChanges.ts'
import { followSeenEndings, type SeenEndings } from './seenEndings.ts'
import { useViewed } from './useViewed.ts'

export function useConversationNotices(): void {
  const api = useHost(({ api }) => api)
  const rows = useApp(({ conversations }) => conversations)
  const homeId = useApp(({ homeId }) => homeId)
  const threads = useApp(({ threads }) => threads)
  const isThere = useApp(({ isThere }) => isThere)
  const registry = useRegistry()
  const viewed = useViewed()
  const known = useRef<KnownRows>(new Map())
  const [began] = useState(Date.now)
  const seen = useRef<SeenEndings>({})

  useEffect(() => {
    const hear = (endings: SeenEndings) => {
      seen.current = endings
      for (const { id, ended } of registry.snapshot().rows) {
        if (ended && endings[id] === ended.token) markFinishedSeen(id)
      }
    }
    return followSeenEndings(hear)
  }, [registry])

  useEffect(() => {
    // While the window goes to another folder nothing is listed, and nothing is over.
    if (threads === null) return
    keepFinished(isThere)
    const read = rows.filter(({ id }) => registry.get(id)?.conv.store.getState().hydrated)
    const changes = compareRows(read, known.current, isThere, began)
    known.current = changes.known
    for (const key of changes.settled) settleNotice(key)
    for (const news of changes.news) {
      const { id, title, ended } = news.row
      if (news.ended && seen.current[id] === ended?.token) continue
      if (news.ended && !(id === viewed && windowAttentive())) markFinishedUnseen(id)
      // The open conversation has a sound of its own.
      if (news.kind === 'ready' && id !== viewed) void playReady(api, `${id} ${ended?.token}`)
      tell(news, (id !== homeId && title) || registry.vuzezName())
    }
  }, [rows, threads, isThere, homeId, viewed, api, registry, began])

  const unseen = useUnseenFinished()
  useEffect(() => {
    const waiting = rows.filter(({ row: { state } }) => state === 'needs_you' || state === 'blocked')
    reportBadgeCount(Math.min(999, new Set([...waiting.map(({ id }) => id), ...unseen]).size))
  }, [rows, unseen])
}

async function playReady(api: HostApi, event: string) {
  if (await wantsReadySound(api).catch(() => false)) playCueOnce('done', event)
}

/** The start of a text, without half a character at its end. */
const cut = (text: string, most: number) => text.slice(0, most).replace(/[\ud800-\udbff]$/, '')

/** The host takes no longer texts, and shows nothing of what the person is looking at. */
const tell = (news: News, title: string) =>
  notifyDesktop({
    kind: news.kind,
    key: news.key,
    title: cut(title, 200),
    body: cut(redactCredentials(bodyOf(news)), 300),
    place: `conversation:${news.row.id}`,
    threadId: news.row.id,
    // The page plays its own.
    ...(news.kind === 'ready' && soundscapeOn() && { sound: false }),
  })

function bodyOf({ row: { needs, row }, kind, ended }: News): string {
  if (ended) return translate(kind === 'ready' ? 'fleet.run.completed' : 'state.blocked')
  return (kind === 'needs_you' && needs) || row.word || translate(`state.${kind}`)
}
