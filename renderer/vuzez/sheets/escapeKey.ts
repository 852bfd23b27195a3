/*
 * Formats the Escape chord once, at import, for the platform.
 */
import { chordBinding, formatKeyBinding } from '#core/keys/chords.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'

export const ESCAPE_KEY = formatKeyBinding(chordBinding('Escape'), isMac)
