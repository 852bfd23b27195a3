/** What the agent thought: one line, which opens. It stands alone until a reply follows, and then above that reply. */
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { memo, type ReactNode, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ReasoningRow } from '#renderer/foundation/thread/types.ts'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine, StatusLineButton } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToolDetails } from '#renderer/transcript/threadInfo/toolDetails.ts'
import { type Measure, ReadingCheckpoint, type ReadingPoint } from './readingCheckpoint.ts'
import { useCurrentThreadId, useThreadScopedState } from './rowState.ts'
import styles from './thoughts.module.css'

/** As the setting says, until the person chooses. */
function useThoughtOpen(unasked = false) {
  const [choice, choose] = useThreadScopedState<boolean | null>(useCurrentThreadId(), null)
  const { thoughts } = useToolDetails()
  const open = choice ?? (unasked || thoughts)
  return [open, () => choose(!open)] as const
}

interface Fold {
  point: ReadingPoint | null
  /** The person wants to see all of it nevertheless. */
  full: boolean
}

/** Open thoughts while somebody reads above the end of the transcript. When the reply to one begins, it stays as it is. */
const inReading = new Map<string, Fold>()

const ThoughtText = ({ row: { text, streaming } }: { row: ReasoningRow }) => (
  <div className={styles.text} data-find-section="thought">
    <MarkdownView text={text} streaming={streaming} />
  </div>
)

export const ReplyThought = memo(function ReplyThought({ row }: { row: ReasoningRow }) {
  const [kept] = useState(() => inReading.get(row.id))
  const [open, toggle] = useThoughtOpen(kept !== undefined)
  if (!row.text.trim())
    return (
      <p className={styles.byline} data-find-skip="">
        {row.label}
      </p>
    )
  return (
    <div>
      <button type="button" className={styles.byline} aria-expanded={open} data-find-skip="" onClick={toggle}>
        {row.label}
        <ChevronDownIcon size={14} />
      </button>
      {open &&
        (kept ? (
          <StreamingThought {...row} streaming={false} following={false} kept={kept} />
        ) : (
          <ThoughtText row={row} />
        ))}
    </div>
  )
})

interface ThoughtRowProps {
  row: ReasoningRow
  /** The person hasn't scrolled away from it. */
  following?: boolean
}

export const ThoughtRow = memo(function ThoughtRow({ row, following = true }: ThoughtRowProps) {
  const { id, text, streaming, label, startedAt } = row
  useLocale()
  const [open, toggle] = useThoughtOpen()
  const elapsed = useLiveClock(streaming) - Date.parse(startedAt ?? '')
  const line = {
    state: streaming ? 'running' : 'resting',
    word: label,
    detail: streaming && !Number.isNaN(elapsed) ? formatDuration(Math.max(0, elapsed)) : null,
  }

  if (!text.trim()) return <StatusLine {...line} className={styles.status} />
  return (
    <div>
      <StatusLineButton {...line} className={styles.status} open={open} onClick={toggle} />
      {open && <StreamingThought key={id} {...row} following={following} />}
    </div>
  )
})

interface StreamingThoughtProps extends Pick<ReasoningRow, 'id' | 'text' | 'streaming'> {
  following: boolean
  /** As it was folded where it stood before. */
  kept?: Fold
}

/** One that has ended too, for as long as somebody may be in the middle of it. */
export function StreamingThought({ id, text, streaming, following, kept }: StreamingThoughtProps): ReactNode {
  const block = useRef<HTMLDivElement>(null)
  const measure = useViewMeasure(block)
  const { point, full, setFull } = useReadingCheckpoint(text, following, measure, streaming, kept)
  useLayoutEffect(() => {
    if (following || kept) return
    inReading.set(id, { point, full })
    return () => void inReading.delete(id)
  }, [id, following, kept, point, full])
  useLayoutEffect(() => {
    const view = kept && viewOf(block.current)
    if (view) holdOnAnew(view)
  }, [kept])

  return (
    <div ref={block} className={styles.text} data-find-section="thought">
      {point && (
        <button type="button" className={styles.fold} aria-expanded={full} onClick={() => setFull(!full)}>
          <ChevronDownIcon size={12} />
          <span className="cut" dir="auto">
            {point.excerpt}
          </span>
          <small>{translate(full ? 'action.hide_details' : 'action.show_details')}</small>
        </button>
      )}
      <MarkdownView text={point && !full ? text.slice(point.end) : text} streaming={streaming} />
    </div>
  )
}

const viewOf = (block: HTMLElement | null) => block?.closest('[data-ocean-channel]')

/**
 * The browser keeps a reader's place by an element in view. Having to choose one just when all in view is drawn anew, it takes
 * a wrong one, and stays with that until something scrolls.
 */
function holdOnAnew(view: Element) {
  const { scrollTop } = view
  view.scrollTop = scrollTop - 1
  view.scrollTop = scrollTop
}

/** Measuring makes the browser lay out the page, so it is done when the view has another size, not for every word. */
function useViewMeasure(block: RefObject<HTMLElement | null>): () => Measure {
  const known = useRef<Measure | null>(null)
  useEffect(() => {
    const sizes = new ResizeObserver(() => (known.current = measureView(block.current)))
    sizes.observe(viewOf(block.current) ?? document.documentElement)
    return () => sizes.disconnect()
  }, [block])
  return useCallback(() => (known.current ??= measureView(block.current)), [block])
}

/** A guess from the size of the type: a letter is 0.55 of it wide, a line 1.55 high. */
function measureView(block: HTMLElement | null): Measure {
  const size = (block && Number.parseFloat(getComputedStyle(block).fontSize)) || 14
  const width = block?.clientWidth || innerWidth
  const height = viewOf(block)?.clientHeight || innerHeight
  return {
    columns: Math.max(12, Math.floor(width / (size * 0.55))),
    lines: Math.max(4, Math.floor(height / (size * 1.55))),
  }
}

export function useReadingCheckpoint(
  text: string,
  following: boolean,
  measure: () => Measure,
  streaming = true,
  kept?: Fold,
) {
  const [checkpoint] = useState(() => new ReadingCheckpoint())
  const [point, setPoint] = useState(kept?.point ?? null)
  const [full, setFull] = useState(kept?.full ?? false)
  // Before the picture, so that what is folded never flashes.
  useLayoutEffect(() => {
    // All of it is shown in the end, but not to who reads it just then.
    if (!streaming && !following) return
    const next = streaming ? checkpoint.observe(text, performance.now(), measure(), following && !full) : null
    setPoint(next)
    if (!next) setFull(false)
  }, [checkpoint, text, streaming, following, measure, full])
  return { point, full, setFull }
}
