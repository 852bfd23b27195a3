/*
 * Importing this puts modeChangeRefusal into the modeRefusalCodeText slot.
 */
import { fill, modeRefusalCodeText } from '#renderer/foundation/slots.ts'
import { modeChangeRefusal } from './texts.ts'

fill(modeRefusalCodeText, modeChangeRefusal)
