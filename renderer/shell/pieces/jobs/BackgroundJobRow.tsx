/** A command that goes on while the agent does something else. */
import { type ReactNode, useState } from 'react'
import { chordBinding, formatKeyBinding } from '#core/keys/chords.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { EngineJob } from '#renderer/foundation/state/polled/resources.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TerminalIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { ContextMenu, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { jobStatusTrail, stopJob } from './jobRules.ts'
import styles from './jobs.module.css'

interface BackgroundJobRowProps {
  job: EngineJob
  /** The conversation that it was read for, where the job names none. */
  thread: { threadId: string } | null
  /** With its output, and a way to stop it. */
  detailed: boolean
  /** What is known of the jobs may be out of date. */
  onChanged?(): void
  /**
   * Passed on to the section with the output, so that its heading fits the outline of the page
   * around the row.
   */
  headingLevel?: 3 | 4
}

/**
 * Without `detailed` the row loses its output section and the visible Stop button, yet its context
 * menu still offers to copy the command and, where `canStop` holds, to stop the job. Menu and
 * button share one `stop` from `useStop`, so progress that either starts shows on the button.
 */
export function BackgroundJobRow({
  job,
  thread,
  detailed,
  onChanged,
  headingLevel = 3,
}: BackgroundJobRowProps): ReactNode {
  useLocale()
  // One state for two controls: the menu item and the section's own heading both switch it, so
  // they can't disagree.
  const [isOpen, setOpen] = useState(false)
  // The job's own thread wins over the one passed in. With neither it is null, and then nothing
  // can be stopped, because the request needs a thread id.
  const threadId = job.threadId ?? thread?.threadId ?? null
  const [isStopping, stop] = useStop(threadId, job.id, onChanged)
  // A stale job may still carry the status "Running", but that is only what was last known, so it
  // gets no Stop; `jobStatusTrail` words it as unknown too.
  const canStop = job.status === 'Running' && !job.stale && threadId !== null
  // An empty tail counts as no output: the section, its menu item and the item that copies it go
  // away together.
  const hasOutput = detailed && job.tail !== ''
  // What the row shows, in its text, its title and the accessible names of both the group and the
  // Stop button.
  const command = redactCredentials(job.command)
  const output = hasOutput ? redactCredentials(job.tail) : ''
  const menu = (
    <>
      {hasOutput && (
        <MenuItem
          label={translate(isOpen ? 'action.hide_details' : 'action.show_details')}
          shortcut={formatKeyBinding(detailsKey, isMac)}
          data-menu-chord="Alt+V"
          onClick={() => setOpen(!isOpen)}
        />
      )}
      <Submenu label={translate('action.copy')} shortcut="C">
        <MenuItem label={translate('copy.command')} shortcut="M" data-letter="M" onClick={() => copy(job.command)} />
        {hasOutput && (
          <MenuItem label={translate('copy.output')} shortcut="O" data-letter="O" onClick={() => copy(job.tail)} />
        )}
      </Submenu>
      {canStop && (
        <MenuItem label={translate('action.stop')} shortcut="S" data-letter="S" tone="danger" onClick={stop} />
      )}
    </>
  )
  return (
    <div className={styles.job}>
      <ContextMenu menu={menu}>
        {/* biome-ignore lint/a11y/useSemanticElements: these are no fields of a form */}
        <div
          // biome-ignore lint/a11y/noNoninteractiveTabindex: its menu opens by key too
          tabIndex={0}
          role="group"
          aria-label={command}
          data-job={job.id}
          data-job-status={job.status}
          className={styles.row}
        >
          <TerminalIcon size={16} className={styles.icon} />
          <span className={styles.words}>
            <code className="cut" title={command}>
              {command}
            </code>
            <StatusLine {...jobStatusTrail(job)} className={styles.trail} />
          </span>
          {detailed && canStop && (
            <Button
              variant="ghost"
              data-size="compact"
              loading={isStopping}
              aria-label={`${translate('action.stop')}: ${command}`}
              onClick={stop}
            >
              {translate(isStopping ? 'state.stopping' : 'action.stop')}
            </Button>
          )}
        </div>
      </ContextMenu>
      {hasOutput && (
        <CollapsibleSection
          flush
          title={translate('work.output')}
          headingLevel={headingLevel}
          open={isOpen}
          onOpenChange={setOpen}
          className={styles.output}
        >
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keys too */}
          <pre tabIndex={0} className="scroll">
            {output}
          </pre>
        </CollapsibleSection>
      )}
    </div>
  )
}

/**
 * Has to stay the same chord as the `data-menu-chord` in the menu above, since this one only makes
 * the label of the shortcut. It may stand below the component because it is read when a row is
 * drawn, after the module has run.
 */
const detailsKey = chordBinding('Alt+V')

const toast = (title: string) => void pageToasts.add({ title })
/**
 * `copyText` tells whether it worked, and the toast says one or the other, so a failed copy isn't
 * passed over in silence.
 */
const copy = (text: string) => toast(translate(copyText(text) ? 'action.copied' : 'actions.not_done'))

/**
 * Keeps the progress of one stop request for one row. The caller gets a pair: whether a request is
 * under way, and a handler that returns nothing.
 */
function useStop(threadId: string | null, jobId: string, onChanged?: () => void) {
  const api = useHost(({ api }) => api)
  const [isStopping, setStopping] = useState(false)
  async function stop() {
    // A further click while a request is drawn as under way does nothing; the null check also
    // narrows `threadId` to a string for `stopJob`.
    if (isStopping || threadId === null) return
    setStopping(true)
    const isStopped = await stopJob(api, threadId, jobId)
    // False means that the stop wasn't confirmed, not that the command surely still runs, hence
    // the careful wording.
    if (!isStopped) toast(translate('work.stop_unconfirmed'))
    setStopping(false)
    // Called after an unconfirmed stop as well, as the job may have changed in either case and
    // what the list holds is then old.
    onChanged?.()
  }
  return [isStopping, () => void stop()] as const
}
