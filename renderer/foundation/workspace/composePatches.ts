/** Makes one patch of several that changed a file one after the other, without having the file. */
import { type HunkLine, hunkText, isNew, isOld, parseUnifiedHunks, type UnifiedHunk } from './hunks.ts'

export interface ComposedPatch {
  patch: string
  added: number
  removed: number
}

/** What is known of the file: some lines, and between them how many nobody has shown. */
interface Piece extends Pick<HunkLine, 'text' | 'open'> {
  kind: 'unseen' | 'kept' | 'added' | 'removed'
  /** How many lines; one unless they are unseen. */
  count: number
}

const line = (kind: Piece['kind'], { text, open }: Pick<Piece, 'text' | 'open'>): Piece => ({
  kind,
  text,
  open,
  count: 1,
})
const isSame = (a: Piece | undefined, b: Piece | undefined) => a?.text === b?.text && a?.open === b?.open
const unseen = (count: number): Piece => ({ kind: 'unseen', text: '', count })

/** Lines that the file has now. */
const size = ({ kind, count }: Piece) => (kind === 'removed' ? 0 : count)

/** Null when they don't follow from one another. */
export function composePatches(patches: readonly string[]): ComposedPatch | null {
  const first = parseUnifiedHunks(patches[0] ?? '')[0]
  const isNewFile = first?.oldStart === 0 && !first.lines.some(isOld)
  const pieces = isNewFile ? [] : [unseen(Number.POSITIVE_INFINITY)]
  for (const patch of patches) {
    const hunks = parseUnifiedHunks(patch)
    // All of them speak of the file as it was before the patch.
    const places = hunks.map((hunk) => findPlace(pieces, hunk))
    if (hunks.length === 0 || places.includes(null)) return null
    for (const place of places) if (place) applyHunk(pieces, place)
  }
  return writePatch(withoutUndone(pieces))
}

interface Place {
  hunk: UnifiedHunk
  /** The pieces that its old lines are. */
  old: Piece[]
  /** What it follows, where it has no old lines; null is the beginning of the file. */
  after: Piece | null
}

function findPlace(pieces: Piece[], hunk: UnifiedHunk): Place | null {
  const wanted = hunk.lines.filter(isOld)
  if (wanted.length === 0) {
    if (hunk.oldCount > 0) return null
    const end = cutAfter(pieces, hunk.oldStart)
    if (end === null) return null
    return { hunk, old: [], after: pieces.findLast((piece, at) => at < end && size(piece) > 0) ?? null }
  }
  let at = cutAfter(pieces, hunk.oldStart - 1)
  if (at === null) return null
  const old: Piece[] = []
  for (const own of wanted) {
    while (pieces[at] && size(pieces[at]!) === 0) at++
    const piece = pieces[at]
    if (!piece || (piece.kind !== 'unseen' && piece.text !== own.text)) return null
    if (piece.kind === 'unseen') {
      piece.count--
      pieces.splice(at, 0, line('kept', own))
    }
    old.push(pieces[at++]!)
  }
  return { hunk, old, after: null }
}

/** Where the first `lines` lines end, so that a piece ends there too. Null when there are fewer. */
function cutAfter(pieces: Piece[], lines: number): number | null {
  let left = lines
  for (let at = 0; left > 0; at++) {
    const piece = pieces[at]
    if (!piece) return null
    if (size(piece) > left) {
      piece.count -= left
      pieces.splice(at, 0, unseen(left))
    }
    left -= size(pieces[at]!)
    if (left === 0) return at + 1
  }
  return 0
}

function applyHunk(pieces: Piece[], { hunk, old, after }: Place) {
  let at = after ? pieces.indexOf(after) + 1 : old[0] ? pieces.indexOf(old[0]) : 0
  const olds = old.values()
  for (const own of hunk.lines) {
    const { type } = own
    if (type === '+') {
      // What was removed stands before what has come for it.
      while (pieces[at] && size(pieces[at]!) === 0) at++
      pieces.splice(at++, 0, line('added', own))
      continue
    }
    const piece = olds.next().value!
    at = pieces.indexOf(piece, at)
    if (type === '-' && piece.kind === 'added') pieces.splice(at, 1)
    else {
      if (type === '-') piece.kind = 'removed'
      at++
    }
  }
}

/** A line that was removed and then written again, in the same place, is the one that was there. */
function withoutUndone(pieces: readonly Piece[]): Piece[] {
  const result: Piece[] = []
  const removed: Piece[] = []
  const added: Piece[] = []
  function settle() {
    const before: Piece[] = []
    const after: Piece[] = []
    while (removed[0] && isSame(removed[0], added[0])) {
      before.push(line('kept', removed.shift()!))
      added.shift()
    }
    while (removed.length > 0 && isSame(removed.at(-1), added.at(-1))) {
      after.unshift(line('kept', removed.pop()!))
      added.pop()
    }
    result.push(...before, ...removed.splice(0), ...added.splice(0), ...after)
  }
  for (const piece of pieces) {
    if (piece.kind === 'removed') removed.push(piece)
    else if (piece.kind === 'added') added.push(piece)
    else if (piece.count > 0) {
      settle()
      result.push(piece)
    }
  }
  settle()
  return result
}

const signs = { kept: ' ', added: '+', removed: '-' } as const
const around = 3

/** A line with how many the old and the new file have before it. */
type Row = HunkLine & { old: number; new: number }

function writePatch(pieces: readonly Piece[]): ComposedPatch {
  /** What lies between lines that nobody has shown. */
  const parts: Row[][] = [[]]
  const seen = { old: 0, new: 0 }
  for (const { kind, text, open, count } of pieces) {
    if (kind === 'unseen' && count > 0) parts.push([])
    if (kind !== 'unseen') parts.at(-1)!.push({ type: signs[kind], text, open, ...seen })
    if (kind !== 'added') seen.old += count
    if (kind !== 'removed') seen.new += count
  }
  const rows = parts.flat()
  return {
    patch: parts.flatMap(hunksOf).map(writeHunk).join('\n'),
    added: rows.filter(({ type }) => type === '+').length,
    removed: rows.filter(({ type }) => type === '-').length,
  }
}

/** The changes with the lines around them; those that touch are one. */
function hunksOf(rows: readonly Row[]): Row[][] {
  const hunks: { from: number; to: number }[] = []
  for (const [at, { type }] of rows.entries()) {
    if (type === ' ') continue
    const last = hunks.at(-1)
    if (last && at - around <= last.to) last.to = at + around + 1
    else hunks.push({ from: Math.max(0, at - around), to: at + around + 1 })
  }
  return hunks.map(({ from, to }) => rows.slice(from, to))
}

function writeHunk(lines: Row[]): string {
  const range = (side: 'old' | 'new', isOfSide: (row: Row) => boolean) => {
    const own = lines.filter(isOfSide)
    return `${own[0] ? own[0][side] + 1 : lines[0]![side]},${own.length}`
  }
  return hunkText({ header: `@@ -${range('old', isOld)} +${range('new', isNew)} @@`, lines })
}
