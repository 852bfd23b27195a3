/*
 * Importing this puts the retry menu into the transcript's slot.
 */
import { fill } from '#renderer/foundation/slots.ts'
import * as transcript from '#renderer/transcript/slots.ts'
import { RetryWithModelMenu } from './RetryWithModelMenu.tsx'

fill(transcript.RetryWithModelMenu, RetryWithModelMenu)
