/** The files that no commit holds yet. */
import type { ReactNode } from 'react'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ChangedFile } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useOpenReview } from '#renderer/panes/overview/useOpenReview.ts'
import { useEditorScope } from '#renderer/panes/panel/useEditorScope.ts'
import { DiffCounts, DiffMeter } from '#renderer/shell/pieces/DiffCounts.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { fileKindIcon } from '#renderer/shell/pieces/fileKindIcon.ts'
import { OverviewSection } from './OverviewSection.tsx'
import styles from './sections.module.css'

/**
 * Only the rows stop here; the count and the totals in the heading are still about all the files.
 */
const MOST_FILES = 3

/** A sum that leaves a file out would be wrong: then there is none. */
export function changesTotals(files: readonly ChangedFile[]) {
  // Null sticks: once a file lacks a finite count, the sum stays null through the files after it.
  // Counts of 3, null and 4 give null and not 7, while 3, 0 and 4 give 7.
  const sum = (of: 'added' | 'removed') =>
    files.reduce<number | null>((all, file) => {
      const count = file[of]
      return all === null || typeof count !== 'number' || !Number.isFinite(count) ? null : all + count
    }, 0)
  const totals = { added: sum('added'), removed: sum('removed') }
  // One known sum is enough: 7 added with an unknown number removed is still returned, with null
  // for the other. An empty list needs its own check, as it would sum to 0 and 0.
  return files.length === 0 || (totals.added === null && totals.removed === null) ? null : totals
}

export function ChangesSection({ files }: { files: readonly ChangedFile[] }): ReactNode {
  // This can be empty, and then the heading leads nowhere, the rows are plain and the button below
  // is left out. Where it is called for the whole review it is wrapped in an arrow, so that a
  // click event never arrives as the path.
  const openReview = useOpenReview()
  if (files.length === 0) return null
  const totals = changesTotals(files)
  return (
    <OverviewSection
      id="changes"
      title={translate('overview.changes')}
      count={files.length}
      onOpenPane={openReview && (() => openReview())}
      aside={
        totals && (
          <>
            <DiffCounts {...totals} />
            <DiffMeter {...totals} />
          </>
        )
      }
    >
      <ul>
        {files.slice(0, MOST_FILES).map((file) => (
          <li key={file.path}>
            <ChangedFileRow file={file} openReview={openReview} />
          </li>
        ))}
      </ul>
      {files.length > MOST_FILES && openReview && (
        <Button variant="ghost" className={styles.more} onClick={() => openReview()}>
          {translate('review.git.show_others')}
        </Button>
      )}
    </OverviewSection>
  )
}

interface ChangedFileRowProps {
  file: ChangedFile
  openReview: ReturnType<typeof useOpenReview>
}

/**
 * The defaults turn a missing count into null, the same mark for unknown that the totals use.
 */
function ChangedFileRow({ file: { path, added = null, removed = null }, openReview }: ChangedFileRowProps) {
  const scope = useEditorScope()
  // Unlike the heading, a row opens the review at its own file. The context menu is given the same
  // function, or the same empty value where there is no review to open.
  const show = openReview && (() => openReview(path))
  const Icon = fileKindIcon(path)
  // "src/kit/a.ts" gives "a.ts". Splitting a string by a separator yields at least one piece,
  // which is what the `!` relies on. The whole path stays in the tooltip.
  const name = path.split('/').at(-1)!
  const content = (
    <>
      <Icon size={16} />
      <bdi className="cut">{name}</bdi>
      <DiffCounts added={added} removed={removed} />
    </>
  )
  return (
    <ActionContextMenu target={{ kind: 'file', path, scope, show }} name={name}>
      {show ? (
        <button type="button" title={path} className={styles.row} onClick={show}>
          {content}
        </button>
      ) : (
        <div title={path} className={styles.row}>
          {content}
        </div>
      )}
    </ActionContextMenu>
  )
}

/**
 * One array for both sections below: a literal in the selector would be a new value each time that
 * it runs, although nothing had changed.
 */
const none: readonly ChangedFile[] = []

export const WorkspaceChangesSection = (): ReactNode => (
  <ChangesSection files={useApp(({ changes }) => changes?.files ?? none)} />
)

/** Those that the people and agents of a shared conversation have told of. */
export function ReportedChangesSection(): ReactNode {
  const files = useConversationPart(({ view }) => view.overview.sections.changes)?.files
  return <ChangesSection files={files ?? none} />
}
