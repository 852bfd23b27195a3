/*
 * Ties a key chord to the settings' search field for as long as the component that uses the hook
 * is mounted. The chord is exported too, so the field can show the same keys it listens to.
 */
import { type RefObject, useEffect } from 'react'
import { chordBinding } from '#core/keys/chords.ts'
import { keyEventMatches } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'

/** Leads to the search field from anywhere in the settings. */
export const FIND = chordBinding('Mod+F')

export const useFindKey = (field: RefObject<HTMLInputElement | null>): void =>
  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        if (!keyEventMatches(FIND, event, isMac)) return
        // Keeps the browser's own search from opening on the same keys.
        event.preventDefault()
        // Selects the earlier query, so typing replaces it. Without a field on the page nothing
        // happens.
        field.current?.select()
      }),
    [field],
  )
