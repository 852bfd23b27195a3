/**
 * The editor knows lines, not how they end. What a file had is remembered beside them, mark at its beginning included, so
 * that a typed letter changes its own line and no other.
 */
import { invertedEffects } from '@codemirror/commands'
import { type EditorState, type Extension, RangeSet, RangeValue, StateEffect, StateField } from '@codemirror/state'

const mark = '\uFEFF'
const anyEnd = /\r\n?|\n/g

/** Lies over a line's end that is unlike most in the file, and goes when that end is deleted. */
class OddEnd extends RangeValue {
  override startSide = 1
  override endSide = -1
  readonly end: string
  constructor(end: string) {
    super()
    this.end = end
  }
  override eq(other: OddEnd) {
    return other.end === this.end
  }
}

export interface LineEnds {
  mark: string
  /** How most lines end, and all new ones. */
  usual: string
  odd: RangeSet<OddEnd>
}

/** `text` as a file holds it. */
export function lineEndsOf(text: string): LineEnds {
  const begins = text.startsWith(mark) ? mark : ''
  if (!text.includes('\r')) return { mark: begins, usual: '\n', odd: RangeSet.empty }
  const ends = [...text.slice(begins.length).matchAll(anyEnd)]
  const count = new Map<string, number>()
  for (const [end] of ends) count.set(end, (count.get(end) ?? 0) + 1)
  const usual = [...count].reduce((most, one) => (one[1] > most[1] ? one : most))[0]
  // Each longer end before it makes the editor's place one smaller.
  let shift = 0
  const odd = ends.flatMap(({ 0: end, index }) => {
    const at = index - shift
    shift += end.length - 1
    return end === usual ? [] : [new OddEnd(end).range(at, at + 1)]
  })
  return { mark: begins, usual, odd: RangeSet.of(odd) }
}

/** The lines alone, as the editor takes them. */
export const plainText = (text: string): string => {
  const lines = text.startsWith(mark) ? text.slice(mark.length) : text
  return lines.includes('\r') ? lines.replace(anyEnd, '\n') : lines
}

export const setLineEnds = StateEffect.define<LineEnds>({
  map: (ends, changes) => ({ ...ends, odd: ends.odd.map(changes) }),
})

const lineEnds = StateField.define<LineEnds>({
  create: ({ doc }) => lineEndsOf(doc.toString()),
  update(ends, { changes, docChanged, effects }) {
    const moved = docChanged && ends.odd.size > 0 ? { ...ends, odd: ends.odd.map(changes) } : ends
    return effects.reduce((held, effect) => (effect.is(setLineEnds) ? effect.value : held), moved)
  },
})

/** Taking a change back also brings back the ends that went with it. */
const undone = invertedEffects.of(({ startState, state, effects }) => {
  const [before, after] = [startState.field(lineEnds), state.field(lineEnds)]
  const isOther = before.odd.size !== after.odd.size || effects.some((effect) => effect.is(setLineEnds))
  return isOther ? [setLineEnds.of(before)] : []
})

export const keepsLineEnds = (text: string): Extension => [lineEnds.init(() => lineEndsOf(text)), undone]

/** What the file would hold now. */
export function fileText(state: EditorState): string {
  const { doc } = state
  const ends = state.field(lineEnds)
  let text = ends.mark
  let at = 0
  for (const odd = ends.odd.iter(); odd.value; odd.next()) {
    text += doc.sliceString(at, odd.from, ends.usual) + odd.value.end
    at = odd.to
  }
  return text + doc.sliceString(at, doc.length, ends.usual)
}
