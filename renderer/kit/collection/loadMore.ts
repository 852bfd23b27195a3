import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

interface LoadMoreConfig {
  count(): number
  status(): string
  onLoadMore(): (() => void) | undefined
  /** What the rows are searched by: another search loads on its own. */
  query(): string
}

/** How near the end of a list one must be, in px. */
const NEAR_END = 40

/** Asks the page for more rows when the person nears the end, once for each length of the list. */
export function createLoadMore({ count, status, onLoadMore, query }: LoadMoreConfig) {
  let asked: { count: number; query: string } | undefined

  function reached() {
    const load = onLoadMore()
    if (!load || status() === 'loading') return
    const now = { count: count(), query: query() }
    if (asked?.count === now.count && asked.query === now.query && status() !== 'error') return
    asked = now
    load()
  }

  function bind(el: HTMLElement): Cleanup {
    const hear = ({ target }: Event) => {
      if (!(target instanceof Element)) return
      const { scrollTop, clientHeight, scrollHeight } = target
      if (scrollTop + clientHeight >= scrollHeight - NEAR_END) reached()
    }
    return listen(el, 'scroll', hear, { capture: true, passive: true })
  }

  return { reached, bind }
}

export type LoadMore = ReturnType<typeof createLoadMore>
