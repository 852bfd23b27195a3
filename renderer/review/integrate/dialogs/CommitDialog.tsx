/** Commits, and goes on from there as far as the person wants. */
import { type ReactNode, useRef, useState } from 'react'
import type { GitFileStatus } from '#core/engine/git.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { placeName } from '#renderer/foundation/workspace/head.ts'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { useCommitMessage } from '#renderer/review/gitPanel/commitMessage.ts'
import { hasConflicts } from '#renderer/review/gitPanel/rows.ts'
import { commit, commitAndOpenPull, commitAndPush } from '#renderer/review/integrateActions/commit.ts'
import styles from './dialogs.module.css'
import { PullFields, usePullForm } from './PullFields.tsx'
import { StepDialog } from './StepDialog.tsx'
import type { StepProps } from './steps.ts'

/**
 * In characters: the message field takes no more than this.
 */
const longest = 4000

/**
 * The order in each pair matters: first the text for when everything is to be staged too, then the
 * one for staged files alone. CommitDialog takes them apart by position.
 */
const detailsOf = {
  commit: ['integrate.commit_detail', 'integrate.commit_staged_detail'],
  commit_push: ['integrate.commit_push_detail', 'integrate.commit_push_staged_detail'],
  commit_push_pr: ['integrate.commit_push_pr_detail', 'integrate.commit_push_pr_staged_detail'],
} as const

interface CommitDialogProps extends StepProps {
  kind: keyof typeof detailsOf
}

export function CommitDialog(props: CommitDialogProps): ReactNode {
  const { kind, home, steps, seen, work } = props
  const message = useCommitMessage(seen.status)
  const [all, setAll] = useState(false)
  // A hook has to run on every render, so the form exists for plain commits too. Its state counts
  // only where opensPull is true.
  const form = usePullForm(props)
  const field = useRef<HTMLTextAreaElement>(null)
  const branch = placeName(seen.status)
  const { staged, unstaged } = work
  const opensPull = kind === 'commit_push_pr'
  const inConflict = hasConflicts(seen.status)
  // A conflict or a message of mere spaces rules a commit out. Beyond that there must be something
  // to commit: with 0 staged and 3 unstaged files this is false until the box is ticked, and with
  // 1 staged file it holds either way.
  const canCommit = !inConflict && message.text.trim() !== '' && (staged.length > 0 || (all && unstaged.length > 0))
  // These come from home, which goes on changing while the dialog is open, so the button can be
  // disabled again after it was ready.
  const canOpen = form.isReady && !home.traffic.isBlocked && home.pull.canOpen
  const isReady = canCommit && (!opensPull || canOpen)

  function go() {
    // The keyboard shortcut gets here without the button, so the button's own disabled state is
    // not enough. Without this check a second Ctrl+Enter would start another commit while the
    // first is under way.
    if (!isReady || steps.isBusy) return
    const { text, begin, finish } = message
    begin()
    // The text is taken once, before the step starts, so finish gets the very message that was
    // committed, even if the field holds another by then.
    const wanted = { message: text, all, onMade: () => finish(text) }
    void steps.act(seen, (site) => {
      if (kind === 'commit') return commit(site, wanted)
      return opensPull ? commitAndOpenPull(site, wanted, form.wanted) : commitAndPush(site, wanted)
    })
  }

  // Ticking the box swaps the description at once, and for a plain commit the button's label as
  // well, so both tell what a click would do now.
  const [detail, stagedDetail] = detailsOf[kind]
  // The pushing kinds have a label of their own name, such as integrate.commit_push. The cast
  // below means that the compiler doesn't check these built keys: a new kind needs its text added
  // by hand.
  const label = kind !== 'commit' ? `integrate.${kind}` : all ? 'integrate.stage_all_commit' : 'integrate.commit'
  return (
    <StepDialog
      steps={steps}
      title={translate(kind === 'commit' ? 'integrate.commit_title' : `integrate.${kind}`)}
      description={translate(all ? detail : stagedDetail, { branch })}
      label={translate(label as 'integrate.commit')}
      isReady={isReady}
      initialFocus={field}
      onConfirm={go}
    >
      <TextArea
        ref={field}
        label={translate('integrate.message')}
        rows={3}
        maxLength={longest}
        autoComplete="off"
        value={message.text}
        onValueChange={message.write}
        onKeyDown={(event) => {
          // Enter alone still makes a new line. An Enter that ends an input method's composition
          // is left to that, even with Ctrl or Cmd held.
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
          event.preventDefault()
          go()
        }}
      />
      {opensPull && <PullFields form={form} />}
      {staged.length > 0 && <FileGroup heading="integrate.staged_files" files={staged} />}
      {unstaged.length > 0 && (
        <>
          <FileGroup heading="integrate.unstaged_files" files={unstaged} />
          <Checkbox label={translate('integrate.stage_all_commit')} checked={all} onCheckedChange={setAll} />
        </>
      )}
      {inConflict ? (
        <p className={styles.hint}>{translate('review.git.commit_conflicts')}</p>
      ) : (
        staged.length === 0 && !all && <p className={styles.hint}>{translate('integrate.no_staged_hint')}</p>
      )}
    </StepDialog>
  )
}

interface FileGroupProps {
  heading: 'integrate.staged_files' | 'integrate.unstaged_files'
  files: readonly GitFileStatus[]
}

/**
 * The path is cut by the length of its base name: for src/a.ts and a.ts that is slice(0, -4),
 * which leaves src/ for the span, and the name follows outside it so that the two can be styled
 * apart. The paths are the keys, so a path may occur just once in a list, though it can be in both
 * lists.
 */
const FileGroup = ({ heading, files }: FileGroupProps): ReactNode => (
  <section className={styles.group}>
    <h3>{translate(heading, { count: formatNumber(files.length) })}</h3>
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keys too */}
    <ul tabIndex={0} className="scroll">
      {files.map(({ path }) => (
        <li key={path} title={path}>
          <span>{path.slice(0, -fileBaseName(path).length)}</span>
          {fileBaseName(path)}
        </li>
      ))}
    </ul>
  </section>
)
