/** Draws an editor's lines as the rows of a diff: numbers and signs beside them, grounds, changed words, colours. */
import { type Extension, RangeSetBuilder, StateEffect, StateField } from '@codemirror/state'
import {
  Decoration,
  type DecorationSet,
  EditorView,
  GutterMarker,
  gutter,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from '@codemirror/view'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { changedWords } from './changedWords.ts'
import type { DiffRow } from './rows.ts'
import type { Ink, SideColours } from './sideColours.ts'

export interface DiffLines {
  rows: readonly DiffRow[]
  /** The number of a row in its file. */
  numberOf(row: DiffRow): number | null
  words: ReturnType<typeof changedWords>
  /** Carriage returns show in changed lines. */
  showsReturns: boolean
  /** This one says that no line feed follows. */
  end: DiffRow | null
}

export interface CommentMark {
  count: number
  /** Written, and not sent yet. */
  pending: boolean
}

export const setColours = StateEffect.define<SideColours>()
export const setMarks = StateEffect.define<ReadonlyMap<DiffRow, CommentMark>>()

const marks = StateField.define<ReadonlyMap<DiffRow, CommentMark>>({
  create: () => new Map(),
  // Without such an effect the same map is returned. The gutter relies on this, as it tells a
  // change by identity.
  update: (old, { effects }) => effects.findLast((effect) => effect.is(setMarks))?.value ?? old,
})

const names = { ' ': 'same', '+': 'added', '-': 'removed' } as const
const ground = {
  added: Decoration.line({ class: 'cm-added', attributes: { 'data-diff': 'added' } }),
  removed: Decoration.line({ class: 'cm-removed', attributes: { 'data-diff': 'removed' } }),
}
const word = Decoration.mark({ class: 'cm-changedWord' })
const carriageReturn = Decoration.mark({ class: 'cm-return' })
/**
 * A function, so that the words are looked up when a line is drawn and not once when the module
 * loads.
 */
const openEnd = () => Decoration.line({ attributes: { 'data-open-end': translate('review.no_newline') } })
const inks = new Map<string, Decoration>()
/**
 * One decoration for each class name, shared by all lines and editors.
 */
const inkOf = (name: string) => {
  const known = inks.get(name) ?? Decoration.mark({ class: name })
  inks.set(name, known)
  return known
}

/**
 * Null beyond the rows: a document without any still has one empty line.
 */
export const rowAt = ({ state }: EditorView, { rows }: DiffLines, at: number): DiffRow | null =>
  rows[state.doc.lineAt(at).number - 1] ?? null

export function diffLines(lines: DiffLines): Extension {
  return [marks, beside(lines), headings(lines), inSight(lines)]
}

// What stands beside a line ----------------------------------------------------------------------------------------------

const signs = { ' ': '', '+': '+', '-': '−' }

/** The number of a line, its sign, and whether somebody has said something about it. */
class Beside extends GutterMarker {
  readonly number: number | null
  readonly type: DiffRow['type']
  readonly mark: CommentMark | null
  constructor(number: number | null, type: DiffRow['type'], mark: CommentMark | null) {
    super()
    this.number = number
    this.type = type
    this.mark = mark
    this.elementClass = type === ' ' ? '' : `cm-${names[type]}`
  }
  /**
   * Marks are compared by identity. A new map with new mark objects thus draws the marked lines
   * again, even where the count is the same; lines without a mark stay as they are.
   */
  override eq(other: Beside) {
    return this.number === other.number && this.type === other.type && this.mark === other.mark
  }
  override toDOM() {
    const element = document.createElement('span')
    element.textContent = `${this.number ?? ''}`
    const sign = element.appendChild(document.createElement('b'))
    sign.textContent = signs[this.type]
    if (this.mark) {
      const said = sign.appendChild(document.createElement('i'))
      said.dataset.comment = this.mark.pending ? 'pending' : 'posted'
      // A single comment shows no digit, and 12 show as 9, since there is room for one.
      if (this.mark.count > 1) said.textContent = `${Math.min(9, this.mark.count)}`
    }
    return element
  }
}

const beside = (lines: DiffLines) =>
  gutter({
    class: 'cm-beside',
    lineMarker(view, { from }) {
      const row = rowAt(view, lines, from)
      return row && new Beside(lines.numberOf(row), row.type, view.state.field(marks).get(row) ?? null)
    },
    // Marks change without any change of the text or the viewport, and the gutter wouldn't ask for
    // its markers again by itself.
    lineMarkerChange: ({ startState, state }) => startState.field(marks) !== state.field(marks),
    // As wide as the highest number.
    initialSpacer: () =>
      new Beside(Math.max(0, ...lines.rows.slice(-100).map((row) => lines.numberOf(row) ?? 0)), ' ', null),
  })

// What stands between lines ----------------------------------------------------------------------------------------------

class Heading extends WidgetType {
  readonly text: string
  constructor(text: string) {
    super()
    this.text = text
  }
  override eq(other: Heading) {
    return this.text === other.text
  }
  override toDOM() {
    const element = document.createElement('div')
    element.className = 'cm-hunk'
    element.textContent = this.text
    return element
  }
  /**
   * Used for the height of the whole document until the heading is drawn and measured. One without
   * text is just a gap.
   */
  override get estimatedHeight() {
    return this.text ? 24 : 12
  }
}

/** They never change, and the editor must know of all of them to tell how high it is. */
function headings({ rows }: DiffLines): Extension {
  const builder = new RangeSetBuilder<Decoration>()
  let at = 0
  for (const [place, { heading, text }] of rows.entries()) {
    // An empty heading parts two stretches of lines, and above the first there is nothing to part.
    // One with text is shown even there.
    const isFirst = place === 0 && !heading
    if (heading !== null && !isFirst) {
      builder.add(at, at, Decoration.widget({ widget: new Heading(heading), block: true, side: -1 }))
    }
    // One more for the line break. After rows of 2 and 3 characters the next ones begin at 3 and
    // 7. The builder needs positions that never go back, which the order of the rows gives.
    at += text.length + 1
  }
  const all = builder.finish()
  // Block widgets change the height of the document, and the editor takes them only from the
  // state, not from a view plugin. The set is never mapped, so it holds only while the text stays
  // the same.
  return StateField.define<DecorationSet>({
    create: () => all,
    update: (old) => old,
    provide: (field) => EditorView.decorations.from(field),
  })
}

// The lines in sight -----------------------------------------------------------------------------------------------------

/** After so many milliseconds, colours that took too long are tried again. */
const againMs = 60

const inSight = (lines: DiffLines) =>
  ViewPlugin.define(
    (view) => {
      let colours: SideColours | null = null
      let timer: ReturnType<typeof setTimeout> | undefined
      const plugin = { decorations: Decoration.none as DecorationSet, update, destroy: () => clearTimeout(timer) }
      // `plugin` must exist by now, because `draw` puts its result there. This first drawing has
      // no colours yet; they come with `setColours`.
      draw()

      function draw() {
        const { doc } = view.state
        const builder = new RangeSetBuilder<Decoration>()
        // Each drawing asks for the colours of what is in sight now, so a retry left from the last
        // one is no longer needed.
        clearTimeout(timer)
        for (const { from, to } of view.visibleRanges) {
          const first = doc.lineAt(from)
          const rows = lines.rows.slice(first.number - 1, doc.lineAt(to).number)
          const inksOf = colours?.of(rows)
          // Null means that the colours aren't ready, undefined that none have been given; only
          // the first is tried again. The retry sends the same colours once more, which makes
          // `update` draw.
          if (inksOf === null) timer = setTimeout(() => view.dispatch({ effects: setColours.of(colours!) }), againMs)
          let at = first.from
          for (const row of rows) {
            drawRow(row, at, inksOf?.(row) ?? [], builder)
            at += row.text.length + 1
          }
        }
        plugin.decorations = builder.finish()
      }

      function drawRow(row: DiffRow, at: number, inks: readonly Ink[], builder: RangeSetBuilder<Decoration>) {
        // What holds for the whole line is added at its beginning, before the marks within it: the
        // builder takes ranges only in order.
        if (row.type !== ' ') builder.add(at, at, ground[names[row.type]])
        if (row === lines.end) builder.add(at, at, openEnd())
        const words = lines.words(row)
        const marks = inks.map(({ from, to, ink }) => ({ from, to, mark: inkOf(ink) }))
        // The span may be empty, as in an old line that has only gained words: 4 to 4 marks
        // nothing.
        if (words && words[1] > words[0]) marks.push({ from: words[0], to: words[1], mark: word })
        const end = row.text.length
        if (lines.showsReturns && row.type !== ' ' && row.text.endsWith('\r')) {
          marks.push({ from: end - 1, to: end, mark: carriageReturn })
        }
        // Ink, changed word and carriage return come from three sources, and the builder refuses a
        // range that begins before the last one. Of those with the same beginning the longest goes
        // first: 4 to 9 before 4 to 6.
        marks.sort((a, b) => a.from - b.from || b.to - a.to)
        for (const { from, to, mark } of marks) if (to > from) builder.add(at + from, at + to, mark)
      }

      function update({ viewportChanged, transactions }: ViewUpdate) {
        const given = transactions.flatMap(({ effects }) => effects).findLast((effect) => effect.is(setColours))
        if (given) colours = given.value
        // Other updates, such as a moved cursor, keep the decorations: the rows are fixed, so only
        // new colours or other lines in sight change the drawing.
        if (given || viewportChanged) draw()
      }
      return plugin
    },
    { decorations: ({ decorations }) => decorations },
  )
