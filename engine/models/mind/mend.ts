/**
 * Before a turn begins, memory and transcript are compared. They part when an Engine dies between two steps, when another
 * agent has worked in the conversation, and when it was condensed without this one.
 */
import { type Said, saidIn } from '#engine/agent/said.ts'
import type { ItemRecord } from '#engine/records.ts'
import { type Entry, type Kept, openCalls, personSaid, resultOf, textsIn, told } from './entries.ts'
import { join } from './joint.ts'
import { others, stopped, summary } from './words.ts'

export interface Mended {
  /** What was remembered no longer holds. */
  anew: boolean
  /** What the model has to hear before all else. */
  entries: Entry[]
}

/** `history` begins with the last digest, if there is one. */
export function mend(kept: readonly Kept[], history: readonly ItemRecord[]): Mended {
  const [first] = history
  const digest = first?.kind === 'context_compaction' ? (first.detail ?? '') : null
  const anew = digest !== null && kept[0]?.message.digest !== digest
  const known = anew ? [] : kept
  const entries = anew ? [told(summary(digest), { digest })] : []

  const turns = new Map<string, ItemRecord[]>()
  for (const item of digest === null ? history : history.slice(1)) {
    const items = turns.get(item.turn_id)
    if (items) items.push(item)
    else turns.set(item.turn_id, [item])
  }
  const remembered = new Set(known.map(({ turn }) => turn))
  const heard = [...turns.keys()].findLastIndex((id) => remembered.has(id))
  for (const [at, [id, items]] of [...turns].entries()) {
    if (at < heard) continue
    if (at > heard) entries.push(...tell(items))
    else {
      const ofTurn = known.flatMap(({ turn, message }) => (turn === id ? [message] : []))
      entries.push(...missing(ofTurn, items))
    }
  }
  return { anew, entries }
}

/** What the model doesn't know of a turn that it has worked on itself. */
function missing(entries: readonly Entry[], items: readonly ItemRecord[]): Entry[] {
  const results = openCalls(entries).map((call) =>
    resultOf(call, { type: 'text', value: resultIn(items, call.toolCallId) }),
  )
  const texts = unknownTexts(entries, textsOf(items, 'agent_message'))
  const words = without(
    said(items),
    entries.flatMap(({ words = [] }) => words),
    ({ text }) => text,
  )
  return [
    ...results,
    ...(texts.length ? [{ message: { role: 'assistant' as const, content: texts.map(textPart) } }] : []),
    ...(words.length ? [personSaid(words, picturesIn(items, words))] : []),
  ]
}

const textPart = (text: string) => ({ type: 'text' as const, text })

const textsOf = (items: readonly ItemRecord[], kind: ItemRecord['kind']) =>
  items.flatMap((item) => (item.kind === kind && item.detail?.trim() ? [item.detail] : []))

function resultIn(items: readonly ItemRecord[], call: string): string {
  const row = items.findLast(({ metadata }) => metadata?.model_call_id === call)
  const isDone = row?.status === 'completed' || row?.status === 'failed'
  return (isDone && (row.detail || row.summary)) || stopped
}

const said = (items: readonly ItemRecord[]) =>
  items.filter(({ kind, detail }) => kind === 'user_message' && detail?.trim()).map(saidIn)

/** All of `all` that isn't in `some`, each as often as it is missing. */
function without<One>(all: readonly One[], some: readonly string[], textOf: (one: One) => string): One[] {
  const left = some.map((one) => one.trim())
  return all.filter((one) => {
    const at = left.indexOf(textOf(one).trim())
    if (at >= 0) left.splice(at, 1)
    return at < 0
  })
}

/** A reply that broke off and went on is one in the transcript, unless the person has said something in between. */
function unknownTexts(entries: readonly Entry[], shown: readonly string[]): string[] {
  const known: string[] = []
  let isCut = false
  for (const entry of entries) {
    if (entry.words?.length) isCut = false
    for (const text of textsIn(entry)) {
      if (isCut) known.push(join(known.pop()!, text))
      else known.push(text)
      isCut = false
    }
    if (entry.message.role === 'assistant') isCut = entry.cut === true
  }
  const unknown = without(shown, known, (text) => text)
  const begun = isCut ? known.at(-1)!.trim() : ''
  return unknown.map((text) => (begun && text.trim().startsWith(begun) ? text.trim().slice(begun.length) : text))
}

/** A turn that the model has no part in. Words that nobody has answered are simply said to it now. */
function tell(items: readonly ItemRecord[]): Entry[] {
  const words = said(items)
  const isAnswered = items.some(({ kind }) => kind === 'agent_message' || kind in steps)
  if (isAnswered) return [told(others(transcript(items)), { words: words.map(({ text }) => text) })]
  const pictures = picturesIn(items, words)
  return words.length || pictures.length ? [personSaid(words, pictures)] : []
}

const steps = { tool_call: true, file_change: true, command_execution: true }
const longestLine = 2000
const longestTranscript = 40_000

function transcript(items: readonly ItemRecord[]): string {
  const lines = items.flatMap((item) => {
    const { kind, detail = '', summary } = item
    if (kind === 'user_message') return [`${saidIn(item).by ?? 'Person'}: ${detail.slice(0, longestLine)}`]
    if (kind === 'agent_message') return [`Agent: ${detail.slice(0, longestLine)}`]
    return kind in steps ? [`[${summary.slice(0, 200)}]`] : []
  })
  return lines.join('\n').slice(-longestTranscript)
}

/** Those that came with these words. */
function picturesIn(items: readonly ItemRecord[], words: readonly Said[]) {
  return items.flatMap(({ kind, detail = '', metadata }) => {
    if (kind !== 'user_message' || (detail.trim() && !words.some(({ text }) => text === detail))) return []
    const pictures = (metadata?.runtime_image_content ?? []) as { image_url: { url: string } }[]
    return pictures.flatMap(({ image_url: { url } }) => {
      const [, mime, dataBase64] = /^data:([^;]+);base64,(.*)$/s.exec(url) ?? []
      return mime && dataBase64 ? [{ mime, dataBase64 }] : []
    })
  })
}
