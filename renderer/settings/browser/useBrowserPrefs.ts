import { useEffect, useState } from 'react'
import type { BrowserPrefs } from '#core/records/browser.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'

/** The host keeps them, and tells every window of a change. */
export function useBrowserPrefs() {
  const { api } = useSettingsWindow()
  const host = api.browserPrefs
  const [prefs, setPrefs] = useState<BrowserPrefs | null>(null)
  const [isUnreadable, setUnreadable] = useState(false)
  useEffect(() => {
    let isWanted = true
    const off = host.onChange(setPrefs)
    host.get().then(
      // A change may have come before.
      (read) => isWanted && setPrefs((newer) => newer ?? read),
      () => isWanted && setUnreadable(true),
    )
    return () => {
      isWanted = false
      off()
    }
  }, [host])
  return { host, prefs, setPrefs, isUnreadable: isUnreadable && prefs === null }
}
