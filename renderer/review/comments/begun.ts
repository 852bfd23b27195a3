/**
 * Comments that are being written, one for each file. They lie beside the conversation's draft in the page database: looking
 * elsewhere meanwhile is no reason to lose one.
 */
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { lenient } from '#core/records/open.ts'
import { firstLineOf } from '#renderer/composer/sending/takeBack.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { joinLines } from '#renderer/foundation/kept/draftRecord.ts'
import { mergeTexts } from '#renderer/foundation/kept/mergeTexts.ts'
import { keep } from '#renderer/foundation/kept/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { LineComment } from './types.ts'

const Saved = lenient(LineComment)

interface Begun {
  comments: readonly LineComment[]
}

/**
 * Two missing comments count as the same. Snippet and surroundings are left out, so a difference
 * in those alone is no change.
 */
const isSame = (one: LineComment | undefined, other: LineComment | undefined) =>
  one?.text === other?.text && one?.startLine === other?.startLine && one?.endLine === other?.endLine

const codec: Codec<Begun, LineComment[]> = {
  parse: (value) => Saved.safeParse(value).data ?? null,
  // An empty list is encoded as null, not as an empty array.
  encode: ({ comments }) => (comments.length > 0 ? [...comments] : null),
  /** Of each file what another window has made of it, with what was written here meanwhile. */
  restore({ comments }, saved, before) {
    const of = (all: readonly LineComment[] | null, path: string) => all?.find((comment) => comment.path === path)
    const paths = new Set([...comments, ...(saved ?? [])].map(({ path }) => path))
    const merged = [...paths].flatMap((path) => {
      const [here, there, old] = [of(comments, path), of(saved, path), of(before, path)]
      // Untouched here since `before`, so the saved state wins, even where it has none: a comment
      // removed in another window goes here too.
      if (isSame(here, old)) return there ?? []
      // Changed here. If both have one, the lines are those from here and the texts are merged
      // over the old one. If it is gone there, this one stays; if it was removed here, it stays
      // removed, whatever was written there.
      return here && there ? { ...here, text: mergeTexts(here.text, there.text, old?.text ?? '') } : (here ?? [])
    })
    return { comments: merged }
  },
  // Compares the arrays themselves, so a change must set a new array; altering the old one in
  // place would go unnoticed.
  changed: (next, previous) => next.comments !== previous.comments,
}

const stores = new Map<string, StoreApi<Begun>>()

/** `scope` is the `draftScope` of person and conversation. */
function begunComments(scope: string): StoreApi<Begun> {
  // One store for each scope, bound to its record once. Every caller has to get this same one, or
  // they would write past each other.
  let store = stores.get(scope)
  if (!store) {
    store = createStore<Begun>(() => ({ comments: [] }))
    stores.set(scope, store)
    keep(store, `draft:${scope}:begun-comments`, codec)
  }
  return store
}

/**
 * Stays empty and is bound to no record. It gives `useBegunComment` a store to subscribe to
 * without a scope, as a hook can't be skipped.
 */
const none = createStore<Begun>(() => ({ comments: [] }))

export const useBegunComments = (scope: string): readonly LineComment[] =>
  useStore(begunComments(scope), ({ comments }) => comments)

export const useBegunComment = (scope: string | null, path: string): LineComment | null =>
  useStore(
    scope === null ? none : begunComments(scope),
    ({ comments }) => comments.find((comment) => comment.path === path) ?? null,
  )

/**
 * Replaces the file's comment, which keeps it at one for each path; null only removes.
 */
export const keepBegunComment = (scope: string, path: string, comment: LineComment | null): void =>
  begunComments(scope).setState(({ comments }) => ({
    comments: [...comments.filter((other) => other.path !== path), ...(comment ? [comment] : [])],
  }))

/** For who doesn't want it any more, or has only pressed the wrong key. */
export function dropBegunComment(scope: string, path: string): void {
  const of = () =>
    begunComments(scope)
      .getState()
      .comments.find((comment) => comment.path === path)
  // Must be read before the removal. The undo calls `of` again, because a new comment may have
  // been begun on the file by then: its text is joined after the old one, at the old lines.
  const dropped = of()
  keepBegunComment(scope, path, null)
  if (!dropped?.text.trim()) return
  showUndoToast(pageToasts, translate('queue.removed', { text: firstLineOf(dropped.text) }), () => {
    const text = joinLines(dropped.text, of()?.text ?? '')
    keepBegunComment(scope, path, { ...dropped, text })
  })
}
