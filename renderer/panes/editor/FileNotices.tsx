/** What stands between the person's version and the one on disk. */
import { type ReactNode, useState } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { ComparisonProps } from './Comparison.tsx'
import styles from './editor.module.css'
import { goOnWriting, useRevertToDisk } from './FileFoot.tsx'
import { type EditorFileState, isVersion, type OpenFile } from './openFile.ts'

/**
 * Imported apart, since a comparison is drawn only for a conflict or when the person asks for one.
 */
const Comparison = lazyPart<ComparisonProps>(async () => (await import('./Comparison.tsx')).Comparison)

interface FileNoticesProps {
  file: OpenFile
  state: EditorFileState
  isDirty: boolean
  /** Why one can't write in it. */
  reason: TextKey | null
}

/**
 * Shows at most one notice, the first that applies. The order is the rule: what prevents writing
 * comes first, then the choice between two versions, then a save whose outcome is open, then
 * changes on disk, a missing file, and last a failed save.
 */
export function FileNotices({ file, state, isDirty, reason }: FileNoticesProps): ReactNode {
  const { disk, status, rival, external, isGone } = state
  // Only the beginning of a long text was read. This outranks the reason, because the person must
  // know that they aren't seeing all of it.
  const isCut = disk !== null && disk !== 'failed' && disk.kind === 'text' && disk.isCut
  if (isCut || reason) {
    return (
      <p role="status" className={styles.note}>
        {translate(isCut ? 'editor.truncated' : reason!)}
      </p>
    )
  }
  // Comes before the status, because with a rival at hand there is something to choose from;
  // without one, the notice below first offers to read the latest version.
  if (rival) return <Conflict file={file} rival={rival} />
  if (status === 'conflict' || status === 'unconfirmed') {
    const action = {
      label: translate('editor.read_latest'),
      // Focus goes to the text first, since the notice and its button may vanish as soon as the
      // version has been read.
      onPress() {
        goOnWriting()
        void file.readLatestVersion()
      },
    }
    // The key makes it a new notice when the status changes between the two, rather than the old
    // one with other words.
    return (
      <Notice key={status} tone="warning" className={styles.notice} action={action}>
        {translate(`editor.${status}`)}
      </Notice>
    )
  }
  // Without unsaved text there is nothing to lose to a newer version, so this is passed over and
  // the checks below go on.
  if (external && isDirty) return <External file={file} external={external} />
  // Being gone matters either way, but with unsaved text the words differ, as the draft still
  // holds what was typed.
  if (isGone) {
    return (
      <Notice tone="warning" className={styles.notice}>
        {translate(isDirty ? 'editor.gone_unsaved' : 'editor.gone')}
      </Notice>
    )
  }
  if (status !== 'failed') return null
  return (
    <Notice tone="error" className={styles.notice}>
      {translate('editor.save_failed')}
    </Notice>
  )
}

type Version = NonNullable<EditorFileState['external']>

/**
 * The file changed on disk while the person was typing. Reloading takes the disk's text in place
 * of theirs; comparing only shows the two side by side and settles nothing.
 */
function External({ file, external }: { file: OpenFile; external: Version }) {
  // Starts hidden, and is forgotten once the notice goes, so the next change on disk doesn't open
  // with a comparison.
  const [isCompared, setCompared] = useState(false)
  const revertToDisk = useRevertToDisk(file)
  return (
    <>
      <Notice
        tone="warning"
        className={styles.notice}
        action={{ label: translate('action.reload'), loading: revertToDisk.isBusy, onPress: revertToDisk.run }}
      >
        {translate('editor.external_change')}{' '}
        <Button variant="ghost" data-size="compact" aria-pressed={isCompared} onClick={() => setCompared(!isCompared)}>
          {translate(isCompared ? 'editor.hide_compare' : 'editor.compare')}
        </Button>
      </Notice>
      {isCompared && <Comparison file={file} version={external} />}
    </>
  )
}

/** Both versions are known, and the person says which one stays. */
function Conflict({ file, rival }: { file: OpenFile; rival: NonNullable<EditorFileState['rival']> }) {
  // The same revert as in the foot and in External: here it means that the version on disk wins.
  const revertToDisk = useRevertToDisk(file)
  // Needs no waiting or busy state, unlike the revert. The focus goes first here too, because the
  // button goes with the conflict it settles.
  function keepOwn() {
    goOnWriting()
    file.keepOwn()
  }
  return (
    <>
      {isVersion(rival) && <Comparison file={file} version={rival} />}
      <Notice
        tone="warning"
        className={styles.notice}
        action={{ label: translate('editor.use_latest'), loading: revertToDisk.isBusy, onPress: revertToDisk.run }}
      >
        {translate('editor.conflict')} {!isVersion(rival) && `${translate('editor.conflict_no_text')} `}
        {translate('editor.use_latest.warning')}{' '}
        <Button variant="ghost" data-size="compact" onClick={keepOwn}>
          {translate('editor.keep_own')}
        </Button>
      </Notice>
    </>
  )
}
