/**
 * Enter, where something was written in front of an indented line: that moves down as it was. The editor itself takes the
 * blanks after the cursor for a gap between two words.
 */
import { EditorSelection, type Extension, Prec, type StateCommand, StateField } from '@codemirror/state'
import { keymap } from '@codemirror/view'

interface Front {
  /** Where what was written in front of the line ends. */
  at: number
  /** The blanks before it: they belong to the line as well. */
  blank: string
}

const front = StateField.define<Front | null>({
  create: () => null,
  update(old, { docChanged, changes, startState }) {
    if (!docChanged) return old
    let found = old && { ...old, at: changes.mapPos(old.at, 1) }
    changes.iterChanges((from, to, _, end) => {
      const line = startState.doc.lineAt(from)
      const [blank, rest] = [line.text.slice(0, from - line.from), line.text.slice(to - line.from)]
      if (!blank.trim() && /^\s+\S/.test(rest)) found = { at: end, blank }
    })
    return found
  },
})

const newLine: StateCommand = ({ state, dispatch }) => {
  const { main, ranges } = state.selection
  const found = state.field(front)
  if (state.readOnly || !found || ranges.length > 1 || !main.empty || main.head !== found.at) return false
  const changes = { from: found.at, insert: state.toText(`\n${found.blank}`) }
  const selection = EditorSelection.cursor(found.at + 1 + found.blank.length)
  dispatch(state.update({ changes, selection, scrollIntoView: true, userEvent: 'input' }))
  return true
}

export const keepsIndentBehind: Extension = [front, Prec.high(keymap.of([{ key: 'Enter', run: newLine }]))]
