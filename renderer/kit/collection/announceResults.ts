/** Tells a screen reader what a search has found, once the person stops typing. */
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'

export type ListEvent =
  { type: 'results'; count: number; query: string; loading: boolean } | { type: 'removed'; label: string }

/** Puts an event into words. The page may give its own. */
export type Announcement = (event: ListEvent) => string | null | undefined

export function defaultAnnouncement(event: ListEvent): string {
  if (event.type === 'removed') return translate('ui.list.removed', { label: event.label })
  if (event.loading) return translate('ui.loading')
  return event.count ? translatePlural('ui.list.results', event.count) : translate('ui.list.no_results')
}

export const announceRemoval = (label: string, announcement: Announcement = defaultAnnouncement): void =>
  announce(announcement({ type: 'removed', label }) ?? '')

export const RESULTS_ANNOUNCE_DELAY = 500

interface ResultsConfig extends Pick<PrimitiveContext, 'store' | 'onDestroy'> {
  query(): string
  count(): number
  loading(): boolean
  shown(): boolean
  /** The list has a text of its own that speaks. */
  silent(): boolean
  announcement(): Announcement | undefined
}

export function announceResults(config: ResultsConfig): void {
  const { store, onDestroy, query, count, loading, shown, silent, announcement } = config
  // What is there at the start counts as known, so only a later change is spoken.
  let last = { query: query(), loading: loading() }
  let saidLoading = false
  let cancel: Cleanup | undefined

  const speak = () => {
    // Asked when the delay is over, not when it starts: the list may have closed or the field been
    // emptied meanwhile.
    if (!shown() || silent() || !last.query.trim()) return
    const event = { type: 'results', count: count(), ...last } as const
    announce((announcement() ?? defaultAnnouncement)(event) ?? '')
    saidLoading = last.loading
  }

  const stop = store.subscribe(() => {
    const now = { query: query(), loading: loading() }
    // The end of loading is news only if loading was spoken. Results after 300 ms are told by the
    // announcement still waiting; after 800 ms, loading was said at 500 and a second announcement
    // follows.
    const loaded = last.loading && !now.loading && saidLoading
    const changed = now.query !== last.query
    // Has to be stored before the early return, because `speak` takes the query and loading state
    // from here.
    last = now
    if (!changed && !loaded) return
    // Each change of the query starts the wait again, so quickly typing three letters is announced
    // once.
    cancel?.()
    cancel = afterTask(speak, RESULTS_ANNOUNCE_DELAY)
  })
  onDestroy(() => {
    stop()
    cancel?.()
  })
}
