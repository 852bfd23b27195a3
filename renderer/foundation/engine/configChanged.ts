/** Settings of the Engine have changed: all windows look at them anew. */
import { useEffect, useRef } from 'react'
import type { Off } from '#core/signal.ts'
import { followPref, PREF_PREFIX, writePref } from '#renderer/foundation/kept/prefs.ts'

/** Heard in the window in which something was changed. */
export const CONFIG_CHANGED_EVENT = 'ridavuz:config-changed'
/** What the others hear of. */
export const CONFIG_CHANGED_PREF = `${PREF_PREFIX}config-changed`

export function announceConfigChanged(): void {
  dispatchEvent(new Event(CONFIG_CHANGED_EVENT))
  writePref('config-changed', `${Date.now()}`)
}

/** Of all windows, this one too. */
export const followConfig = (heard: () => void): Off => followPref('config-changed', heard)

/** Reads now, after each change, and whenever the person comes back: they may have edited the settings file elsewhere. */
export function keepConfigRead(read: () => unknown): Off {
  const again = () => void read()
  const off = followConfig(again)
  addEventListener('focus', again)
  again()
  return () => {
    off()
    removeEventListener('focus', again)
  }
}

/** The Engine says when the person has edited their settings file. The first that is heard of it is no change. */
export function useFollowedSettingsFile(version: string | undefined): void {
  const known = useRef(version)
  useEffect(() => {
    if (version === undefined || version === known.current) return
    if (known.current !== undefined) announceConfigChanged()
    known.current = version
  }, [version])
}
