/**
 * What every view of code has, whether one writes in it or compares: look, language, keys, finding, wrapping, a name. The
 * rest (line numbers, history, marks) is for whoever makes the view. This file is large: only `loadCodeEditor` and views that
 * come late themselves may import it.
 *
 *   const { codeSetup, changeCode, EditorView } = await loadCodeEditor()
 *   const view = new EditorView({ doc, parent, extensions: [codeSetup({ path, label, wraps, readOnly }), …] })
 *   changeCode(view, { wraps: false })
 */
import { defaultKeymap } from '@codemirror/commands'
import { highlightSelectionMatches, search, searchKeymap } from '@codemirror/search'
import { Compartment, EditorState, type Extension } from '@codemirror/state'
import { drawSelection, EditorView, keymap, ViewPlugin } from '@codemirror/view'
import { grammarFor } from './grammars.ts'
import { withoutWindowKeys } from './keys.ts'
import { codeLook } from './theme.ts'
import { editorWords } from './words.ts'

export { EditorView }

export interface CodeOptions {
  /** Tells the language. Null: whoever makes the view has colours of their own. */
  path: string | null
  /** For who can't see it. */
  label: string
  wraps: boolean
  readOnly: boolean
}

const parts = {
  path: [new Compartment(), (path: string | null) => (path === null ? [] : coloured(path))],
  label: [new Compartment(), (label: string) => EditorView.contentAttributes.of({ 'aria-label': label })],
  wraps: [new Compartment(), (wraps: boolean) => (wraps ? EditorView.lineWrapping : [])],
  readOnly: [new Compartment(), (readOnly: boolean) => EditorState.readOnly.of(readOnly)],
} as const satisfies { [Name in keyof CodeOptions]: [Compartment, (value: CodeOptions[Name]) => Extension] }

type Part = [Compartment, (value: CodeOptions[keyof CodeOptions]) => Extension]
const partsOf = (options: Partial<CodeOptions>) =>
  (Object.keys(options) as (keyof CodeOptions)[]).map((name) => {
    const [place, make] = parts[name] as Part
    return [place, make(options[name] as never)] as const
  })

export function codeSetup(options: CodeOptions): Extension {
  return [
    codeLook,
    editorWords(),
    EditorState.tabSize.of(4),
    drawSelection(),
    search({ top: true }),
    highlightSelectionMatches(),
    keymap.of(withoutWindowKeys([...searchKeymap, ...defaultKeymap])),
    partsOf(options).map(([place, extension]) => place.of(extension)),
  ]
}

export function changeCode(view: EditorView, options: Partial<CodeOptions>): void {
  view.dispatch({ effects: partsOf(options).map(([place, extension]) => place.reconfigure(extension)) })
}

const language = new Compartment()

/** Colours would make each letter in it wait: the browser lays out such a line as a whole. */
const longestColoured = 20_000

function hasNoLongLine({ doc }: EditorState) {
  for (const { length } of doc.iterLines()) if (length > longestColoured) return false
  return true
}

/** The code is there at once and gets its colours when its grammar has come. */
const coloured = (path: string): Extension => [
  language.of([]),
  ViewPlugin.define((view) => {
    let isGone = false
    grammarFor(path).then((grammar) => {
      if (!isGone && hasNoLongLine(view.state)) view.dispatch({ effects: language.reconfigure(grammar) })
    })
    return {
      destroy() {
        isGone = true
      },
    }
  }),
]
