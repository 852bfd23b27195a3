/*
 * Adds the two rewind actions to the registry as soon as it is imported.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { readReceipt, rewind } from './actions.ts'

addActions([rewind, readReceipt])
