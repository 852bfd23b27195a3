/** What can be done with a line of code, and with the one under the cursor. */
import { chordBinding } from '#core/keys/chords.ts'
import { copyWithNotice } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { provenanceSpot } from './provenanceSpot.ts'
import { openReviewFeedback } from './feedback/request.ts'
import { askFileHistory, askLineOrigin } from './provenance/asked.ts'

/**
 * Shared by all actions on code. They act on the piece of code they are called on, which the
 * palette couldn't give them.
 */
const onCode = { on: ['code'], palette: false } as const
const copying = { ...onCode, group: 38, parent: 'copy' } as const

const code: Action<'code'>[] = [
  {
    ...onCode,
    id: 'code.copy',
    label: 'action.copy',
    menuKeys: chordBinding('Mod+C'),
    group: 29,
    // Without selected text there is nothing to copy, so the action isn't offered.
    when: (_, { selection }) => selection !== '',
    run: (context, { selection }) => copyWithNotice(context, selection),
  },
  {
    ...onCode,
    id: 'code.who_wrote',
    label: 'provenance.who_wrote',
    letter: 'W',
    group: 30,
    when: (_, { local, line }) => local && line !== null,
    // `line!` holds because `when` has ruled out null. Line numbers can be 0 or more for this
    // check, as it asks for null and not for a falsy value.
    run: (_, { path, line, text }) => askLineOrigin({ path, line: line!, text }),
  },
  {
    ...onCode,
    id: 'code.file_history',
    label: 'provenance.file_history',
    letter: 'H',
    group: 30,
    when: (_, { local }) => local,
    run: (_, { path }) => askFileHistory(path),
  },
  {
    ...onCode,
    id: 'code.comment',
    label: 'review.feedback.action',
    letter: 'M',
    group: 30,
    // Either a line or selected text is enough to comment on, but there must be a conversation to
    // take the comment.
    when: ({ conversation }, { line, selection }) => conversation !== null && (line !== null || selection !== ''),
    run({ openPane }, { path, line, text, selection }) {
      // The review pane is opened first, and then the feedback is asked for with the place it is
      // about.
      openWorkPane(openPane, 'review')
      openReviewFeedback({ path, line, text, selection })
    },
  },
  {
    ...copying,
    id: 'code.copy_patch',
    label: 'review.patch',
    letter: 'P',
    when: (_, { patch }) => patch !== null,
    // `when` has made sure there is a patch, hence the `!`.
    run: (context, { patch }) => copyWithNotice(context, patch!),
  },
  {
    ...copying,
    id: 'code.copy_path',
    label: 'copy.path',
    menuKeys: chordBinding('Alt+Mod+C'),
    run: (context, { path }) => copyWithNotice(context, path),
  },
]

/**
 * Asks anew at each call, since the spot moves with the cursor.
 */
const hasSpot = () => provenanceSpot() !== null

/**
 * The same questions for the app as a whole. No line is handed to these, so they take the spot
 * under the cursor and aren't offered while there is none.
 */
const review: Action<'app'>[] = [
  {
    id: 'review.who_wrote',
    on: ['app'],
    label: 'provenance.who_wrote_line',
    group: 2,
    when: hasSpot,
    // The spot is read again here and not kept from `when`, so the answer is about where the
    // cursor is now. The `!` relies on `when` having found one.
    run: () => askLineOrigin(provenanceSpot()!),
  },
  {
    id: 'review.file_history',
    on: ['app'],
    label: 'provenance.file_history',
    group: 2,
    when: hasSpot,
    run: () => askFileHistory(provenanceSpot()!.path),
  },
  {
    id: 'review.comment',
    on: ['app'],
    label: 'review.feedback.palette',
    group: 2,
    // Needs both a conversation and a spot, as the feedback belongs to the one and points at the
    // other.
    when: ({ conversation }) => conversation !== null && hasSpot(),
    run({ openPane }) {
      const spot = provenanceSpot()!
      openWorkPane(openPane, 'review')
      // There is no selection to pass on from here, so the empty text is given and the comment
      // rests on the spot alone.
      openReviewFeedback({ ...spot, selection: '' })
    },
  },
]

/**
 * One list for both kinds. The `on` of each action tells whether it belongs to a piece of code or
 * to the app.
 */
export const reviewActions = [...code, ...review]
