/*
 * Importing this module adds the placement commands to the action registry.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { placementActions } from './actions.ts'

addActions(placementActions)
