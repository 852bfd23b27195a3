/*
 * Reads one media item on request and reports the progress as a single state. Calling load starts
 * a read and stores in the end ref how to abort it and release its object URL. The next load and
 * the unmount both run that function, so a component has no more than one live read or address.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { isTooLong, MediaError, readMediaBytes } from './readMedia.ts'
import type { MediaRef } from './refs.ts'

export type MediaState =
  | { step: 'idle' | 'loading' }
  | { step: 'shown'; kind: 'image' | 'audio' | 'video'; src: string }
  | { step: 'failed'; why: TextKey; canTryAgain: boolean }

const failed = (why: TextKey, canTryAgain = false): MediaState => ({ step: 'failed', why, canTryAgain })

/** A picture, sound or film from the Engine, read when somebody wants it. What it is of never changes. */
export function useMedia(thread: string, turn: string, ref: MediaRef) {
  const api = useHost(({ api }) => api)
  // Keeps the arguments of the first render, so a new ref object from the caller does not give
  // load a new identity.
  const [source] = useState({ thread, turn, ref })
  const [state, setState] = useState<MediaState>(() =>
    isTooLong(ref) ? failed('media.preview_limit') : { step: 'idle' },
  )
  /** Ends what is read or shown. */
  const end = useRef(() => {})

  const load = useCallback(() => {
    end.current()
    const reading = new AbortController()
    let address = ''
    end.current = () => {
      reading.abort()
      URL.revokeObjectURL(address)
    }
    setState({ step: 'loading' })
    readMediaBytes(api, source.thread, source.turn, source.ref, reading.signal).then(
      (media) => {
        // A read that was replaced or unmounted must not set state, nor create an address that
        // nothing would revoke.
        if (reading.signal.aborted) return
        if (media.kind !== 'image') address = URL.createObjectURL(media.blob)
        setState({ step: 'shown', kind: media.kind, src: media.kind === 'image' ? media.src : address })
      },
      (error: unknown) => {
        if (reading.signal.aborted) return
        setState(error instanceof MediaError ? failed(error.label) : failed('media.unavailable', true))
      },
    )
  }, [api, source])

  const refuse = useCallback((why: TextKey) => setState(failed(why)), [])
  useEffect(() => () => end.current(), [])
  return { state, load, refuse }
}
