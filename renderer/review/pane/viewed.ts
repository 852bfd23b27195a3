/** Which files the person has seen. A file that has changed since counts as unseen. */
import { systemClock } from '#core/clock.ts'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { changePref, followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { changeSignature, fnvHashValues } from '#renderer/review/changes/signature.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'

/** The signature of each file as it was when it was seen. */
type Marks = Readonly<Record<string, string>>

const Marks = z.record(words, words.catch('')).catch({})

function parseMarks(text: string | null): Marks {
  try {
    return Marks.parse(JSON.parse(text || '{}'))
  } catch {
    return {}
  }
}

const marksText = (marks: Marks) => (Object.keys(marks).length > 0 ? JSON.stringify(marks) : null)

/** What this window has done last, and all marks as it left them. */
interface Press {
  path: string
  left: Marks
  at: number
}

/** Longer than another window takes to hear of a press. */
const unheardMs = 5000

/**
 * Windows write all marks at once, so of two presses at the same moment one is lost. A press changes one file: where more
 * is different after another window's, that one hadn't heard of ours yet, and ours is put back.
 */
export function putBack(text: string | null, { path, left }: Press): string | null {
  const marks = parseMarks(text)
  const different = Object.keys({ ...marks, ...left }).filter((name) => marks[name] !== left[name])
  if (different.length < 2 || !different.includes(path)) return text
  const { [path]: _, ...others } = marks
  return marksText(left[path] === undefined ? others : { ...others, [path]: left[path] })
}

const isText = (_text: string): _text is string => true

export interface Viewed {
  isViewed(file: ReviewFile): boolean
  toggle(file: ReviewFile): void
  count: number
}

/** `review` tells one from another: whose it is, where, and which changes it shows. */
export function useViewed(review: readonly (string | null)[], files: readonly ReviewFile[]): Viewed {
  const key = `review-viewed:${fnvHashValues(review)}` as const
  const [text] = usePref(key, isText, '')
  const marks = useMemo(() => parseMarks(text), [text])
  const signatures = useMemo(() => new Map(files.map((file) => [file, changeSignature(file)])), [files])
  const isViewed = useCallback((file: ReviewFile) => marks[file.path] === signatures.get(file), [marks, signatures])

  const press = useRef<Press | null>(null)
  const toggle = useCallback(
    (file: ReviewFile) => {
      const now = changeSignature(file)
      changePref(key, (text) => {
        const { [file.path]: before, ...others } = parseMarks(text)
        const left = before === now ? others : { ...others, [file.path]: now }
        press.current = { path: file.path, left, at: systemClock.elapsed() }
        return marksText(left)
      })
    },
    [key],
  )
  useEffect(() => {
    press.current = null
    return followPref(key, () => {
      const last = press.current
      const text = readPref(key)
      if (!last || text === marksText(last.left)) return
      press.current = null
      const whole = systemClock.elapsed() - last.at < unheardMs ? putBack(text, last) : text
      if (whole !== text) writePref(key, whole)
    })
  }, [key])
  return useMemo(() => ({ isViewed, toggle, count: files.filter(isViewed).length }), [isViewed, toggle, files])
}

/** The next one to look at: behind the open file, then from the beginning. */
export function nextUnviewedPath(
  files: readonly ReviewFile[],
  path: string | null,
  isViewed: Viewed['isViewed'],
): string | null {
  const at = files.findIndex((file) => file.path === path)
  return [...files.slice(at + 1), ...files.slice(0, Math.max(at, 0))].find((file) => !isViewed(file))?.path ?? null
}
