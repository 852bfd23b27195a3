/** What would happen to the files, or what has. */
import type { ReactNode } from 'react'
import type { FileRewindPreview } from '#core/engine/copies.ts'
import type { FileRewindOutcome } from '#renderer/foundation/threadActions/rewind.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from './dialog.module.css'
import type { RewindMode, useRewind } from './useRewind.ts'

interface BodyProps {
  rewind: ReturnType<typeof useRewind>
  mode: RewindMode
  /**
   * Null, or any kind other than 'ready', is drawn as loading in 'files' mode, unless a failure
   * has been set.
   */
  preview: FileRewindOutcome | null
}

/**
 * Has to cover each kind a failure can have, because the kind is used as the key without a
 * fallback.
 */
const failures = {
  unavailable: 'rewind.unavailable',
  uncertain: 'rewind.uncertain',
  refused: 'rewind.refused',
} as const

/**
 * The order of the checks decides what is seen. A result comes before all else, work under way
 * hides an earlier failure, and a failure is shown in either mode. Only then does the preview
 * count.
 */
export function RewindDialogBody({ rewind, mode, preview }: BodyProps): ReactNode {
  const { busy, done, restored, failure, choose } = rewind
  // Summary and restored paths can stand together; the plain sentence that the conversation is
  // done appears only when there is neither.
  if (done) {
    return (
      <div className={styles.files} role="status" data-file-rewind="done">
        {done.summary && <p className={styles.words}>{done.summary}</p>}
        {restored.length > 0 && <Paths paths={restored} />}
        {!done.summary && restored.length === 0 && <p>{translate('rewind.conversation_done')}</p>}
      </div>
    )
  }
  if (busy) {
    return (
      <p role="status" data-file-rewind="working">
        {translate('rewind.working')}
      </p>
    )
  }
  // The alert role already has the text read out, so the Notice inside doesn't announce it a
  // second time. Going on without the files is offered only in 'files' mode, since the button does
  // no more than switch to the other one.
  if (failure) {
    return (
      <div role="alert" className={styles.failure} data-file-rewind={failure.kind}>
        <Notice tone="error" announce={false}>
          {translate(failures[failure.kind])}
        </Notice>
        {failure.message && <p className={styles.words}>{failure.message}</p>}
        {failure.canLeaveFiles && mode === 'files' && (
          <Button data-size="compact" onClick={() => choose('conversation')}>
            {translate('rewind.conversation_title')}
          </Button>
        )}
      </div>
    )
  }
  // No files go back in this mode, so there is nothing to preview or wait for.
  if (mode === 'conversation') return null
  if (preview?.kind === 'ready') return <Files {...preview.preview} />
  return (
    <div role="status" aria-busy data-file-rewind="loading" data-file-rewind-loading="">
      <span className="unseen">{translate('rewind.loading')}</span>
      <Skeleton shape="text" lines={3} delay={150} />
    </div>
  )
}

/** `summary` names those that stay as they are, which one should know before the others go back. */
function Files({ paths, summary }: FileRewindPreview) {
  // Without paths a summary speaks for itself; the sentence that there are no files needs both to
  // be empty.
  return (
    <section className={styles.files} data-file-rewind="ready">
      {summary && <p className={styles.words}>{summary}</p>}
      {paths.length > 0 ? (
        <>
          <h4>
            {translate('rewind.files')}
            <CountTicker value={paths.length} max={999} />
          </h4>
          <Paths paths={paths} />
        </>
      ) : (
        !summary && <p>{translate('rewind.no_files')}</p>
      )}
    </section>
  )
}

/**
 * The path is the key of its row, so a list must not name one twice.
 */
const Paths = ({ paths }: { paths: readonly string[] }) => (
  <ul>
    {paths.map((path) => {
      // Where the file's name begins: for 'src/a/b.ts' it is 6, which gives 'src/a/' and 'b.ts'.
      // Without a slash, -1 + 1 is 0 and the first part is empty.
      const name = path.lastIndexOf('/') + 1
      return (
        <li key={path} className="path" title={path}>
          <span>{path.slice(0, name)}</span>
          <span>{path.slice(name)}</span>
        </li>
      )
    })}
  </ul>
)
