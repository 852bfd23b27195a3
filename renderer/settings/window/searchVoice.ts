/** What a screen reader hears of a search: how much it has found, and nothing of the pages that it draws on the way. */
import { type RefObject, useEffect, useLayoutEffect } from 'react'
import { defaultAnnouncement, RESULTS_ANNOUNCE_DELAY } from '#renderer/kit/collection/announceResults.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'

const speaking = '[role="status"], [role="alert"], [aria-live]'

/** Without a `count`, nothing is sought. */
export function useSearchVoice(pages: RefObject<HTMLElement | null>, query: string, count: number | undefined): void {
  useEffect(() => {
    if (count === undefined) return
    const event = { type: 'results', count, query, loading: false } as const
    return afterTask(() => announce(defaultAnnouncement(event)), RESULTS_ANNOUNCE_DELAY)
  }, [query, count])

  const sought = count === undefined ? null : query
  useLayoutEffect(() => (sought === null ? undefined : hush(pages.current!)), [sought, pages])
}

/** Until the person goes there: what they do on a page must be answered aloud. */
function hush(pages: HTMLElement): () => void {
  const before = new Map<Element, string | null>()
  function quieten() {
    for (const line of pages.querySelectorAll(speaking)) {
      if (before.has(line)) continue
      before.set(line, line.getAttribute('aria-live'))
      line.setAttribute('aria-live', 'off')
    }
  }
  const observer = new MutationObserver(quieten)
  function end() {
    observer.disconnect()
    pages.removeEventListener('focusin', end)
    for (const [line, live] of before) {
      if (live === null) line.removeAttribute('aria-live')
      else line.setAttribute('aria-live', live)
    }
    before.clear()
  }
  quieten()
  observer.observe(pages, { childList: true, subtree: true, attributes: true, attributeFilter: ['role'] })
  pages.addEventListener('focusin', end)
  return end
}
