/*
 * Follows an update through the phases that the host reports and offers the buttons that fit each
 * one. A press sends a command to the host and changes no phase itself: the row moves on when the
 * host's state does. Two things can hide it: the person put off this phase of this version, or a
 * check failed that nobody here had asked for.
 */
import { type ReactNode, useState } from 'react'
import type { UpdateCommand } from '#core/records/application.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { DownloadIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { ProgressBar } from '#renderer/kit/slider/Meter.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { updateStatusText, waitsForCommands } from '#renderer/shell/pieces/updateStatus.ts'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import { putUpdateOff, useUpdatePutOff } from '#renderer/shell/stores/updateRow.ts'
import { Banner } from './Banner.tsx'
import styles from './banners.module.css'

const Installing = () => <span aria-hidden className={classes.spinner} />

/** A new version of the application, from the moment it is there to the restart. */
export function UpdateRow(): ReactNode {
  const update = useHost(({ state }) => state.update)
  const api = useHost(({ api }) => api)
  const later = useUpdatePutOff(({ later }) => later)
  /** What was asked for here is told about here. The next check may come by itself. */
  const [asked, setAsked] = useState<'nothing' | 'waits' | 'answered'>('nothing')
  if (!HOST_CAN.updates || !update) return null
  const { phase, version } = update
  // Setting state while drawing makes React draw again at once, and the condition is false by
  // then, so it doesn't loop. After a press, `asked` is 'waits' and a failed check is told. Once
  // that is answered, the next 'checking' resets it to 'nothing', and a failure after that, with
  // no version, stays hidden.
  if (phase === 'checking' && asked === 'answered') setAsked('nothing')
  // Phase and version together, such as 'available:2.9.0'. Putting that off doesn't hide
  // 'ready:2.9.0', so the row returns when the download is done.
  const key = `${phase}:${version ?? ''}`
  // A check that failed by itself is nothing to bother anybody with.
  const isTold = phase === 'error' ? asked !== 'nothing' || version !== null : phase !== 'idle' && phase !== 'checking'
  if (!isTold || key === later) return null

  // Null until the host knows a figure; the bar then stands at 0%.
  const percent = update.percent ?? 0
  // Gives back a click handler for one command. Success and failure both count as answered, and
  // the result is dropped because the new phase arrives through the host's state.
  const ask = (op: Exclude<UpdateCommand['op'], 'channel'>) => () => {
    setAsked('waits')
    const answered = () => setAsked('answered')
    // The row follows what the host says.
    api.update({ op }).then(answered, answered)
  }
  const putOff = (
    <Button variant="ghost" data-update-later="" onClick={() => putUpdateOff(key)}>
      {translate('update.later')}
    </Button>
  )
  // Keyed by phase. 'installing' has no entry, so the lookup below yields false and no button is
  // drawn. 'downloading' and 'waiting' can't be put off from here.
  const actions = {
    available: (
      <>
        {putOff}
        <Button data-update-action="download" onClick={ask('download')}>
          {translate('update.download')}
        </Button>
      </>
    ),
    downloading: (
      <ProgressBar labelHidden value={percent} label={translate('update.download')} valueText={`${percent}%`} />
    ),
    ready: (
      <>
        {putOff}
        <Button variant="primary" data-update-action="restart" onClick={ask('restart')}>
          {translate('update.restart')}
        </Button>
      </>
    ),
    waiting: (
      <>
        <Button variant="ghost" data-update-action="cancel" onClick={ask('cancel')}>
          {translate('update.not_now')}
        </Button>
        {waitsForCommands(update) && (
          <Button ref={handsFocusOn} data-update-action="end_commands" onClick={ask('end_commands')}>
            {translate('workspace.stop_and_quit')}
          </Button>
        )}
      </>
    ),
    error: (
      <>
        {putOff}
        <Button data-update-action="check" onClick={ask('check')}>
          {translate('update.try_again')}
        </Button>
      </>
    ),
  }
  // These two phases share one sentence with the version in it, and differ only in their buttons.
  // The other phases get their words from `updateStatusText`.
  const isHere = phase === 'available' || phase === 'ready'
  return (
    <Banner
      icon={phase === 'installing' ? Installing : phase === 'error' ? WarningIcon : DownloadIcon}
      busy={phase === 'downloading' || phase === 'installing'}
      data-update-row={phase}
      actions={
        // Another phase has other buttons.
        <div key={phase} ref={handsFocusOn} className={styles.actions}>
          {phase in actions && actions[phase as keyof typeof actions]}
        </div>
      }
    >
      {isHere ? translate('update.row', { version: version ?? '' }) : updateStatusText(update)}
    </Banner>
  )
}
