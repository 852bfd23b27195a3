/*
 * Lets showTextSearch open the search in the files pane.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { showTextSearch } from '#renderer/shell/actions/slots.ts'
import { openFilesSearch } from '#renderer/shell/stores/workPane.ts'

fill(showTextSearch, openFilesSearch)
