/** Long pastes: when they become an attachment of their own, and how they come back into the message. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { type AttachmentItem, isPasted, type PastedItem } from './items.ts'

const long = { chars: 1200, lines: 15 }
const limits = { count: 10, bytes: 204_800 }

/** More than this is too much to be stored at every key. */
export const HEAVY_PASTE_BYTES = 24_576

const withPlainLineEnds = (text: string) => text.replace(/\r\n?/g, '\n')
const linesIn = (text: string) => text.split('\n').length
const bytesIn = (text: string) => new TextEncoder().encode(text).length

export function isLongPaste(text: string): boolean {
  const plain = withPlainLineEnds(text)
  return plain.trim() !== '' && (plain.length >= long.chars || linesIn(plain) >= long.lines)
}

/** Whether somebody is writing a block of code at the caret, into which a paste belongs however long it is. */
export function isInsideOpenFence(text: string, caret: number): boolean {
  let fence = ''
  for (const line of withPlainLineEnds(text.slice(0, Math.max(0, caret))).split('\n')) {
    const [, marks, rest] = /^ {0,3}(`{3,}|~{3,})(.*)$/.exec(line) ?? []
    if (!marks || rest === undefined) continue
    if (!fence) {
      if (marks[0] === '~' || !rest.includes('`')) fence = marks
    } else if (marks.startsWith(fence) && /^[ \t]*$/.test(rest)) fence = ''
  }
  return fence !== ''
}

export const pastedBytes = (items: readonly AttachmentItem[]): number =>
  items.filter(isPasted).reduce((sum, { text }) => sum + bytesIn(text), 0)

/** The new attachment, or why one message can't hold it. */
export function makePastedItem(pasted: string, items: readonly AttachmentItem[]): PastedItem | string {
  const text = withPlainLineEnds(pasted)
  const isTooMuch = items.filter(isPasted).length >= limits.count || pastedBytes(items) + bytesIn(text) > limits.bytes
  if (isTooMuch) return translate('composer.pasted_limit')
  return {
    id: newOperationKey(),
    kind: 'pasted',
    name: translate('composer.pasted_text'),
    text,
    lines: linesIn(text),
    chars: text.length,
  }
}

/** Puts text in place of the selection, on lines of its own. */
export function insertAsBlock(
  draft: string,
  insert: string,
  start: number,
  end: number,
): { text: string; caret: number } {
  const from = Math.min(Math.max(0, start), draft.length)
  const to = Math.min(Math.max(from, end), draft.length)
  const before = draft.slice(0, from)
  const after = draft.slice(to)
  const begun = before && !before.endsWith('\n') ? `${before}\n${insert}` : before + insert
  return { text: after && !after.startsWith('\n') ? `${begun}\n${after}` : begun + after, caret: begun.length }
}

export function previewText(text: string, lines = 12, characters = 800): string {
  const all = text.split('\n')
  const shown = all.slice(0, lines).join('\n')
  if (shown.length > characters) return `${shown.slice(0, characters)}…`
  return all.length > lines ? `${shown}\n…` : shown
}
