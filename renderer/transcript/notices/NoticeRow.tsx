/*
 * Draws a notice as a plain line, or as a card around that same line when the text of a failed
 * turn leads to a setup command. Whether there is such a command also decides whether the row may
 * shake. The ids of shaken notices are kept outside the component, so a row that is drawn anew
 * doesn't shake again.
 */
import { memo, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { findSetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import type { NoticeRow as Notice } from '#renderer/foundation/thread/types.ts'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { rememberOnce } from '#renderer/transcript/messages/once.ts'
import { SetupCommandBar } from '#renderer/transcript/setup/SetupCommandBar.tsx'
import { useCanOpenTerminalHere } from '#renderer/transcript/setup/useCanOpenTerminalHere.ts'
import { ActionButton, type NoticeAction } from './ActionButton.tsx'
import styles from './notices.module.css'

export interface NoticeRowProps {
  row: Notice
  action?: NoticeAction | null | undefined
  /** It arrived while the person watched. */
  liveShake?: boolean
}

/** A line beside the conversation. When a turn failed for want of a program or a sign-in, a card with the command for it. */
export const NoticeRow = memo(function NoticeRow({ row, action, liveShake = false }: NoticeRowProps): ReactNode {
  const { id, tone, text, time, refusal } = row
  const isFailedTurn = tone === 'error' && !refusal && id.startsWith('notice:turn:')
  const setup = useMemo(() => (isFailedTurn ? findSetupCommand(text) : null), [isFailedTurn, text])
  const shakes = useShake(row, setup !== null, liveShake)
  const canTerminal = useCanOpenTerminalHere()

  // These belong on the outermost element: the line when it stands alone, the card when there is
  // one.
  const marks = { 'data-tone': tone, 'data-safety-refusal': refusal ? '' : undefined }
  const line = (
    <div className={styles.notice} {...(!setup && marks)}>
      {refusal && <WarningIcon size={14} />}
      <p dir="auto">
        {redactCredentials(text)}
        {time && <span className={styles.time}> · {time}</span>}
      </p>
      {action && <ActionButton action={action} data-notice-action="" />}
    </div>
  )
  if (!setup) return line
  return (
    <div className={joinClasses('card', styles.card)} {...marks} data-shake={shakes ? '' : undefined}>
      {line}
      <SetupCommandBar setup={setup} canTerminal={canTerminal} compact />
    </div>
  )
})

const shakenNoticeIds = new Set<string>()

/** Once for each notice: when it arrives, or when it turns into an error. */
function useShake({ id, tone }: Notice, isCard: boolean, liveShake: boolean): boolean {
  // Only looks the id up, so that the first picture can already shake; the effect does the
  // remembering.
  const [shakes, setShakes] = useState(() => isCard && liveShake && !shakenNoticeIds.has(id))
  const toneBefore = useRef(tone)
  useEffect(() => {
    // On the first run both tones are equal, so only `liveShake` counts. A later change of tone
    // that makes a card is news even without it.
    const isNews = liveShake || toneBefore.current !== tone
    toneBefore.current = tone
    // A row that stops being a card loses its shake, and an id already remembered keeps it from
    // coming back.
    if (!isCard) setShakes(false)
    else if (isNews && rememberOnce(shakenNoticeIds, id)) setShakes(true)
  }, [id, tone, isCard, liveShake])
  return shakes
}
