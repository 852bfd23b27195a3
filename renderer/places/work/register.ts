/*
 * Importing this module is enough to add the work actions to the registry.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { workPlaceActions } from './actions.ts'

addActions(workPlaceActions)
