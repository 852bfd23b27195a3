/** How much there is to review, and how much of it was seen. */
import type { ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowDownIcon, ChevronDownIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import { DiffCounts, DiffMeter, type LineCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import styles from './pane.module.css'
import { nextUnviewedPath, type Viewed } from './viewed.ts'

interface SummaryBarProps {
  files: readonly ReviewFile[]
  path: string | null
  viewed: Viewed
  expanded: boolean
  onExpand(expanded: boolean): void
  onSelect(path: string): void
}

/** Unknown as soon as one of them is: one side alone would tell of other changes. */
function totalOf(files: readonly ReviewFile[]): LineCounts {
  // A sum starts at zero on both sides, so an empty list gives 0 and 0, which is a known amount
  // and not null.
  const sum = { added: 0, removed: 0 }
  for (const { added, removed } of files) {
    // One file without counts ends the loop: 3 added in the first file and null in the second give
    // null for both sides, not 3.
    if (added === null || removed === null) return { added: null, removed: null }
    sum.added += added
    sum.removed += removed
  }
  return sum
}

export function SummaryBar({ files, path, viewed, expanded, onExpand, onSelect }: SummaryBarProps): ReactNode {
  const counts = totalOf(files)
  // The search leaves out the open file itself. With a, b and c, b open and c seen, it passes c,
  // wraps round to a and gives a; it is null when all others are seen, and that disables the
  // button below.
  const next = nextUnviewedPath(files, path, viewed.isViewed)
  // Both numbers must speak of the same list: the count in viewed has to be made from these files,
  // or the share and the data-all mark are wrong.
  const progress = `${formatNumber(viewed.count)}/${formatNumber(files.length)}`
  // The label names what a press will do, not how things stand, so an expanded list offers to
  // collapse.
  const fold = translate(expanded ? 'sessions.collapse_all' : 'sessions.expand_all')
  // The capital letter matters: JSX takes a lower-case name for an HTML tag and not for a
  // component.
  const Chevron = expanded ? ChevronDownIcon : ChevronRightIcon
  return (
    <div className={styles.bar}>
      <strong>{translatePlural('changes.files', files.length)}</strong>
      <DiffCounts {...counts} />
      <DiffMeter {...counts} />
      {files.length > 1 && (
        <button
          type="button"
          className={styles.fold}
          data-ring="inside"
          aria-expanded={expanded}
          aria-label={fold}
          title={fold}
          onClick={() => onExpand(!expanded)}
        >
          <Chevron size={12} />
        </button>
      )}
      <span className={styles.progressed} data-all={viewed.count === files.length ? '' : undefined}>
        {progress} {translate('review.viewed')}
      </span>
      <span aria-hidden className={styles.progress}>
        <i style={{ scale: `${viewed.count / files.length} 1` }} />
      </span>
      {files.length > 1 && (
        <IconButton
          data-size="compact"
          label={next ? `${translate('review.next_file')}: ${next}` : translate('review.next_file')}
          icon={<ArrowDownIcon size={14} />}
          disabled={!next}
          onClick={() => next && onSelect(next)}
        />
      )}
    </div>
  )
}
