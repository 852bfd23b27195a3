/*
 * Puts the shell's own functions into slots that the foundation declares, so code there can close,
 * open or reveal things without importing the shell. It exports nothing: importing it once does
 * the work.
 */
import { fill } from '#renderer/foundation/slots.ts'
import * as foundation from '#renderer/foundation/slots.ts'
import { useCenterCovered } from './stores/center.ts'
import { closeCustomize, openCustomize } from './stores/customize.ts'
import { useLink } from './stores/link.ts'
import { closePlace } from './stores/place.ts'
import { revealNeed } from './stores/reveal.ts'
import { closeRoutines } from './stores/routines.ts'
import { closeVuzezAbout, closeVuzezFullView, closeVuzezSheet, useVuzezView } from './stores/vuzezView.ts'
import { openWorkPane } from './stores/workPane.ts'

fill(foundation.closePlace, closePlace)
fill(foundation.closeRoutines, closeRoutines)
fill(foundation.openCustomize, (page) => openCustomize(page))
fill(foundation.closeCustomize, closeCustomize)
fill(foundation.closeVuzezFullView, closeVuzezFullView)
fill(foundation.closeVuzezSheet, closeVuzezSheet)
fill(foundation.closeVuzezAbout, closeVuzezAbout)
fill(foundation.revealNeed, revealNeed)
fill(foundation.openWorkPane, openWorkPane)
// Covered means that something else takes the conversation's place: the center, the full view, or
// a link that is being sought or is wrong.
fill(foundation.useConversationCovered, function useConversationCovered() {
  const isFull = useVuzezView(({ full }) => full)
  const isReplaced = useLink(({ sought, isWrong }) => sought !== null || isWrong)
  // The hook stands first in this expression on purpose. After an || it would be skipped whenever
  // the left side is true, and React needs the same hooks in each render.
  return useCenterCovered() || isFull || isReplaced
})
