/*
 * Turns plain text into pieces in which mentions are marked, and within a turn those of sound or
 * film become players.
 */
import { createElement, Fragment, type ReactNode } from 'react'
import { MentionMedia } from '#renderer/content/media/InlineMedia.tsx'
import { mediaTypeForPath } from '#renderer/foundation/attachments/mediaTypes.ts'
import styles from './elements.module.css'

export const MENTION_PATTERN = /(@\w[\w.-]*)/
const mediaMention = /(?<!\S)@(?:"([^"\r\n]+)"|'([^'\r\n]+)'|([^\s<>]+))/g

const mention = (text: string) => <span className={styles.mention}>{text}</span>
const together = (pieces: ReactNode[]) => createElement(Fragment, {}, ...pieces)

function withPlainMentions(text: string): ReactNode {
  // Every second piece is a mention.
  const pieces = text.split(MENTION_PATTERN)
  return pieces.length > 1 ? together(pieces.map((piece, at) => (at % 2 ? mention(piece) : piece))) : text
}

/** Marks what follows an at sign. In a turn, a sound or film that is mentioned can be played. */
export function drawMentions(text: string, turn?: string): ReactNode {
  if (!turn || !text.includes('@')) return withPlainMentions(text)
  const pieces: ReactNode[] = []
  let from = 0
  for (const found of text.matchAll(mediaMention)) {
    const path = found[1] ?? found[2] ?? found[3] ?? ''
    // Leaves "from" where it is, so a skipped mention goes into the next plain piece and is marked
    // there.
    if (!/^(?:audio|video)\//.test(mediaTypeForPath(path) ?? '')) continue
    pieces.push(withPlainMentions(text.slice(from, found.index)))
    pieces.push(<MentionMedia turn={turn} path={path} fallback={mention(found[0])} />)
    from = found.index + found[0].length
  }
  return together([...pieces, withPlainMentions(text.slice(from))])
}
