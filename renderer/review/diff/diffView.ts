/** Two versions of a file in one editor or in two, side by side. It is for reading; comments are the page's. */
import { Change, MergeView } from '@codemirror/merge'
import { type Extension, EditorState, Text } from '@codemirror/state'
import { EditorView, gutters, keymap } from '@codemirror/view'
import { changeCode, codeSetup } from '#renderer/content/editor/codeView.ts'
import { grammarFor } from '#renderer/content/editor/grammars.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { changedEnd } from '#renderer/foundation/workspace/hunks.ts'
import { linesAround } from '#renderer/review/comments/follow.ts'
import type { Around, LineComment } from '#renderer/review/comments/types.ts'
import { changedWords } from './changedWords.ts'
import { type CommentMark, type DiffLines, diffLines, rowAt, setColours, setMarks } from './diffLines.ts'
import { diffTheme } from './diffTheme.ts'
import { remarks, setRemark } from './remark.ts'
import { blocksOf, type DiffRow, diffRows, withoutSpaceChanges } from './rows.ts'
import { sideColours } from './sideColours.ts'

export interface DiffViewNeeds {
  parent: HTMLElement
  docs: DiffDocument
  path: string
  /** For who can't see it. */
  label: string
  split: boolean
  wraps: boolean
  ignoreWhitespace: boolean
  /** The cursor stands on another line, or more is selected. */
  onCursor(): void
  /** What is on the screen has moved. */
  onMove(): void
}

export type DiffView = ReturnType<typeof createDiffView>

/** The browser would take back what was last written, wherever in the page that is. */
const undoesNothing = keymap.of(['Mod-z', 'Mod-Shift-z', 'Mod-y'].map((key) => ({ key, run: () => true })))

