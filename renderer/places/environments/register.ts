/*
 * Adds the environment actions to the shell and fills the sheet's slot, simply by being imported.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { EnvironmentsSheetSlot } from '#renderer/shell/slots.ts'
import { environmentActions } from './actions.ts'
import { OpenSheet } from './OpenSheet.tsx'

addActions(environmentActions)
fill(EnvironmentsSheetSlot, OpenSheet)
