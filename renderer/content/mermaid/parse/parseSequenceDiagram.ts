/*
 * Gathers participants, events and blocks from the lines and leaves the drawing to the sequence
 * layout. Messages and notes share one list in source order, and blocks and their sections point
 * into it by index. Blocks wait on a stack until their `end`; one that is never closed refuses the
 * diagram.
 */
import { type Block, layoutSequence } from '#renderer/content/mermaid/layout/layoutSequence.ts'
import { inOneLine } from '#renderer/content/mermaid/layout/textSize.ts'
import type { MermaidModel, Message, Note, Participant } from '#renderer/content/mermaid/model.ts'
import { Refusal, unreadable } from './refusal.ts'
import { ignore, type Rule, readLine } from './rules.ts'
import { unquoteLabel } from './source.ts'

const mostParticipants = 200
const mostEvents = 250

export function parseSequenceDiagram(_header: string, body: readonly string[]): MermaidModel {
  const participants = new Map<string, Participant>()
  const events: (Message | Note)[] = []
  const blocks: Block[] = []
  const open: Block[] = []
  let isNumbered = false
  let messages = 0

  // A later mention without an alias keeps the label, and an actor stays an actor. Setting a known
  // id again doesn't move it in the map, so participants keep the order of first mention.
  const register = (id: string, alias = '', isActor = false) => {
    const known = participants.get(id)
    const label = inOneLine(unquoteLabel(alias)) || known?.label || id
    participants.set(id, { id, label, actor: isActor || known?.actor === true })
    if (participants.size > mostParticipants) throw new Refusal('Sequence diagram exceeds participant limit')
  }
  // Notes count towards the limit as well as messages.
  const add = (event: Message | Note) => {
    if (events.length >= mostEvents) throw new Refusal('Sequence diagram exceeds event limit')
    events.push(event)
  }
  // `startIdx` is the index that the next event will get, so a heading has to be made before the
  // events below it are added.
  const heading = (word = '', text = '') => ({
    label: `${word.toLowerCase()} ${text}`.trim(),
    startIdx: events.length,
  })

  // The last rule takes nearly anything with a colon, such as `note over A: text`, so the more
  // specific ones come before it.
  const rules: Rule[] = [
    [/^autonumber$/i, () => void (isNumbered = true)],
    [/^(?:de)?activate /i, ignore],
    [
      /^(participant|actor) ([^:{]+?)(?: as (.+))?$/i,
      (word = '', id = '', alias) => register(id, alias, /^actor/i.test(word)),
    ],
    [
      /^(loop|alt|opt|par|critical|break|rect)(?: (.*))?$/i,
      (word, text) => void open.push({ ...heading(word, text), endIdx: 0, sections: [] }),
    ],
    [/^(else|and|option)(?: (.*))?$/i, (word, text) => void open.at(-1)?.sections.push(heading(word, text))],
    [
      /^end$/i,
      () => {
        // A block without events is dropped, since there is nothing to draw it around. An `end`
        // with no block open is passed over.
        const block = open.pop()
        if (!block || block.startIdx === events.length) return
        const sections = block.sections.filter(({ startIdx }) => startIdx < events.length)
        // `endIdx` is inclusive: a block opened after two events and closed after five spans 2 to
        // 4. Inner blocks close first and so come before the outer ones.
        blocks.push({ ...block, endIdx: events.length - 1, sections })
      },
    ],
    [
      /^note (over|left|right)(?: of)? ([^:]+):(.*)$/i,
      (word = '', ids = '', text = '') => {
        // Blank names vanish, as `flatMap` flattens the empty array to nothing: `A, ,B` leaves A
        // and B.
        const targets = ids.split(',').flatMap((id) => id.trim() || [])
        if (targets.length === 0) throw unreadable(text)
        for (const id of targets) register(id)
        add({ kind: 'note', placement: word.toLowerCase() as Note['placement'], targets, text: text.trim() })
      },
    ],
    [
      /^([^:]+):(.*)$/,
      (ends = '', text = '') => {
        const message = readMessage(ends, text)
        register(message.from)
        register(message.to)
        // Counts from the first message on, even before `autonumber`. If that comes after two
        // messages, the next one gets 3.
        messages++
        add({ ...message, ...(isNumbered && { index: messages }) })
      },
    ],
  ]
  for (const line of body) readLine(line, rules)
  if (open[0]) throw unreadable(open[0].label)
  if (participants.size === 0) throw new Refusal('Empty sequence diagram')
  return layoutSequence([...participants.values()], events, blocks)
}

const arrowHeads = /(?<both><<)?(?<line>--?)(?<head>>>?)[+-]?/g
/** These may also stand inside a name. */
const letterHeads = /(?<both>)(?<line>--?)(?<head>[x)])[+-]?/g

/**
 * `A-->>+B` splits into A and B, dashed, with a filled head; the `+` belongs to the arrow and is
 * dropped. Letter heads are tried only when no angled one is found, so `my-xbox->>B` keeps its
 * name whole. Two arrows, or a missing end, are refused.
 */
function readMessage(ends: string, text: string): Message {
  const arrows = [...ends.matchAll(arrowHeads)]
  const [arrow, ...others] = arrows.length > 0 ? arrows : ends.matchAll(letterHeads)
  const [from = '', to = ''] = arrow ? ends.split(arrow[0]).map((id) => id.trim()) : []
  if (!arrow?.groups || others.length > 0 || !from || !to) throw unreadable(ends)
  const { both, line, head } = arrow.groups
  return {
    ...{ kind: 'message', from, to, label: inOneLine(text), dashed: line === '--' },
    arrow: head === 'x' ? 'cross' : head === '>>' ? 'filled' : 'open',
    ...(both && { both: true }),
  }
}
