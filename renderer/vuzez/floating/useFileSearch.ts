/*
 * Asks the main windows for files over a broadcast channel and gives the rows to show meanwhile.
 * One effect owns the channel, one tells which folder is chosen, and one sends each search under a
 * new number after a short wait. Only answers with the newest number are kept. The rows are the
 * exact answer if it is there, or else a local filter of what is known.
 */
import { useEffect, useRef, useState } from 'react'
import type { FloatingSnapshot } from '#core/records/floating.ts'
import { openFloatingChannel } from '#renderer/foundation/state/floating.ts'
import { type FloatingFile, type FloatingMessage, readFloatingMessage } from './messages.ts'

const MOST = 6
const DELAY = 80

interface Found {
  requestId: string
  folder: string
  query: string
  hits: readonly FloatingFile[]
}

/** Files of a folder that fit what is typed. A main window looks for them; until it answers, those stay that still fit. */
export function useFileSearch(
  folder: string | null,
  query: string | null,
  snapshot: FloatingSnapshot | null,
): readonly FloatingFile[] {
  const channel = useRef<BroadcastChannel>(null)
  const request = useRef(0)
  const [found, setFound] = useState<Found | null>(null)

  useEffect(() => {
    // This effect has to stay above those that post: effects run in order, so the channel is open
    // for the first folder message.
    const opened = openFloatingChannel()
    channel.current = opened
    if (opened) {
      opened.onmessage = ({ data }) => {
        const message = readFloatingMessage(data)
        if (message?.type !== 'mention-results' || message.requestId !== `${request.current}`) return
        // Every main window answers, also one that can't look now.
        setFound((known) => (message.hits.length === 0 && known?.requestId === message.requestId ? known : message))
      }
    }
    return () => opened?.close()
  }, [])

  useEffect(() => {
    if (folder) channel.current?.postMessage({ type: 'folder-selected', folder } satisfies FloatingMessage)
  }, [folder])

  useEffect(() => {
    if (query === null || !folder) return setFound(null)
    // An answer for "ab" that arrives once "abc" has its number no longer matches and is dropped.
    const requestId = `${++request.current}`
    const search = () =>
      channel.current?.postMessage({ type: 'mention-search', requestId, folder, query } satisfies FloatingMessage)
    // Another letter within 80 ms cancels this search before it is sent. An empty query needs no
    // such wait.
    const timer = setTimeout(search, query ? DELAY : 0)
    return () => clearTimeout(timer)
  }, [query, folder])

  if (query === null || !folder) return []
  if (found?.folder === folder && found.query === query) return found.hits.slice(0, MOST)
  // The snapshot's files belong to its own folder, so they help only when that is the chosen one.
  const told = folder === snapshot?.folder ? snapshot.mentions : undefined
  const known = found?.folder === folder ? found.hits : (told ?? [])
  // Every path includes an empty text, so an empty query keeps the first six known files.
  const wanted = query.trim().toLowerCase()
  return known.filter(({ path }) => path.toLowerCase().includes(wanted)).slice(0, MOST)
}
