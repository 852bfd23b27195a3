/*
 * Adds the pull request page's actions to the shell's registry when it is imported.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { pullsActions } from './actions.ts'

addActions(pullsActions)
