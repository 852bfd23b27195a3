/** What Enter does in the composer, and how that is written on buttons and in hints. */
import type { MidTurnEnter, SendKey } from './preferences.ts'

export interface EnterPress {
  key: string
  shift: boolean
  alt: boolean
  /** Command or Control. */
  mod: boolean
  composing: boolean
}

/** 'send-alt' is the other one of steering and queueing. */
export type EnterAction = 'send' | 'send-alt' | 'newline'

export function enterKeyAction(
  { key, shift, alt, mod, composing }: EnterPress,
  { sendKey, running }: { sendKey: SendKey; running: boolean },
): EnterAction | null {
  if (composing || key !== 'Enter' || alt) return null
  if (sendKey === 'mod-enter') {
    if (!mod) return 'newline'
    return shift && running ? 'send-alt' : 'send'
  }
  if (shift) return 'newline'
  return mod && running ? 'send-alt' : 'send'
}

/** Of a press while a turn runs. */
export const asksToSteer = (action: 'send' | 'send-alt', midTurn: MidTurnEnter): boolean =>
  (action === 'send') === (midTurn === 'steer')

const hints = {
  mac: {
    enter: { primary: '↩', alternate: '⌘↩', alternateInWords: '⌘↵' },
    'mod-enter': { primary: '⌘↩', alternate: '⇧⌘↩', alternateInWords: '⇧⌘↵' },
  },
  other: {
    enter: { primary: '↩', alternate: 'Ctrl+↩', alternateInWords: 'Ctrl+Enter' },
    'mod-enter': { primary: 'Ctrl+↩', alternate: 'Ctrl+Shift+↩', alternateInWords: 'Ctrl+Shift+Enter' },
  },
}

export const sendKeyHints = (sendKey: SendKey, mac: boolean) => hints[mac ? 'mac' : 'other'][sendKey]
