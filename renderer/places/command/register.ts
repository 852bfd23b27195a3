/*
 * Importing this module is enough to register the command action.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { commandPlaceActions } from './actions.ts'

addActions(commandPlaceActions)
