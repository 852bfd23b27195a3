/*
 * Makes the file commands known to the action registry, merely by being imported.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { openFolder, saveCopy, saveToComputer } from './commands.ts'

addActions([openFolder, saveCopy, saveToComputer])
