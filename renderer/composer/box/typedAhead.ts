/**
 * A draft can't be changed while it is sent, but quick fingers don't wait for that. What they type meanwhile is held, and
 * written into the draft as soon as that is free again.
 */
import { useEffect, useLayoutEffect } from 'react'
import { useStore } from 'zustand'
import type { KeyPress } from '#core/keys/press.ts'
import type { Off } from '#core/signal.ts'
import { isEmptyDraft } from '#renderer/foundation/kept/drafts.ts'
import { type Box, beginner, editDraft, isShut } from './box.ts'

const held = new Map<Box, string>()

/** Shuts the field of a blank conversation too, until the draft has left this one or the returned function is called. */
export function beginConversation(box: Box): Off {
  const end = () => {
    stop()
    if (beginner.getState() === box) beginner.setState(null, true)
  }
  // The chip alone is a message too, and its draft is empty from the start.
  const stop = box.draft.subscribe((now, before) => isEmptyDraft(now) && !isEmptyDraft(before) && end())
  beginner.setState(box, true)
  return end
}

/** Whether the field takes no words now. What was typed on the home page follows its message. */
export function useIsShut(box: Box, isBlank: boolean): boolean {
  useLayoutEffect(() => {
    const from = beginner.getState()
    const words = from && from !== box && box.facts.isBlank && held.get(from)
    if (!words) return
    held.set(from, '')
    holdWords(box, words)
  }, [box])
  const awaitsDraft = useStore(beginner, (from) => isBlank && from !== null)
  const isShutNow = useStore(box.draft, ({ sending }) => sending) || awaitsDraft
  // A conversation that turns out to be an older one has nothing to wait for.
  useEffect(() => {
    if (!isBlank && !isShut(box)) release(box)
  }, [box, isBlank])
  return isShutNow
}

/** Answers whether the key writes something, and so was held. */
export function holdKey(box: Box, press: KeyPress): boolean {
  const { key, ctrlKey, metaKey } = press
  const before = held.get(box)
  const isChord = metaKey || (ctrlKey && !press.getModifierState?.('AltGraph'))
  if (key === 'Backspace' && before) held.set(box, [...before].slice(0, -1).join(''))
  else if ([...key].length === 1 && !isChord) holdWords(box, key)
  else return false
  return true
}

export function holdWords(box: Box, words: string): void {
  const before = held.get(box)
  held.set(box, (before ?? '') + words)
  if (before !== undefined) return
  // A moment later: whoever else follows the draft first sees how the send has ended.
  const look = () =>
    queueMicrotask(() => {
      if (isShut(box)) return
      for (const stop of stops) stop()
      release(box)
    })
  const stops = [box.draft.subscribe(look), beginner.subscribe(look)]
}

/** After a failure the message is still there, and so is the reason. */
function release(box: Box) {
  const words = held.get(box) ?? ''
  held.delete(box)
  const { text, problem } = box.draft.getState()
  if (words.trim()) editDraft(box, { text: text ? `${text}\n${words}` : words }, problem?.message)
}
