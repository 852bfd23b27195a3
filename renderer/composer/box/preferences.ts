/** Which key sends, and what it does while a turn runs. */
import { useSyncExternalStore } from 'react'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

export type SendKey = 'enter' | 'mod-enter'
export type MidTurnEnter = 'steer' | 'queue'

/**
 * Anything but 'mod-enter', a missing or unknown value included, reads as 'enter'.
 */
export const readSendKey = (): SendKey => (readPref('send-key') === 'mod-enter' ? 'mod-enter' : 'enter')
/**
 * The default is written as null: 'enter' goes in as null and comes back as 'enter'.
 */
export const setSendKey = (key: SendKey): void => writePref('send-key', key === 'enter' ? null : key)
/**
 * Stands outside the hook so that React gets the same function at each drawing; a new one would
 * make it subscribe again.
 */
const followSendKey = (heard: () => void) => followPref('send-key', heard)
export const useSendKey = (): SendKey => useSyncExternalStore(followSendKey, readSendKey)

export const readMidTurnEnter = (): MidTurnEnter => (readPref('mid-turn-enter') === 'queue' ? 'queue' : 'steer')
/**
 * 'steer' is the default here, so it is the one written as null.
 */
export const setMidTurnEnter = (does: MidTurnEnter): void => writePref('mid-turn-enter', does === 'steer' ? null : does)
const followMidTurnEnter = (heard: () => void) => followPref('mid-turn-enter', heard)
export const useMidTurnEnter = (): MidTurnEnter => useSyncExternalStore(followMidTurnEnter, readMidTurnEnter)
