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
  path: string | null
  /** The change that is shown, counted from 1, and how many the file has. */
  hunk: number
  hunks: number
}

export type NextStep = { kind: 'hunk'; hunk: number } | { kind: 'file'; path: string; edge: 'first' | 'last' } | null

export function nextReviewStep({ paths, path, hunk, hunks }: StepPlace, step: Step): NextStep {
  const next = Math.min(Math.max(hunk, 1), Math.max(hunks, 1)) + step
  if (hunks > 1 && next >= 1 && next <= hunks) return { kind: 'hunk', hunk: next }
  // A single file begins again.
  if (paths.length <= 1) return hunks > 1 ? { kind: 'hunk', hunk: next < 1 ? hunks : 1 } : null
  const at = path === null ? -1 : paths.indexOf(path)
  const to = at < 0 ? (step > 0 ? 0 : paths.length - 1) : (at + step + paths.length) % paths.length
  return { kind: 'file', path: paths[to]!, edge: step > 0 ? 'first' : 'last' }
}
