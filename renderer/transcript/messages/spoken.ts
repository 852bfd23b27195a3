/** What a screen reader says of a message beside who wrote it, so that one can go from one to the next and know them apart. */
import { useMemo } from 'react'
import { plainText } from '#renderer/content/plainText/plainText.ts'
import { start } from '#renderer/foundation/thread/clip.ts'

/** Of all messages of the conversation, counted from one. */
export interface MessagePlace {
  place?: number | undefined
  count?: number | undefined
}

const longest = 100
/** Enough Markdown for that many letters, however long the message is. */
const read = 500

export function useSpoken(text: string, { place, count }: MessagePlace) {
  const beginning = text.slice(0, read)
  const words = useMemo(() => start(plainText(beginning).replace(/\s+/g, ' ').trim(), longest), [beginning])
  return { 'aria-description': words || undefined, 'aria-posinset': place, 'aria-setsize': count }
}
