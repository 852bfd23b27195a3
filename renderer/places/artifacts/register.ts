/*
 * Adds `artifactActions` to the shell's registry as a side effect of being imported.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { artifactActions } from './actions.ts'

addActions(artifactActions)
