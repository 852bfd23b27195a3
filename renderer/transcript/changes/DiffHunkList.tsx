/** A patch as numbered lines. It is part of the conversation, so of a long one only the beginning. */
import { type ReactNode, useMemo } from 'react'
import code from '#renderer/content/elements/code.module.css'
import { resolveLanguage } from '#renderer/content/highlight/highlight.ts'
import { useHighlight } from '#renderer/content/highlight/useHighlight.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { changedEnd, isNew, isOld, parseUnifiedHunks, type UnifiedHunk } from '#renderer/foundation/workspace/hunks.ts'
import styles from './changes.module.css'

/**
 * Counted over all hunks of a patch together, not for each.
 */
const mostLines = 300

/** As many lines as there is room for. A hunk that gets none is left out. */
export function cutHunks(hunks: readonly UnifiedHunk[]): UnifiedHunk[] {
  // Shared by all rounds of the loop, which go in order, so earlier hunks take their lines first.
  // Hunks of 200, 150 and 20 lines come out as 200 and 100; the third finds no room and is
  // dropped.
  let left = mostLines
  return hunks.flatMap((hunk) => {
    const lines = hunk.lines.slice(0, left)
    left -= lines.length
    // A hunk that had no lines to begin with stays, even when the room is used up, because nothing
    // of it was cut.
    return lines.length > 0 || hunk.lines.length === 0 ? { ...hunk, lines } : []
  })
}

interface DiffHunkListProps {
  path: string
  /**
   * Null is treated as an empty patch.
   */
  patch: string | null
  /**
   * The patch was already cut before it came here. The remark below appears for this as well as
   * for the cut made here.
   */
  truncated: boolean
  /** Gets a line's number in the new file. */
  onJumpLine?: ((line: number) => void) | null
}

export function DiffHunkList({ path, patch, truncated, onJumpLine = null }: DiffHunkListProps): ReactNode {
  const all = useMemo(() => parseUnifiedHunks(patch ?? ''), [patch])
  const hunks = useMemo(() => cutHunks(all), [all])
  // Comparing by position works although hunks may be missing. Up to the first dropped hunk the
  // positions agree; in its place stands either nothing or a later hunk without lines, and both
  // differ from its length.
  const isCut = truncated || all.some(({ lines }, at) => lines.length !== hunks[at]?.lines.length)
  return (
    <>
      {hunks.length > 0 ? (
        <ol className={`card scroll ${code.code} ${styles.diff}`}>
          {hunks.map((hunk, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a patch never changes
            <Hunk key={at} path={path} hunk={hunk} onJumpLine={onJumpLine} />
          ))}
        </ol>
      ) : (
        <p className={styles.remark}>{translate('review.no_text')}</p>
      )}
      {isCut && <p className={styles.remark}>{translate('review.truncated')}</p>}
    </>
  )
}

const kinds = { ' ': 'same', '+': 'add', '-': 'remove' } as const

/**
 * `Required` makes the callback something that must be passed, though it may still be null.
 */
type HunkProps = Required<Pick<DiffHunkListProps, 'path' | 'onJumpLine'>> & { hunk: UnifiedHunk }

/**
 * Draws the header and then one row for each line, with old number, new number, sign and text.
 */
function Hunk({ path, hunk, onJumpLine }: HunkProps): ReactNode {
  const { header, lines } = hunk
  // Joined into one text so that highlighting sees the lines in their context. One line break
  // between each two keeps the positions equal: `coloured[at]` belongs to `lines[at]`.
  const text = useMemo(() => lines.map(({ text }) => text).join('\n'), [lines])
  // The language is looked up by what follows the last dot, 'ts' for 'src/a.ts'. A path without
  // such an ending passes undefined.
  const coloured = useHighlight(text, resolveLanguage(/\.(\w+)$/.exec(path)?.[1]), false)
  // Compared by identity further down, so the remark about the missing line break goes on this
  // very line and not on another with equal text.
  const end = changedEnd(lines)
  // Local copies that the loop below counts up. They begin anew with each render, and the hunk
  // itself stays unchanged.
  let { oldStart, newStart } = hunk
  return (
    <>
      <li className={styles.hunk}>{header}</li>
      {lines.map((line, at) => {
        // Each counter moves only for lines that its side has. From old 10 and new 12, an
        // unchanged, a removed and an added line get 10 and 12, then 11 and none, then none and
        // 13. The loop must therefore run once over all lines in order.
        const before = isOld(line) ? oldStart++ : null
        const now = isNew(line) ? newStart++ : null
        // May be missing, and then the line's bare text is shown, with a space for an empty line.
        const tokens = coloured[at]
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a patch never changes
          <li key={at} data-diff={kinds[line.type]}>
            <span aria-hidden>{before !== null && formatNumber(before)}</span>
            {now !== null && onJumpLine ? (
              <button
                type="button"
                aria-label={translate('provenance.line', { n: now })}
                data-tool-diff-line={now}
                onClick={() => onJumpLine(now)}
              >
                {formatNumber(now)}
              </button>
            ) : (
              <span aria-hidden>{now !== null && formatNumber(now)}</span>
            )}
            <span>{line.type === '-' ? '−' : line.type}</span>
            <code>
              {tokens
                ? tokens.map(({ text, role }, place) => (
                    // biome-ignore lint/suspicious/noArrayIndexKey: they only ever change all together
                    <span key={place} data-role={role}>
                      {text}
                    </span>
                  ))
                : line.text || ' '}
              {line === end && <small>{translate('review.no_newline')}</small>}
            </code>
          </li>
        )
      })}
    </>
  )
}
