/*
 * Hands the hook that archives idle conversations to the shell's slot when loaded.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { useIdleArchiver } from '#renderer/shell/slots.ts'
import { useArchiveIdle } from './useArchiveIdle.ts'

fill(useIdleArchiver, useArchiveIdle)
