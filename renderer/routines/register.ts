/*
 * Importing this module is what puts routines into the shell: it exports nothing, and its last
 * statements add the actions and fill two slots. The page and the dialogs come through dynamic
 * imports, so registering does not load them.
 */
import { createElement, type ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { RoutineDialogsSlot, RoutinesSlot } from '#renderer/shell/slots.ts'
import { useRoutineHistory } from '#renderer/shell/stores/routineHistory.ts'
import { type RoutinesAsk, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { routinesActions } from './actions.ts'

const Dialogs = lazyPart(async () => (await import('./dialogs/Dialogs.tsx')).Dialogs)

/**
 * `new` and `edit` are left out because RoutinesView draws those as a form in the page; listed
 * here, they would bring up the dialogs as well.
 */
const dialogs: ReadonlySet<RoutinesAsk['kind']> = new Set(['check_in', 'delete', 'limit'])

/** Fetched when the first is asked for. */
function LateDialogs(): ReactNode {
  const isAsked = useRoutinesOverlay(({ ask }) => ask !== null && dialogs.has(ask.kind))
  // The history has a store of its own, so it can call for the dialogs while nothing is asked.
  const showsHistory = useRoutineHistory((routine) => routine !== null)
  return isAsked || showsHistory ? createElement(Dialogs) : null
}

addActions(routinesActions)
fill(RoutineDialogsSlot, LateDialogs)
fill(
  RoutinesSlot,
  lazyPart(async () => (await import('./page/RoutinesView.tsx')).RoutinesView),
)
