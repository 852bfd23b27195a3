/*
 * Importing this module puts the page's one name and colour store behind the foundation's slots
 * and adds the Vuzez commands to the action registry; it exports nothing.
 */
import * as foundation from '#renderer/foundation/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { vuzezCommands } from './commands.ts'
import * as settings from './nameAndColour.ts'

fill(foundation.currentVuzezName, settings.currentVuzezName)
fill(foundation.loadLocalVuzezSettings, settings.loadLocalVuzezSettings)
fill(foundation.syncVuzezSettings, settings.syncVuzezSettings)
fill(foundation.subscribeVuzezSettings, settings.subscribeVuzezSettings)
addActions(vuzezCommands)
