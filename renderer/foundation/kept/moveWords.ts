/** How words that were written in one place get to where their writer is now. */
import { type ComposerProblem, type Draft, isEmptyDraft } from './draft.ts'
import { composerStore, flushDraft, holdDraft, isSendingDraft, rewritten, takeOutSent, written } from './drafts.ts'
import { joinSignedOut } from './draftRecord.ts'
import { mergeTexts } from './mergeTexts.ts'
import { readRecord } from './records.ts'

export interface Move {
  from: string
  to: string
  /** What of them belongs where it is. */
  stays?: Draft | null
  /** Asked at the last moment. Without it they go wherever nothing prevents it. */
  isWanted?(there: Draft): boolean
  joinTexts(there: string, moved: string): string
  /** What went wrong with them. */
  problem?: ComposerProblem | null
}

/** One after the other: two at once would bring the same words twice. */
let last: Promise<unknown> = Promise.resolve()

/** Empties the one draft only once its words are safe in the other. Answers whether nothing is left to be moved. */
export function moveWords(move: Move): Promise<boolean> {
  const done = last.then(async () => {
    const holds = [holdDraft(move.from), holdDraft(move.to)]
    const isMoved = await moveNow(move)
    for (const letGo of holds) letGo()
    return isMoved
  })
  last = done.catch(() => {})
  return done
}

function without({ text, items }: Draft, stays: Draft): Draft {
  return {
    text: mergeTexts(text, '', stays.text).trimStart(),
    items: items.filter(({ id }) => !stays.items.some((item) => item.id === id)),
  }
}

async function moveNow({ from, to, stays, isWanted, joinTexts, problem }: Move): Promise<boolean> {
  const areRead = await Promise.all([flushDraft(from), flushDraft(to)])
  const [source, target] = [composerStore(from), composerStore(to)]
  if (!areRead.every(Boolean) || isSendingDraft(source.getState()) || source.getState().preparing) return false
  const all = written(source.getState())
  const moved = stays ? without(all, stays) : all
  if (isEmptyDraft(moved)) return true
  const there = written(target.getState())
  if (isWanted && !isWanted(there)) return false

  // A message that has come back and what was written since are one from now on. Elsewhere it goes under another key.
  const { text, items } = moved
  source.setState(rewritten(source.getState(), { text: all.text, items: all.items }))
  const more = items.filter(({ id }) => !there.items.some((item) => item.id === id))
  const joined = { text: joinTexts(there.text, text), items: more.length > 0 ? [...there.items, ...more] : there.items }
  const signedOut = joinSignedOut(target.getState().signedOut, source.getState().signedOut)
  target.setState({ ...rewritten(target.getState(), joined), signedOut, ...(problem && { problem }) })
  if (!(await flushDraft(to))) return false
  if (!stays) takeOutSent(source, { text, items })
  // Whoever has written on meanwhile keeps all of it.
  else if (written(source.getState()).text === all.text) source.setState(rewritten(source.getState(), stays))
  source.setState({ problem: null })
  return flushDraft(from)
}

/** Whether something was written there before this moment. */
export async function wasWrittenIn(scope: string): Promise<boolean> {
  const isFilled = !isEmptyDraft(written(composerStore(scope).getState()))
  const record = await readRecord(`draft:${scope}`).catch(() => null)
  return isFilled || record !== undefined
}

/** Waits until no message leaves there and no file is being read. Answers whether one did, and why it still is there. */
export function restOf(scope: string): Promise<{ wasSent: boolean; problem: ComposerProblem | null }> {
  const draft = composerStore(scope)
  const wasSent = isSendingDraft(draft.getState())
  return new Promise((done) => {
    function look() {
      const state = draft.getState()
      const { preparing, problem } = state
      if (isSendingDraft(state) || preparing) return
      stop()
      done({ wasSent, problem })
    }
    const stop = draft.subscribe(look)
    look()
  })
}
