/** Keeps the page from scrolling beneath a dialog, without moving anything: the room of the scroll bar stays. */
import { isIosDevice } from '#renderer/kit/core/page/dom.ts'
import { setStyleTemporarily } from '#renderer/kit/core/page/styleSheets.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { modalLocks } from './modalLocks.ts'
import { installScrollGuard } from './scrollGuard.ts'

interface ScrollMetrics {
  scroller: HTMLElement
  gutter: number
  padding: number
}

function measure(doc: Document): ScrollMetrics {
  const { documentElement: root, body } = doc
  const view = doc.defaultView ?? window
  const scrolls = (el: Element) => /auto|scroll/.test(getComputedStyle(el).overflowY)
  const bodyScrolls = body && getComputedStyle(root).overflowY !== 'visible' && scrolls(body)
  const scroller = bodyScrolls ? body : root
  const style = getComputedStyle(scroller)
  const borders = Number.parseFloat(style.borderLeftWidth) + Number.parseFloat(style.borderRightWidth)
  return {
    scroller,
    gutter: bodyScrolls ? body.offsetWidth - body.clientWidth - borders : view.innerWidth - root.clientWidth,
    padding: Number.parseFloat(style.paddingRight) || 0,
  }
}

const held = new WeakMap<Document, ScrollMetrics>()

/** Measures now, before a dialog mounts, so that its lock needs no layout of its own in the middle of things. */
export function snapshotScrollMetrics(doc: Document): void {
  if (held.has(doc)) return
  held.set(doc, measure(doc))
  setTimeout(() => held.delete(doc))
}

function freeze(doc: Document): Cleanup {
  const { scroller, gutter, padding } = held.get(doc) ?? measure(doc)
  const undo = [
    setStyleTemporarily(scroller, 'overflow', 'hidden'),
    setStyleTemporarily(scroller, 'scroll-behavior', 'auto'),
  ]
  if (gutter > 0) {
    undo.push(
      CSS.supports('scrollbar-gutter', 'stable')
        ? setStyleTemporarily(scroller, 'scrollbar-gutter', 'stable')
        : setStyleTemporarily(scroller, 'padding-right', `${padding + gutter}px`),
    )
  }
  undo.push(setStyleTemporarily(doc.documentElement, '--scrollbar-width', `${Math.max(0, gutter)}px`))
  return () => {
    for (const each of undo) each()
  }
}

/** The page scrolls again when everybody has let go of it. */
export function lockPageScroll(doc: Document, el?: HTMLElement): Cleanup {
  const { holders, thaw } = modalLocks()
  let tokens = holders.get(doc)
  if (!tokens) holders.set(doc, (tokens = new Set()))
  if (!tokens.size) thaw.set(doc, freeze(doc))
  const token = {}
  tokens.add(token)
  const stopGuard = el && isIosDevice() ? installScrollGuard(el) : undefined
  return () => {
    if (!tokens.delete(token)) return
    stopGuard?.()
    if (tokens.size) return
    thaw.get(doc)?.()
    thaw.delete(doc)
  }
}
