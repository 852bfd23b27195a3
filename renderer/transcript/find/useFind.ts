/** The search through the open conversation: what was asked, what was found, and which match is the present one. */
import { type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import type { JumpOptions } from '#renderer/transcript/list/types.ts'
import { createFinder, type FindMatch } from './findMatches.ts'
import { isFindKey } from './findKey.ts'
import { clearFindMatches, highlightFindMatches } from './paint.ts'

interface FindNeeds {
  cells: readonly TranscriptCell[]
  root: RefObject<HTMLElement | null>
  scroller: RefObject<HTMLElement | null>
  jumpToCell(index: number, how?: JumpOptions): void
  /** The person has closed it on a match in this cell. */
  onLeave(cellIndex: number): void
}

const nothing: readonly FindMatch[] = []

export type Find = ReturnType<typeof useFind>

export function useFind({ cells, root, scroller, jumpToCell, onLeave }: FindNeeds) {
  const [open, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const [chosen, choose] = useState(0)
  const field = useRef<HTMLInputElement>(null)
  const origin = useRef<Element | null>(null)

  // What was read for the search is let go with it.
  const finder = useMemo(() => (open ? createFinder() : null), [open])
  const matches = useMemo(() => finder?.find(cells, query) ?? nothing, [finder, cells, query])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what comes later is little
  useEffect(() => {
    if (!finder) return
    const waiting = requestIdleCallback(() => finder.readAll(cells))
    return () => cancelIdleCallback(waiting)
  }, [finder])
  const at = Math.max(0, Math.min(chosen, matches.length - 1))
  const active = matches[at] ?? null
  const marked = useMemo(() => new Set(matches.map(({ cellId }) => cellId)), [matches])
  const seek = usePainting(scroller, open ? query : '', active)

  const show = useEffectEvent((event: KeyboardEvent) => {
    if (!isFindKey(event) || root.current?.closest('[inert]')) return
    event.preventDefault()
    if (!open) origin.current = document.activeElement
    setOpen(true)
    requestAnimationFrame(() => field.current?.select())
  })
  useEffect(() => {
    const hear = (event: KeyboardEvent) => show(event)
    addEventListener('keydown', hear)
    return () => removeEventListener('keydown', hear)
  }, [])

  function goTo(match: FindMatch | undefined) {
    if (!match) return
    jumpToCell(match.cellIndex, { inside: true })
    seek()
  }

  return {
    ...{ open, query, field, at, active, marked },
    count: matches.length,
    ask(next: string) {
      setQuery(next)
      choose(0)
      goTo(finder?.find(cells, next)[0])
    },
    step(by: 1 | -1) {
      if (matches.length === 0) return
      const next = (at + by + matches.length) % matches.length
      choose(next)
      goTo(matches[next])
    },
    close() {
      setOpen(false)
      if (active) onLeave(active.cellIndex)
      requestAnimationFrame(() => {
        const { current: before } = origin
        if (before instanceof HTMLElement && before !== document.body && before.isConnected) before.focus()
        else scroller.current?.focus({ preventScroll: true })
      })
    },
  }
}

/** A cell that is jumped to is drawn a few pictures later, and those around it get their heights. */
const picturesToSeek = 12
/** The bar and the pinned prompt lie over the top. In px. */
const clearance = 88

/** Paints anew whenever other text is drawn. Answers a function that brings the active match into view once it is there. */
function usePainting(scroller: RefObject<HTMLElement | null>, query: string, active: FindMatch | null) {
  const [seeks, setSeeks] = useState(0)
  const sought = useRef(0)
  const paint = useEffectEvent(() => highlightFindMatches(scroller.current, query, active))
  const { cellId, section, occurrence } = active ?? {}

  // biome-ignore lint/correctness/useExhaustiveDependencies: another active match is painted otherwise
  useEffect(() => {
    const { current: view } = scroller
    if (query.trim() === '' || !view) return
    let picturesLeft = seeks === sought.current ? 0 : picturesToSeek
    sought.current = seeks
    let frame = 0
    let match: Range | null = null
    let isPainted = false
    function show() {
      if (!isPainted) match = paint()
      isPainted = true
      if (picturesLeft > 0 && match) bringIntoView(view!, match)
      picturesLeft -= 1
      frame = picturesLeft > 0 ? requestAnimationFrame(show) : 0
    }
    const changes = new MutationObserver(() => {
      isPainted = false
      if (frame === 0) frame = requestAnimationFrame(show)
    })
    show()
    changes.observe(view, { childList: true, characterData: true, subtree: true })
    return () => {
      changes.disconnect()
      cancelAnimationFrame(frame)
      clearFindMatches()
    }
  }, [scroller, query, seeks, cellId, section, occurrence])

  return () => setSeeks((count) => count + 1)
}

function bringIntoView(view: HTMLElement, range: Range) {
  const { top, bottom, height } = view.getBoundingClientRect()
  const match = range.getBoundingClientRect()
  if (match.height === 0 || (match.top >= top + clearance && match.bottom <= bottom)) return
  view.scrollTop += match.top - top - (height - match.height) / 2
}
