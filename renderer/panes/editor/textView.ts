/** The text of an open file, to write in. It comes with the editor's code, which is large. */
import { history, historyKeymap, indentLess, indentMore, isolateHistory } from '@codemirror/commands'
import { bracketMatching, codeFolding, foldGutter, foldKeymap, indentOnInput, indentUnit } from '@codemirror/language'
import {
  Annotation,
  EditorSelection,
  EditorState,
  type Extension,
  type StateCommand,
  StateEffect,
  type Text,
} from '@codemirror/state'
import {
  gutters,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
} from '@codemirror/view'
import { type CodeOptions, changeCode, codeSetup, EditorView } from '#renderer/content/editor/codeView.ts'
import { withoutWindowKeys } from '#renderer/content/editor/keys.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { hasLayoutBox } from '#renderer/shell/stores/elements.ts'
import { indentOf } from './indent.ts'
import { keepsIndentBehind } from './inFront.ts'
import { fileText, keepsLineEnds, lineEndsOf, plainText, setLineEnds } from './lineEnds.ts'
import type { OpenFile, Spot } from './openFile.ts'
import { textTheme } from './textTheme.ts'

/** What comes from outside is no edit of the person's. */
const fromOutside = Annotation.define<boolean>()

/** A text with all that can be undone, how far it was scrolled, and what its file held then. */
interface Left {
  file: OpenFile
  state: EditorState
  scroll: StateEffect<unknown>
  text: string
}

/** How each file was left, by its key. From every conversation one goes on there, until many others were open. */
const left = new Map<string, Left>()
const mostLeft = 50

function leave(how: Left) {
  left.delete(how.file.key)
  left.set(how.file.key, how)
  if (left.size > mostLeft) left.delete(left.keys().next().value!)
}

export type TextView = ReturnType<typeof createTextView>

type Options = Pick<CodeOptions, 'wraps' | 'readOnly'>

export function createTextView(parent: HTMLElement, file: OpenFile, options: Options) {
  const known = left.get(file.key)
  const before = known?.file.isClosed ? undefined : known
  /** What the editor holds, as the text that its file has: the same one needn't be compared letter by letter. */
  let held = before?.text ?? file.text() ?? ''
  const indent = indentOf(held)
  const extensions = [
    ...textSetup(file.path, held, indent, options),
    EditorView.updateListener.of(({ state, docChanged, selectionSet, transactions }) => {
      if (docChanged || selectionSet) file.spot.setState(spotOf(state))
      if (!docChanged || transactions.some((one) => one.annotation(fromOutside))) return
      held = fileText(state)
      file.edit(held)
    }),
  ]
  const state = before
    ? before.state.update({ effects: StateEffect.reconfigure.of(extensions) }).state
    : EditorState.create({ doc: plainText(held), extensions })
  file.spot.setState({ ...spotOf(state), indent })
  const view = new EditorView({ parent, state, ...(before && { scrollTo: before.scroll }) })
  if (before) changeCode(view, options)

  /** Once it is put away it can't tell any more. */
  let scroll = before?.scroll ?? view.scrollSnapshot()
  const noteScroll = () => {
    if (hasLayoutBox(view.scrollDOM)) scroll = view.scrollSnapshot()
  }
  view.scrollDOM.addEventListener('scrollend', noteScroll)

  /** Another version on disk, or what was written in another window. */
  function follow() {
    const text = file.text()
    if (text === null || text === held) return
    held = text
    replaceEditorText(view, text)
  }
  follow()
  const stops = [file.state.subscribe(follow), file.draft.subscribe(follow)]

  return {
    change: (options: Options) => changeCode(view, options),
    focus: () => view.focus(),
    showLine(line: number) {
      const { from } = view.state.doc.line(Math.min(Math.max(line, 1), view.state.doc.lines))
      view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: 'center' }) })
    },
    /** That of the cursor. */
    line(): { line: number; text: string } {
      const { number, text } = view.state.doc.lineAt(view.state.selection.main.head)
      return { line: number, text }
    },
    close() {
      for (const stop of stops) stop()
      noteScroll()
      leave({ file, state: view.state, scroll, text: held })
      view.destroy()
    },
  }
}

