/*
 * Works out a line-by-line diff of two texts and hands it to the shared diff view. Both texts are
 * split into lines, each distinct line becomes one character, and the character diff is read back
 * as line ranges from which the hunks are built. The component memoizes the result for as long as
 * both texts stay the same, and renders an empty div whose ref goes to the hook.
 */
import { diff } from '@codemirror/merge'
import { type ReactNode, useMemo, useRef } from 'react'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { useDiffView } from '#renderer/review/diff/useDiffView.ts'
import styles from './profiles.module.css'

interface ProfileChangesProps {
  path: string
  original: string
  modified: string
}

function diffOf(original: string, modified: string): DiffDocument {
  const [old, now] = [original.split('\n'), modified.split('\n')]
  // Each line as a letter of its own, for who compares letters.
  const letters = new Map<string, string>()
  const letterOf = (line: string) => {
    // The code is the number of distinct lines met so far: a, b, a become 0, 1, 0. Both texts
    // share the map, so equal lines get equal letters across them.
    if (!letters.has(line)) letters.set(line, String.fromCharCode(letters.size))
    return letters.get(line)!
  }
  // One character stands for one line, so the offsets that come back are line indexes, counted
  // from 0.
  const changes = diff(old.map(letterOf).join(''), now.map(letterOf).join(''))
  // Old a, b, c against new a, c gives fromA 1, toA 2, fromB 1, toB 1: the header is @@ -2,1 +1,0
  // @@ and modifiedLine is 2.
  const hunks = changes.map(({ fromA, toA, fromB, toB }) => {
    const removed = old.slice(fromA, toA).map((line) => `-${line}`)
    const added = now.slice(fromB, toB).map((line) => `+${line}`)
    // Where nothing is left, the line before it.
    const header = `@@ -${fromA + 1},${removed.length} +${added.length ? fromB + 1 : fromB},${added.length} @@`
    return { modifiedLine: fromB + 1, patch: [header, ...removed, ...added].join('\n') }
  })
  const numbers = (lines: readonly string[]) => lines.map((_, at) => at + 1)
  return { original, modified, originalNumbers: numbers(old), modifiedNumbers: numbers(now), hunks }
}

const opening = { hunkEdge: 'first', takesFocus: false } as const
const nothing = () => {}

/** What saving would change. */
export function ProfileChanges({ path, original, modified }: ProfileChangesProps): ReactNode {
  const frame = useRef<HTMLDivElement>(null)
  const docs = useMemo(() => diffOf(original, modified), [original, modified])
  const view = { docs, path, opening, split: false, wraps: true, ignoreWhitespace: false, controls: null }
  useDiffView(frame, { ...view, onArrive: nothing }, nothing, nothing)
  return <div ref={frame} className={styles.changes} data-profile-review="" />
}