export function createDiffView(needs: DiffViewNeeds) {
  const { parent, docs, path, label, split, ignoreWhitespace } = needs
  const plain = diffRows(docs)
  const all = ignoreWhitespace ? withoutSpaceChanges(plain) : plain
  const words = changedWords(all)
  // Lines that differ in nothing else would look the same.
  const showsReturns = new Set(all.flatMap(({ type, text }) => (type === ' ' ? [] : text.endsWith('\r')))).size > 1
  const end = changedEnd(all)
  const options = { path: null, label, wraps: needs.wraps, readOnly: true }
  const extensions = (lines: DiffLines, more: Extension): Extension => [
    gutters({ fixed: false }),
    diffLines(lines),
    diffTheme,
    codeSetup(options),
    undoesNothing,
    more,
  ]
  const listens: Extension = [
    remarks,
    EditorView.updateListener.of(({ selectionSet, focusChanged, geometryChanged, viewportChanged }) => {
      if (selectionSet || focusChanged) needs.onCursor()
      if (geometryChanged || viewportChanged) needs.onMove()
    }),
  ]

  const numberIn = (name: 'original' | 'modified') => (row: DiffRow) => {
    const at = row[name]
    return at === null ? null : (docs[`${name}Numbers`][at - 1] ?? null)
  }

  const linesOf = (type: '-' | '+' | null): DiffLines => ({
    rows: type ? all.filter((row) => row.type === ' ' || row.type === type) : all,
    numberOf: numberIn(type === '-' ? 'original' : 'modified'),
    words,
    showsReturns,
    end,
  })
  /** Line by line: what else ends one for the editor, a carriage return, is a character of it here. */
  const textOf = ({ rows }: DiffLines) => Text.of(rows.length > 0 ? rows.map(({ text }) => text) : [''])

  /** The new version, or both in one. */
  const lines = linesOf(split ? '+' : null)
  const own = { doc: textOf(lines), extensions: extensions(lines, listens) }
  const pair = split ? besides() : null
  const main = pair?.b ?? new EditorView({ state: EditorState.create(own), parent })
  const views = pair ? [pair.a, pair.b] : [main]
  // Whoever scrolls both scrolls what is around them.
  const scroller = pair?.dom ?? main.scrollDOM
  scroller.addEventListener('scroll', needs.onMove, { passive: true })

  function besides() {
    const old = linesOf('-')
    const a = {
      doc: textOf(old),
      // One stop for the keyboard is enough: what was removed is read in the other layout.
      extensions: extensions(old, EditorView.contentAttributes.of({ tabindex: '-1' })),
    }
    const diffConfig = { override: (a: string, b: string) => changesOf(all, a.length, b.length) }
    return new MergeView({ a, b: own, parent, diffConfig, highlightChanges: false, gutter: false })
  }

  let isGone = false
  void grammarFor(path).then((grammar) => {
    if (isGone) return
    const effects = setColours.of(sideColours(docs.original, docs.modified, grammar))
    for (const view of views) view.dispatch({ effects })
  })

  const startOf = (row: DiffRow) => main.state.doc.line(lines.rows.indexOf(row) + 1).from

  return {
    main,
    dom: pair?.dom ?? main.dom,
    /** Of the line under the cursor. */
    cursorRow: () => rowAt(main, lines, main.state.selection.main.head),
    rowAtPoint(x: number, y: number): DiffRow | null {
      const { left, right } = main.scrollDOM.getBoundingClientRect()
      if (x < left || x > right) return null
      const block = main.lineBlockAtHeight(y - main.documentTop)
      const isOn = y >= main.documentTop + block.top && y <= main.documentTop + block.bottom
      return isOn ? rowAt(main, lines, block.from) : null
    },
    /** Not a row of what the file was before. */
    has: (row: DiffRow) => lines.rows.includes(row),
    /** Where a row begins on the screen. */
    topOf: (row: DiffRow) => {
      const at = startOf(row)
      return main.coordsAtPos(at)?.top ?? main.documentTop + main.lineBlockAt(at).top
    },
    selectedRows(): readonly DiffRow[] {
      const { from, to, empty } = main.state.selection.main
      if (empty) return []
      return lines.rows.slice(main.state.doc.lineAt(from).number - 1, main.state.doc.lineAt(to).number)
    },
    selectedText: () =>
      views.map(({ state }) => state.sliceDoc(state.selection.main.from, state.selection.main.to)).findLast(Boolean) ??
      '',
    /** The line with that number in the new file, or the last one before it. */
    rowOfNumber: (number: number) =>
      lines.rows.findLast((row) => (numberIn('modified')(row) ?? Number.POSITIVE_INFINITY) <= number) ?? null,
    /** What stands next to lines of the new file, as far as it is shown. */
    around({ startLine, endLine }: Pick<LineComment, 'startLine' | 'endLine'>): Around {
      const texts: string[] = []
      for (const row of lines.rows) {
        const number = numberIn('modified')(row)
        if (number !== null) texts[number - 1] = row.text
      }
      return linesAround(texts, startLine, endLine)
    },
    rowOfLine: (modified: number) => lines.rows.find((row) => row.modified === modified) ?? null,
    /** Of a line in the new file, or in the old one. */
    numberOf: numberIn('modified'),
    oldNumberOf: numberIn('original'),
    /** In the new file, of the uppermost line on the screen, or the next one that has a number. */
    topNumber(): number {
      const { top } = scroller.getBoundingClientRect()
      const first = main.state.doc.lineAt(main.lineBlockAtHeight(top - main.documentTop).from).number - 1
      return lines.rows.slice(first).map(numberIn('modified')).find(Boolean) ?? 1
    },
    scrollToNumber(number: number) {
      const row = lines.rows.find((row) => (numberIn('modified')(row) ?? 0) >= number)
      // What stands above the first line belongs to it.
      if (row && row !== lines.rows[0])
        main.dispatch({ effects: EditorView.scrollIntoView(startOf(row), { y: 'start' }) })
    },
    /** Puts the cursor there and brings it to the middle, or only as far as one can see it. */
    reveal(row: DiffRow, takesFocus: boolean, y: 'center' | 'nearest' = 'center') {
      const at = startOf(row)
      main.dispatch({ selection: { anchor: at }, effects: EditorView.scrollIntoView(at, { y }) })
      if (takesFocus) main.focus()
    },
    mark: (marks: ReadonlyMap<DiffRow, CommentMark>) => main.dispatch({ effects: setMarks.of(marks) }),
    /** Puts an element under a line; null takes it away. */
    remark(element: HTMLElement | null, row: DiffRow | null) {
      const remark = element && row && { element, at: main.state.doc.lineAt(startOf(row)).to }
      main.dispatch({ effects: setRemark.of(remark) })
    },
    announce: (words: string) => main.dispatch({ effects: EditorView.announce.of(words) }),
    wrap(wraps: boolean) {
      for (const view of views) changeCode(view, { wraps })
    },
    destroy() {
      isGone = true
      if (pair) pair.destroy()
      else main.destroy()
    },
  }
}

/** What has changed, in places of the two texts. The patch says it; nobody compares them again. */
function changesOf(rows: readonly DiffRow[], endA: number, endB: number): Change[] {
  const changes: Change[] = []
  const at = { '-': 0, '+': 0 }
  for (const block of blocksOf(rows)) {
    const length = (type: '-' | '+') =>
      block.filter((row) => row.type === type).reduce((sum, { text }) => sum + text.length + 1, 0)
    if (block[0]!.type === ' ') {
      const { length } = block[0]!.text
      at['-'] += length + 1
      at['+'] += length + 1
      continue
    }
    const from = { ...at }
    at['-'] += length('-')
    at['+'] += length('+')
    // The last line has no end of its own.
    const [fromA, toA] = [from['-'], at['-']].map((place) => Math.min(place, endA)) as [number, number]
    const [fromB, toB] = [from['+'], at['+']].map((place) => Math.min(place, endB)) as [number, number]
    changes.push(new Change(fromA, toA, fromB, toB))
  }
  return changes
}
