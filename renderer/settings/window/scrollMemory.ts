/** Where pages have addresses, going back leads to the place that one had read to. The history keeps it with its entry. */
import type { Off } from '#core/signal.ts'
import { readHash } from '#renderer/foundation/routes/hash.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'

interface Kept {
  settingsScroll?: { hash: string; top: number }
}

export function keepScroll(scroller: HTMLElement): Off {
  const hash = readHash()
  const kept = (history.state as Kept | null)?.settingsScroll
  const target = kept?.hash === hash && Number.isFinite(kept.top) ? kept.top : 0

  // The page may still be growing.
  const observer = new ResizeObserver(() => go())
  const go = () => {
    scroller.scrollTop = target
    if (Math.abs(scroller.scrollTop - target) < 1) observer.disconnect()
  }
  const [article] = scroller.getElementsByTagName('article')
  if (article) observer.observe(article)
  go()

  const off = listen(scroller, 'scroll', () => {
    if (readHash() !== hash) return
    history.replaceState({ ...history.state, settingsScroll: { hash, top: scroller.scrollTop } }, '')
  })
  return () => {
    observer.disconnect()
    off()
  }
}
