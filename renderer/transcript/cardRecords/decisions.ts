/** Decisions that a reply leaves to the person: lines with an inbox tray, and lists below "Decisions needed:". */
import { redactSecretsUpper } from '#core/secrets/redact.ts'
import { firstOf } from '#renderer/foundation/thread/receiptsText.ts'
import type { ReplyRow, TranscriptEntry } from '#renderer/foundation/thread/types.ts'

export interface DecisionBullet {
  id: string
  messageId: string
  title: string
  recommendation: string | null
  url: string | null
  addressed: boolean
}

export interface DecisionGroup {
  messageId: string
  allAddressed: boolean
  bullets: DecisionBullet[]
}

const LONGEST_TITLE = 120

/**
 * A bullet or a number may stand before the tray, but there must be a space and some words after
 * it.
 */
const trayLine = /^(?:(?:[-*•]|\d+[.)])\s*)?📥\s+(.+)$/u
const listItem = /^(?:[-*•]|\d+[.)])\s+(.+)$/
const heading = /\b(?:calls? are yours|decisions? needed|needs? your (?:call|decision|input))\s*:$/i
/**
 * Just a link at the very end is taken out; one in the middle of a sentence stays among the words.
 */
const closingUrl = /https?:\/\/[^\s<>()]+$/
/**
 * "~~Ship it~~ done today" gives the title "Ship it" and the rest " done today".
 */
const struck = /^~~(.+?)~~(.*)$/
/**
 * The first stop must have a space after it. "Ship it. It is ready" is split there, but "Use v1.2.
 * It is ready" does not match and is cut by length instead.
 */
const firstSentence = /^([^.!?]+[.!?])\s(.*)$/

export function extractDecisions(
  rows: readonly TranscriptEntry[],
  addressedIds?: ReadonlySet<string>,
): DecisionGroup[] {
  // A reply above the person's last written message counts as answered. With a reply at 0, a
  // message at 1 and a reply at 2, the first is addressed and the last is open. Without such a
  // message this is -1, and no reply is above it.
  const lastAnswer = rows.findLastIndex((row) => row.kind === 'person' && row.text.trim() !== '')
  const groups: DecisionGroup[] = []
  rows.forEach((row, at) => {
    if (row.kind !== 'reply') return
    const texts = decisionTextsOf(row)
    if (!texts.length) return
    const bullets = texts.map((text, index) => decisionBulletOf(text, row.id, index, at < lastAnswer, addressedIds))
    groups.push({ messageId: row.id, allAddressed: bullets.every(({ addressed }) => addressed), bullets })
  })
  return groups
}

/** While a reply streams only its own row is new, so no other is read again. */
const known = new WeakMap<ReplyRow, string[]>()

/**
 * Just the texts are remembered. Whether they are addressed depends on later rows and on the given
 * ids, so extractDecisions works that out at each call.
 */
function decisionTextsOf(row: ReplyRow): string[] {
  let texts = known.get(row)
  if (!texts) known.set(row, (texts = findDecisionTexts(row.text)))
  return texts
}

/**
 * A heading opens a list, and the first line that is neither blank nor an item closes it. Blank
 * lines and tray lines leave it open. A tray line is tested first, so it is taken once even when
 * it stands in a list.
 */
function findDecisionTexts(reply: string): string[] {
  const texts: string[] = []
  let isInList = false
  for (const line of reply.split('\n').map((line) => line.trim())) {
    const marked = trayLine.exec(line)?.[1]
    if (marked) texts.push(marked)
    else if (line.endsWith(':') && heading.test(line)) isInList = true
    else if (isInList && line) {
      const listed = listItem.exec(line)?.[1]
      if (listed) texts.push(listed)
      else isInList = false
    }
  }
  return texts
}

export function decisionBulletOf(
  text: string,
  messageId: string,
  index: number,
  answeredLater: boolean,
  addressedIds?: ReadonlySet<string>,
): DecisionBullet {
  // The index is the place among the decisions of one reply. Lines added at its end leave the
  // earlier ids as they were, so what was marked as addressed stays so.
  const id = `decision:${messageId}:${index}`
  // The place of the link counts from the start of the trimmed text, so the same trimmed text is
  // cut below. Without a link the end is undefined and slice keeps everything.
  const link = closingUrl.exec(text.trim())
  // Before it is split: a secret may have a full stop or a space in it.
  const words = redactSecretsUpper(text.trim().slice(0, link?.index).trim())
  const done = struck.exec(words)
  const [title = '', rest = ''] = done ? done.slice(1) : splitTitle(words)
  // An id may come bare or as the inbox writes it for a question, with "question:" before it.
  const isMarked = addressedIds?.has(id) || addressedIds?.has(`question:${id}`)
  return {
    id,
    messageId,
    title: title.trim(),
    recommendation: firstOf(rest.trim(), 280) || null,
    url: link?.[0] ?? null,
    addressed: Boolean(done || answeredLater || isMarked),
  }
}

/**
 * A first sentence of up to 120 characters becomes the title. Otherwise firstOf shortens the
 * words, and the rest begins at the length of what it gave back.
 */
function splitTitle(words: string): string[] {
  const [, sentence, rest = ''] = firstSentence.exec(words) ?? []
  if (sentence && sentence.length <= LONGEST_TITLE) return [sentence, rest]
  const title = firstOf(words, LONGEST_TITLE)
  return [title, words.slice(title.length)]
}
