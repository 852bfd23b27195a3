import { type ReactNode, useMemo, useRef } from 'react'
import { useDiffView } from '#renderer/review/diff/useDiffView.ts'
import styles from './profiles.module.css'

interface ProfileChangesProps {
  path: string
  original: string
  modified: string
}

const numbersOf = (text: string) => text.split('\n').map((_, at) => at + 1)
const opening = { hunkEdge: 'first', takesFocus: false } as const
const nothing = () => {}

/** What saving would change. */
export function ProfileChanges({ path, original, modified }: ProfileChangesProps): ReactNode {
  const frame = useRef<HTMLDivElement>(null)
  const docs = useMemo(
    () => ({
      ...{ original, modified, hunks: [] },
      ...{ originalNumbers: numbersOf(original), modifiedNumbers: numbersOf(modified) },
    }),
    [original, modified],
  )
  const view = { docs, path, opening, split: false, wraps: true, ignoreWhitespace: false, controls: null }
  useDiffView(frame, { ...view, onArrive: nothing }, nothing, nothing)
  return <div ref={frame} className={styles.changes} data-profile-review="" />
}
