/*
 * Draws the small mark that shows which group a piece of work belongs to, and gives the group's
 * name. The group picks a glyph, which also depends on whether the mark stands in a heading or in
 * a list, and `stateOfGroup` turns the same group into the state set on the wrapping span. With a
 * word the span is an image with that label, and without one it is hidden from screen readers.
 */
import type { ReactNode } from 'react'
import { stateOfGroup, type WorkBoardGroup } from '#renderer/foundation/fleet/work.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CircleIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from './work.module.css'

/**
 * `satisfies` makes a new group without a word a type error, while `as const` keeps the exact
 * keys.
 */
const words = {
  needs_you: 'state.needs_you',
  working: 'work.group.working',
  ready: 'state.ready',
  failed: 'state.blocked',
  idle: 'state.idle',
} as const satisfies Record<WorkBoardGroup, TextKey>

export const workGroupLabel = (group: WorkBoardGroup): string => translate(words[group])

function glyphOf(group: WorkBoardGroup, isHeading: boolean): ReactNode {
  // One lantern is lit where the answer is given. In a list a plain dot will do.
  if (group === 'needs_you') return <i className={styles.dot} />
  // In a list this gives `false`, which React draws as nothing, but the span around it is still
  // there.
  if (group === 'idle') return isHeading && <CircleIcon size={10} />
  // Outside a heading, working falls through to the state glyph below, as ready and failed do.
  if (group === 'working' && isHeading) return <MoreIcon size={12} />
  return <StateGlyph state={stateOfGroup[group]} size={12} />
}

interface GroupMarkProps {
  group: WorkBoardGroup
  /** Where no word stands beside it. */
  word?: string | undefined
  heading?: boolean
}

/** Stands in the gutter. */
export const GroupMark = ({ group, word, heading = false }: GroupMarkProps): ReactNode => (
  <span
    {...(word ? { role: 'img', 'aria-label': word } : { 'aria-hidden': true })}
    className={styles.mark}
    data-state={stateOfGroup[group]}
  >
    {glyphOf(group, heading)}
  </span>
)
