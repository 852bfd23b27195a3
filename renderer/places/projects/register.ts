/*
 * Importing this module is enough to register the project actions.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { projectActions } from './actions.ts'

addActions(projectActions)
