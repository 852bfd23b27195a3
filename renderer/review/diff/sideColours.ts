/**
 * Colours for lines of two files that stand between each other. Read as one text they would spoil each other: a comment that
 * was opened on a removed line would never end. So each file is read by itself.
 */
import { ensureSyntaxTree } from '@codemirror/language'
import { EditorState, type Extension, Text } from '@codemirror/state'
import { highlightTree } from '@lezer/highlight'
import { codeInks } from '#renderer/content/editor/theme.ts'
import type { DiffRow } from './rows.ts'

/** A part of a line, counted from its beginning, and the class that colours it. */
export interface Ink {
  from: number
  to: number
  ink: string
}

type Side = 'original' | 'modified'

export interface SideColours {
  /** The colours of neighbouring rows; null when reading so far takes longer than the page may wait. */
  of(rows: readonly DiffRow[]): ((row: DiffRow) => readonly Ink[]) | null
}

const longestTurn = 8

const sideOf = ({ modified }: DiffRow): Side => (modified === null ? 'original' : 'modified')

export function sideColours(original: string, modified: string, grammar: Extension): SideColours {
  const states = {
    original: EditorState.create({ doc: Text.of(original.split('\n')), extensions: grammar }),
    modified: EditorState.create({ doc: Text.of(modified.split('\n')), extensions: grammar }),
  }

  /** In each file the rows follow one another, whatever stands between them on the screen. */
  function read(side: Side, numbers: readonly number[]): Map<number, Ink[]> | null {
    const inks = new Map<number, Ink[]>()
    const { doc } = states[side]
    if (numbers.length === 0) return inks
    const from = doc.line(numbers[0]!).from
    const end = doc.line(numbers.at(-1)!).to
    const tree = ensureSyntaxTree(states[side], end, longestTurn)
    if (!tree) return null
    let line = doc.line(numbers[0]!)
    const put = (start: number, to: number, ink: string) => {
      for (let at = start; at < to; at = line.to + 1) {
        if (at > line.to) line = doc.lineAt(at)
        const known = inks.get(line.number) ?? []
        inks.set(line.number, known)
        known.push({ from: at - line.from, to: Math.min(to, line.to) - line.from, ink })
      }
    }
    highlightTree(tree, codeInks, put, from, end)
    return inks
  }

  return {
    of(rows) {
      const numbersOf = (side: Side) => rows.filter((row) => sideOf(row) === side).map((row) => row[side]!)
      const old = read('original', numbersOf('original'))
      const now = read('modified', numbersOf('modified'))
      if (!old || !now) return null
      const inks = { original: old, modified: now }
      return (row) => inks[sideOf(row)].get(row[sideOf(row)]!) ?? []
    },
  }
}
