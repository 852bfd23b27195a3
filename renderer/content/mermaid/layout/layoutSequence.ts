/*
 * Gives the participants, events and blocks of a sequence diagram their coordinates. The columns
 * are settled first, from the widths of names, messages and notes on the left. Then one cursor
 * runs down the events in order, and each takes its height from it. The extents noted on the way
 * let the blocks be framed afterwards, and the outer size is taken last from what was placed.
 * Blocks point at events by index, so the order of events has to stay the same throughout.
 */
import type {
  Group,
  Message,
  Note,
  Participant,
  PlacedMessage,
  PlacedNote,
  SequenceDiagram,
} from '#renderer/content/mermaid/model.ts'
import { letterWidth, longest, textLength, textWidth, wrapLabel } from './textSize.ts'

/** A block of messages, by the first and last event inside. */
export interface Block {
  label: string
  /**
   * Both ends are inclusive and must be indexes of existing events, as their extents are read
   * without a check.
   */
  startIdx: number
  endIdx: number
  /** Where another case begins, with the event that comes next. */
  sections: { label: string; startIdx: number }[]
}

/** The words over a block have a line of their own, so that they meet neither a message nor those of another block. */
const headingHeight = 18
/** To what stands above a block. */
const blockGap = 10
/**
 * Words on messages and blocks count with this narrower letter, names and notes with the 7.4 of
 * `letterWidth`.
 */
const edgeLetter = 6.6

/**
 * The number is part of the text, so that both the gaps between lifelines and the right edge leave
 * room for it.
 */
export const messageText = ({ index, label }: Pick<Message, 'index' | 'label'>): string =>
  index === undefined ? label : `${index}. ${label}`

/**
 * Needs at least one participant: the x of the first and the last is read even if there are no
 * blocks.
 */
export function layoutSequence(
  unplaced: readonly Participant[],
  events: readonly (Message | Note)[],
  blocks: readonly Block[],
): SequenceDiagram {
  const headerHeight = unplaced.some(({ actor }) => actor) ? 56 : 38
  const lifelineTop = 20 + headerHeight
  const columns = lifelines(unplaced, events)
  const participants = unplaced.map((each, at) => ({
    ...each,
    w: Math.max(92, Math.ceil(textWidth(each.label) + 28)),
    x: columns[at]!,
  }))
  const xOf = new Map(participants.map(({ id, x }) => [id, x]))

  // How many headings stand over each event, one for each block or section that begins there. Two
  // blocks that begin at the same event push it down by 2 * 18 + 10 = 46.
  const headings = events.map(() => 0)
  for (const { startIdx, sections } of blocks) {
    for (const { startIdx: at } of [{ startIdx }, ...sections]) headings[at]!++
  }
  let cursor = lifelineTop + 28
  const extents: [top: number, bottom: number][] = []
  const placed = events.map((event, at): PlacedMessage | PlacedNote => {
    if (headings[at]! > 0) cursor += headings[at]! * headingHeight + blockGap
    if (event.kind === 'note') {
      const note = placeNote(event, xOf, cursor)
      // A note begins at cursor - 12, yet its extent begins at cursor - 14 as that of a message
      // does, so headings keep one distance from both.
      extents.push([cursor - 14, cursor - 12 + note.h])
      cursor += note.h + 18
      return note
    }
    const selfLoop = event.from === event.to
    const message = { ...event, y: cursor, fromX: xOf.get(event.from)!, toX: xOf.get(event.to)!, selfLoop }
    extents.push([cursor - 14, cursor + (selfLoop ? 32 : 12)])
    cursor += selfLoop ? 56 : 44
    return message
  })

  // Only now, since a block needs the lower end of its last event.
  const groups = placeBlocks(blocks, extents, participants[0]!.x, participants.at(-1)!.x)
  const lifelineBottom = Math.max(lifelineTop + 40, cursor)
  // The frames themselves can be left out: they end 62 past the last lifeline, while half a header
  // (46 or more) and the margin of 32 already reach 78.
  const right = Math.max(
    ...participants.map(({ x, w }) => x + Math.ceil(w / 2)),
    ...(placed.length > 0 ? placed.map(rightOf) : [200]),
    ...groups.flatMap(({ x, label, sections }) =>
      [label, ...sections.map((section) => section.label)].map((text) => x + textLength(text) * edgeLetter),
    ),
  )
  return {
    kind: 'sequence',
    width: Math.ceil(right + 32),
    height: Math.ceil(lifelineBottom + headerHeight + 24),
    headerHeight,
    lifelineTop,
    lifelineBottom,
    participants,
    events: placed,
    groups,
  }
}

