/** Going through a review with the keys "[" and "]": change by change, then on to the next file. */
import { chordsOf } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'

export type Step = -1 | 1

const keys = new Map<string, Step>([
  ['[', -1],
  ['Alt+Up', -1],
  [']', 1],
  ['Alt+Down', 1],
])

/** Where one writes, a bracket is one. The diff itself is only read. */
const writing = 'input, select, textarea, [contenteditable="true"]:not([aria-readonly="true"]), .xterm'

export function reviewStepKey(event: KeyboardEvent): Step | null {
  if (event.defaultPrevented || !(event.target instanceof Element)) return null
  const step = chordsOf(event, isMac)
    .map((chord) => keys.get(chord))
    .find(Boolean)
  if (!step || event.target.closest(writing) || isOverlayOpen('[data-drawer]')) return null
  return step
}

export interface StepPlace {
  paths: readonly string[]
  currentPath: string | null
  /** The change that is shown, counted from 1, and how many the file has. */
  currentHunk: number
  totalHunks: number
}

export type NextStep =
  { kind: 'hunk'; hunk: number } | { kind: 'file'; path: string; hunkEdge: 'first' | 'last' } | null

export function nextReviewStep({ paths, currentPath, currentHunk, totalHunks }: StepPlace, step: Step): NextStep {
  const next = Math.min(Math.max(currentHunk, 1), Math.max(totalHunks, 1)) + step
  if (totalHunks > 1 && next >= 1 && next <= totalHunks) return { kind: 'hunk', hunk: next }
  // A single file begins again.
  if (paths.length <= 1) return totalHunks > 1 ? { kind: 'hunk', hunk: next < 1 ? totalHunks : 1 } : null
  const at = currentPath === null ? -1 : paths.indexOf(currentPath)
  const to = at < 0 ? (step > 0 ? 0 : paths.length - 1) : (at + step + paths.length) % paths.length
  return { kind: 'file', path: paths[to]!, hunkEdge: step > 0 ? 'first' : 'last' }
}
