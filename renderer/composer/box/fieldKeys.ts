/** The keys of the field that no open menu has taken. */
import type { KeyboardEvent } from 'react'
import { isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { actionMatchesEvent } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { type Box, isSending, mustWait, removeAutomation, wordsIn } from './box.ts'
import { canStash, stashDraft, writeDraft } from './edits.ts'
import { asksToSteer, enterKeyAction } from './enterKey.ts'
import { stepHistory } from './history.ts'
import { readMidTurnEnter, readSendKey } from './preferences.ts'
import { sendDraft } from './send.ts'
import { stashWithAttachments } from './slots.ts'

export type FieldKey = KeyboardEvent<HTMLTextAreaElement>

export const hasModifier = ({ shiftKey, altKey, metaKey, ctrlKey }: FieldKey): boolean =>
  shiftKey || altKey || metaKey || ctrlKey

export function stopTurn({ facts: { stopping, onStop } }: Box): void {
  // A second request while the turn is already stopping does nothing, and neither does one without
  // `onStop`.
  if (!stopping) onStop?.()
}

/** Answers whether the key was taken. `earlier` is what the arrow keys bring back. */
export function takeFieldKey(box: Box, event: FieldKey, earlier: () => readonly string[]): boolean {
  const { key, currentTarget: field } = event
  const { running, onStop, stopping, onEscape } = box.facts
  const canStop = running && Boolean(onStop)

  // Taken even while stopping, when `stopTurn` does nothing, so that the shortcut never reaches
  // the branches below.
  if (canStop && actionMatchesEvent('app.stop', event.nativeEvent, isMac)) {
    stopTurn(box)
    return true
  }
  // A held key is still taken but starts no further stash. When nothing can be stashed, the press
  // falls through and `takeEnter` leaves it to the field.
  if (isStashKey(event) && isFilled(stashWithAttachments) && canStash(box)) {
    if (!event.repeat) void stashDraft(box)
    return true
  }
  // An end of 0 means the caret is at the very start with nothing selected, so there is no text to
  // delete and the automation goes instead. Text after the caret stays.
  if (key === 'Backspace' && field.selectionEnd === 0 && !isSending(box) && box.automation.getState()) {
    removeAutomation(box)
    return true
  }
  if (key === 'ArrowUp' || key === 'ArrowDown') return takeArrow(box, event, earlier)
  // Must come before the stop below: where `onEscape` is given, Escape in an empty field goes
  // there and the turn runs on.
  if (key === 'Escape' && onEscape && field.value === '') {
    onEscape()
    return true
  }
  if (key === 'Escape' && canStop && !stopping && field.value === '') {
    stopTurn(box)
    return true
  }
  return takeEnter(box, event)
}

/**
 * Alt can turn S into another character, which `code` sees through; `key` finds the S on layouts
 * that have it elsewhere.
 */
const isStashKey = ({ altKey, shiftKey, metaKey, ctrlKey, code, key }: FieldKey) =>
  altKey && shiftKey && !metaKey && !ctrlKey && (code === 'KeyS' || key.toLowerCase() === 's')

function takeArrow(box: Box, event: FieldKey, earlier: () => readonly string[]): boolean {
  if (hasModifier(event) || isSending(box)) return false
  const next = stepHistory(event.key === 'ArrowUp' ? 'up' : 'down', box.cursor, event.currentTarget, earlier)
  // With three entries, Up leads from an empty field to index 2, then 1, then 0. One more Up
  // returns the same cursor: the key is taken, but nothing is rewritten. Down from 2 gives
  // 'empty', which clears the draft and the cursor.
  if (next && next !== box.cursor) {
    box.cursor = next === 'empty' ? null : next
    writeDraft(box, box.cursor?.text ?? '')
  }
  return next !== null
}

function takeEnter(box: Box, { key, shiftKey, altKey, metaKey, ctrlKey, repeat }: FieldKey): boolean {
  const { running, onEmptyEnter } = box.facts
  const action = enterKeyAction(
    { key, shift: shiftKey, alt: altKey, mod: metaKey || ctrlKey, composing: false },
    { sendKey: readSendKey(), running },
  )
  if (action === null || action === 'newline') return false
  // A key that is still down after it has queued a message would go on to push that into the turn.
  if (repeat) return true
  const steers = running && asksToSteer(action, readMidTurnEnter())
  const isEmpty = isEmptyDraft(wordsIn(box))
  if (mustWait(box)) {
    if (!isEmpty) sendLater(box, steers)
  } else if (!isEmpty || box.automation.getState() || !onEmptyEnter?.(action === 'send')) void sendDraft(box, steers)
  return true
}

/** Whoever writes on has begun a new line with the key; who doesn't has the message leave as soon as it can. */
function sendLater(box: Box, steers: boolean) {
  const { text } = wordsIn(box)
  // "fix it  " becomes "fix it" and a line break; a draft of attachments alone keeps its text.
  if (text.trim()) writeDraft(box, `${text.trimEnd()}\n`)
  box.draft.setState({ leaves: steers ? 'steer' : 'send' })
}