/** Where the participants stand: evenly, or farther from each other where a message between two needs the room. */
function lifelines(participants: readonly Participant[], events: readonly (Message | Note)[]): number[] {
  const column = Math.max(144, ...participants.map(({ label }) => Math.ceil(textWidth(label) + 46)))
  const columns = participants.map((_, at) => 40 + Math.round(column / 2) + at * column)
  const places = new Map(participants.map(({ id }, at) => [id, at]))
  const texts = events.flatMap((event) => {
    if (event.kind === 'note') return []
    const [from, to] = [places.get(event.from)!, places.get(event.to)!]
    const width = Math.ceil(textLength(messageText(event)) * edgeLetter)
    // To itself, it stands beside the line.
    return from === to
      ? [{ from, to: from + 1, width: width + 54 }]
      : [{ from: Math.min(from, to), to: Math.max(from, to), width: width + 20 }]
  })
  // From left to right by where they end: each widening moves all later columns too, so a gap has
  // to be measured after those before it have grown.
  texts.sort((one, other) => one.to - other.to)
  for (const { from, to, width } of texts) {
    // With columns at 112 and 256, a text of 20 letters needs 132 + 20 = 152, so the second moves
    // by 8 to 264. A message from the last participant to itself has no column to move; `rightOf`
    // makes room for it.
    const lack = to < columns.length ? width - (columns[to]! - columns[from]!) : 0
    if (lack > 0) for (let at = to; at < columns.length; at++) columns[at]! += lack
  }
  // A note beside the first of them needs room as well.
  const lacks = events.flatMap((event) =>
    event.kind === 'note' && event.placement === 'left'
      ? 12 + noteWidth(event.text) + 14 - columns[places.get(event.targets[0]!)!]!
      : [],
  )
  // All columns move alike, which keeps their distances. The narrowest note needs 12 + 104 + 14 =
  // 130 on its left, so a first column at 112 moves by 18.
  const shift = Math.max(0, ...lacks)
  return columns.map((column) => column + shift)
}

const noteLetters = 28
const noteWidth = (text: string): number =>
  Math.max(104, Math.ceil(longest(wrapLabel(text, noteLetters)) * letterWidth + 24))

function placeNote({ placement, targets, text }: Note, xOf: Map<string, number>, cursor: number): PlacedNote {
  const lines = wrapLabel(text, noteLetters)
  const w = noteWidth(text)
  const h = Math.max(30, 16 * lines.length + 14)
  const places = targets.map((id) => xOf.get(id)!)
  const x = {
    over: (Math.min(...places) + Math.max(...places)) / 2 - w / 2,
    left: places[0]! - w - 14,
    right: places[0]! + 14,
  }[placement]
  // A wide note over the first lifeline is pushed off its centre rather than out of the picture:
  // at 112 with a width of 232, it would begin at -4, and begins at 12.
  return { kind: 'note', text, lines, x: Math.max(12, Math.round(x)), y: cursor - 12, w, h }
}

function rightOf(event: PlacedMessage | PlacedNote): number {
  if (event.kind === 'note') return event.x + event.w
  const { fromX, toX, selfLoop } = event
  const text = textLength(messageText(event)) * edgeLetter
  // The text is centred between the two lifelines, so a long one may end beyond the farther of
  // them.
  return selfLoop ? fromX + Math.max(64, 42 + text) : Math.max(Math.max(fromX, toX) + 24, (fromX + toX + text) / 2)
}

/** An outer block begins higher than the inner one that begins with the same message. */
function placeBlocks(
  blocks: readonly Block[],
  extents: readonly [number, number][],
  firstX: number,
  lastX: number,
): Group[] {
  const x = Math.max(12, firstX - 62)
  // Counts the headings already set over each event; the next one goes 18 higher. This has to
  // agree with the room that `headings` made.
  const taken = extents.map(() => 0)
  // Inner ones were closed first, and so lie nearest to the message.
  const lineOver = (at: number) => extents[at]![0] - 14 - headingHeight * ++taken[at]!
  return blocks.map(({ label, startIdx, endIdx, sections }) => {
    // Before the block's own heading, since each call of `lineOver` takes the next line up.
    const dividers = sections.map((section) => ({ label: section.label, y: lineOver(section.startIdx) }))
    const y = lineOver(startIdx)
    return { label, x, y, w: lastX + 62 - x, h: extents[endIdx]![1] + 10 - y, sections: dividers }
  })
}
