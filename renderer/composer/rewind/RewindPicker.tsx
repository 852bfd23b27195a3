/** The person's earlier messages, for going back to one by keyboard. */
import { type FocusEvent, type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { turnOfEntry } from '#renderer/composer/sending/stoppedMarks.ts'
import { type ConversationHandle, isImeComposing, useConversation } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Listbox, ListboxItem } from '#renderer/kit/pickers/listbox/Listbox.tsx'
import { isOwnMessage } from '#renderer/shell/actions/facts.ts'
import styles from './picker.module.css'
import { useDoubleEscape } from './useDoubleEscape.ts'

export interface RewindPickerProps {
  shared: boolean
  running: boolean
  /**
   * Gets the turn to go back to and the full text of the message that began it, not just the line
   * shown in the list.
   */
  onRewind(turnId: string, text: string): void
}

export function RewindPicker({ shared, running, onRewind }: RewindPickerProps): ReactNode {
  /** Where the focus was; null while the list is closed. */
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  // Listens only while the list is closed and a rewind is possible. What it hands to setOpener is
  // the element that had the focus, which also opens the list.
  useDoubleEscape(!shared && !running && opener === null, setOpener)
  if (!opener || running) return null

  const close = () => setOpener(null)
  return (
    <OpenPicker
      onLeave={close}
      onCancel={() => {
        close()
        // Waits a frame, so that the closing is dealt with before the focus moves back.
        requestAnimationFrame(() => opener.focus())
      }}
      onChoose={(turnId, text) => {
        close()
        // The dialog gives the focus back to where it finds it.
        opener.focus()
        onRewind(turnId, text)
      }}
    />
  )
}

interface OpenPickerProps {
  /** The focus has gone elsewhere by itself. */
  onLeave(): void
  /**
   * Escape was pressed. Unlike after onLeave, the focus is brought back to the opener, as it
   * hasn't gone anywhere else.
   */
  onCancel(): void
  onChoose(turnId: string, text: string): void
}

function OpenPicker({ onLeave, onCancel, onChoose }: OpenPickerProps) {
  useLocale()
  const titleId = useId()
  const panel = useRef<HTMLElement>(null)
  const messages = messagesOf(useConversation())

  // The oldest message comes first, so the last option is the newest. With no messages the listbox
  // itself takes the focus, which keeps Escape within reach of hearKey. It runs once, on opening,
  // so that later drawings don't pull the focus away.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      const options = panel.current?.querySelectorAll<HTMLElement>('[role="option"]')
      const newest = options?.[options.length - 1]
      ;(newest ?? panel.current?.querySelector<HTMLElement>('[role="listbox"]'))?.focus()
    })
    return () => cancelAnimationFrame(frame)
  }, [])

  function hearKey(event: KeyboardEvent) {
    // While an input method is composing, Escape belongs to it and must not close the list.
    if (event.key !== 'Escape' || isImeComposing(event)) return
    event.preventDefault()
    onCancel()
  }

  function hearBlur({ relatedTarget, currentTarget }: FocusEvent) {
    // Another window has the focus for now.
    if (document.hasFocus() && !currentTarget.contains(relatedTarget)) onLeave()
  }

  return (
    <section
      ref={panel}
      aria-labelledby={titleId}
      className={`glass ${styles.picker}`}
      data-rewind=""
      onKeyDown={hearKey}
      onBlur={hearBlur}
    >
      <h3 id={titleId}>{translate('sessions.rewind_title')}</h3>
      <Listbox
        aria-labelledby={titleId}
        className={`scroll ${styles.list}`}
        activation="manual"
        onValueChange={(turnId) => {
          // The listbox hands back only the turn's id, so the text is looked up; if that turn is
          // no longer listed, nothing is chosen.
          const message = messages.find((one) => one.turnId === turnId)
          if (message) onChoose(message.turnId, message.text)
        }}
      >
        {messages.map(({ turnId, text, time }) => {
          // The first line that has words: '\nFix it\nplease' gives 'Fix it'. A message of blanks
          // only gives an empty line, and the text for attachments takes its place.
          const line = text.trim().split('\n', 1)[0] || translate('rewind.attachment')
          return (
            <ListboxItem key={turnId} value={turnId} label={line} className={styles.message} data-rewind-turn={turnId}>
              <span className="cut" dir="auto">
                {line}
              </span>
              <time>{time}</time>
            </ListboxItem>
          )
        })}
      </Listbox>
      {messages.length === 0 && <p>{translate('sessions.rewind_empty')}</p>}
      <p>{translate('sessions.rewind_hint')}</p>
    </section>
  )
}

interface Message {
  turnId: string
  text: string
  time: string
}

/** Those that have begun a turn, the oldest first. */
function messagesOf(conversation: ConversationHandle | null): Message[] {
  // A Map keeps the order of insertion, which is that of the transcript.
  const byTurn = new Map<string, Message>()
  for (const row of conversation?.view.transcript ?? []) {
    if (row.kind !== 'person' || !isOwnMessage(row)) continue
    const turnId = turnOfEntry(conversation!.state.entries.get(row.id))
    // The first message of a turn stands for it: with A and B in one turn and C in the next, A and
    // C are listed. A message without a turn is left out.
    if (turnId && !byTurn.has(turnId)) byTurn.set(turnId, { turnId, text: row.text, time: row.time })
  }
  return [...byTurn.values()]
}
