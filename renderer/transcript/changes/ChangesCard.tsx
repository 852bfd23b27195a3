/** Changed files in one line, which opens to a line for each. */
import { type ReactNode, useState } from 'react'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName, shortPath } from '#renderer/foundation/thread/tools.ts'
import { firstChangedLine } from '#renderer/foundation/workspace/hunks.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, FileTextIcon } from '#renderer/kit/icons/icons.ts'
import { DiffCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import styles from './changes.module.css'
import { useWays } from './useWays.ts'
import { type ChangedFile, totalsOf } from './writes.ts'

interface ChangesCardProps {
  files: readonly ChangedFile[]
  /** It may not be all: numbers would be wrong. */
  uncertain?: boolean
  /** Names its parts on the page: `data-MARKER`, `data-MARKER-file` and so on. */
  marker: 'turn-changes' | 'turn-diff'
  /** In the line, before the way to the review. */
  actions?: ReactNode
  /** Below everything. */
  children?: ReactNode
}

/**
 * With no files there is nothing to open, so the bar shows a plain label instead of a button, and
 * no way to the review. The list exists on the page only while the card is open.
 */
export function ChangesCard({ files, uncertain = false, marker, actions, children }: ChangesCardProps): ReactNode {
  const [open, setOpen] = useState(false)
  // The review may be missing here, and then its button is left out.
  const { toReview } = useWays()
  // Builds one data attribute: marker 'turn-diff' with part '-file' and a path gives
  // `data-turn-diff-file` with that path as its value. The empty part marks the card itself.
  const mark = (part: string, value = '') => ({ [`data-${marker}${part}`]: value })
  const recorded = translate('changes.recorded')
  const only = files.length === 1 ? files[0] : null
  // Uncertainty goes first, since even a count of files could be wrong. Otherwise a single file is
  // named by its short path, and several are counted.
  const title = uncertain ? recorded : only ? shortPath(only.path) : translatePlural('changes.files', files.length)
  return (
    <section className={`card ${styles.changes}`} aria-label={recorded} {...mark('')}>
      <div className={styles.bar}>
        {files.length > 0 ? (
          <button
            type="button"
            className={styles.toggle}
            data-ring="inside"
            aria-expanded={open}
            title={uncertain ? undefined : only?.path}
            onClick={() => setOpen(!open)}
            {...mark('-toggle')}
          >
            <bdi className="cut">{title}</bdi>
            {!uncertain && <DiffCounts {...totalsOf(files)} />}
            <ChevronDownIcon size={12} />
          </button>
        ) : (
          <span className={styles.toggle}>
            <FileTextIcon size={14} />
            {recorded}
          </span>
        )}
        {actions}
        {files.length > 0 && toReview && (
          <Button variant="ghost" data-size="compact" onClick={() => toReview()} {...mark('-review')}>
            {translate('changes.review')}
          </Button>
        )}
      </div>
      {open && (
        <ul>
          {files.map((file) => (
            <li key={file.path}>
              <FileLine file={file} uncertain={uncertain} mark={mark('-file', file.workspacePath ?? file.path)} />
            </li>
          ))}
        </ul>
      )}
      {children}
    </section>
  )
}

/**
 * `mark` holds ready-made attributes, so the line needs to know nothing of the card's marker.
 */
interface FileLineProps {
  file: ChangedFile
  uncertain: boolean
  mark: Record<string, string>
}

/**
 * One file of the opened list. It is a button only if there is an editor to go to and the file has
 * a path in the workspace; otherwise it's a plain line with the same content.
 */
function FileLine({ file, uncertain, mark }: FileLineProps): ReactNode {
  const { path, workspacePath, patch } = file
  const { toEditor } = useWays()
  const content = (
    <>
      <FilePath path={path} />
      {!uncertain && <DiffCounts added={file.added} removed={file.removed} />}
    </>
  )
  // Shared by both forms of the line, so they look alike and can be found by the same data
  // attribute.
  const line = { className: styles.file, title: path, ...mark }
  // The check for null also narrows the type: below it, `workspacePath` is a string that the
  // editor can be given.
  if (!toEditor || workspacePath === null) return <div {...line}>{content}</div>
  // The click leads to the first changed line that the patch shows.
  return (
    <button type="button" data-ring="inside" {...line} onClick={() => toEditor(workspacePath, firstChangedLine(patch))}>
      {content}
    </button>
  )
}

/**
 * Splits the path in two so that folder and name can be styled apart. The folder is what remains
 * after taking the name's length off the end: 'src/a.ts' with the name 'a.ts' leaves 'src/', slash
 * included. This relies on the name being the very end of the path; without a folder the first
 * part is empty.
 */
export function FilePath({ path }: { path: string }): ReactNode {
  const name = fileBaseName(path)
  return (
    <span className="path">
      <span className={styles.folder}>{path.slice(0, path.length - name.length)}</span>
      <span>{name}</span>
    </span>
  )
}