const textSetup = (path: string, text: string, indent: Spot['indent'], options: Options): Extension[] => [
  keepsLineEnds(text),
  history(),
  EditorState.tabSize.of(indent.size),
  indentUnit.of(indent.kind === 'tabs' ? '\t' : ' '.repeat(indent.size)),
  gutters({ fixed: false }),
  lineNumbers(),
  codeFolding(),
  foldGutter({ markerDOM: foldMarker }),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  highlightSpecialChars(),
  bracketMatching(),
  indentOnInput(),
  keepsIndentBehind,
  EditorState.allowMultipleSelections.of(true),
  EditorView.clickAddsSelectionRange.of(({ altKey }) => altKey),
  keymap.of(withoutWindowKeys([...historyKeymap, ...foldKeymap, { key: 'Tab', run: indentHere, shift: indentLess }])),
  // Where one can't write, the key leads on.
  EditorView.contentAttributes.of(({ state }) =>
    state.readOnly ? null : { 'aria-description': translate('editor.tab_key') },
  ),
  textTheme,
  codeSetup({ path, label: path, ...options }),
]

/** Up to the next stop, or all selected lines by one. */
const indentHere: StateCommand = ({ state, dispatch }) => {
  if (state.selection.ranges.some(({ empty }) => !empty)) return indentMore({ state, dispatch })
  if (state.readOnly) return false
  const unit = state.facet(indentUnit)
  const write = state.changeByRange(({ from }) => {
    const insert = unit.slice((from - state.doc.lineAt(from).from) % unit.length)
    return { changes: { from, insert }, range: EditorSelection.cursor(from + insert.length) }
  })
  dispatch(state.update(write, { scrollIntoView: true, userEvent: 'input.indent' }))
  return true
}

function spotOf({ doc, selection }: EditorState) {
  const { number, from } = doc.lineAt(selection.main.head)
  return { line: number, column: selection.main.head - from + 1 }
}

function foldMarker(open: boolean) {
  const marker = document.createElement('span')
  marker.dataset['fold'] = open ? 'open' : 'closed'
  return marker
}

/** One change that can be undone, no longer than it must be: around it cursor and place stay. */
function replaceEditorText(view: EditorView, text: string) {
  const { doc, selection } = view.state
  const next = view.state.toText(plainText(text))
  const { from, to, insert } = difference(doc, next)
  const changes = view.state.changes({ from, to, insert })
  const place = (at: number) => (at > from && at < to ? sameSpot(doc, next, at) : changes.mapPos(at, 1))
  const ranges = selection.ranges.map(({ anchor, head }) => EditorSelection.range(place(anchor), place(head)))
  view.dispatch({
    changes,
    selection: EditorSelection.create(ranges, selection.mainIndex),
    effects: setLineEnds.of(lineEndsOf(text)),
    annotations: [fromOutside.of(true), isolateHistory.of('full')],
  })
}

function difference(one: Text, other: Text) {
  const [a, b] = [one.toString(), other.toString()]
  const shorter = Math.min(a.length, b.length)
  let from = 0
  while (from < shorter && a.charCodeAt(from) === b.charCodeAt(from)) from++
  let same = 0
  while (same < shorter - from && a.charCodeAt(a.length - same - 1) === b.charCodeAt(b.length - same - 1)) same++
  return { from, to: a.length - same, insert: other.slice(from, b.length - same) }
}

/** The same line and column, as far as there is one. */
function sameSpot(before: Text, after: Text, at: number): number {
  const { number, from } = before.lineAt(at)
  const line = after.line(Math.min(number, after.lines))
  return line.from + Math.min(at - from, line.length)
}
