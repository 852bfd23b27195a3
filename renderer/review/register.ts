/*
 * Importing this is enough to register the review's actions.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { reviewActions } from './actions.ts'

addActions(reviewActions)
