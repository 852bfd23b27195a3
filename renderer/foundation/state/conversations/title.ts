/** How a conversation is called wherever it is named, and how it is seen. */
import {
  cleanThreadTitle,
  isContextMessage,
  isPlaceholderTitle,
  threadDisplayTitle,
  threadTitle,
  viewableThreadState,
} from '#renderer/foundation/thread/titles.ts'
import type { ThreadState, ThreadView } from '#renderer/foundation/thread/types.ts'
import { type ThreadViewOptions, threadView } from '#renderer/foundation/thread/view.ts'

export const conversationView = (state: ThreadState, options?: ThreadViewOptions): ThreadView =>
  threadView(viewableThreadState(state), options)

interface Listed {
  title?: string | null
  preview?: string | null
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
const leadingMention = /^@\S*\s+/
/** Without its full stop. A question stays one. */
const firstSentence = /^(.{12,60}?(?=[.!?])\??)[.!?]*(?:\s|$)/u

/**
 * A name that somebody gave it, else its first sentence. Engines name a conversation after the message that began it, and
 * cut it anywhere: such a name gives way to the sentence.
 */
export function conversationTitle(state: ThreadState | null | undefined, listed?: Listed | null): string {
  const title = [state?.title, listed?.title].map(properTitle).find((title) => title !== null) ?? null
  const preview = isPlaceholderTitle(listed?.preview) || isContextMessage(listed?.preview) ? null : listed?.preview
  const message = (state && firstMessage(state)) ?? preview
  if (title !== null && (!message || !echoes(title, oneLine(message)))) return title

  const lines = (message ?? '').split(/\r?\n/)
  const line = lines.map((line) => line.trimStart().replace(leadingMention, '').trim()).find(Boolean) ?? ''
  const named = state && isContextMessage(state.title) ? { ...state, title: null } : state
  const [, sentence = ''] = firstSentence.exec(line) ?? []
  return sentence.trim() || threadTitle(line) || threadDisplayTitle(named, { title, preview })
}

const properTitle = (title: string | null | undefined) => (isContextMessage(title) ? null : cleanThreadTitle(title))

function firstMessage({ entries }: ThreadState): string | null {
  const entry = entries.all.find(
    (entry) => entry.kind === 'person' && entry.text.trim() !== '' && !isContextMessage(entry.text),
  )
  return entry?.kind === 'person' ? entry.text : null
}

const echoes = (title: string, message: string) =>
  message.startsWith(title.replace(/[.…]+$/, '')) &&
  (message === title || leadingMention.test(title) || [...title].length >= 60)
