/** One picture, sound or film: it keeps its place from the start, and comes when it is seen or asked for. */
import { type ReactNode, useEffect, useRef } from 'react'
import type { HostState } from '#core/records/hostState.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FileImageIcon, PlayIcon, VoiceIcon } from '#renderer/kit/icons/icons.ts'
import { ClipMedia, ImageThumbnail } from '#renderer/shell/pieces/media.tsx'
import styles from './media.module.css'
import { mostBytesOf } from './readMedia.ts'
import type { MediaRef } from './refs.ts'
import { useMedia } from './useMedia.ts'

export interface MediaPreviewProps {
  thread: string
  turn: string
  source: MediaRef
  name: string
}

/** What a preview is of. With another one, it begins anew. */
export const mediaPreviewKey = (
  { account, workspace, engine }: HostState,
  thread: string,
  turn: string,
  ref: MediaRef,
): string => JSON.stringify([account.person?.id, workspace, engine.source, engine.commit, thread, turn, ref])

/**
 * Whatever is neither picture nor film counts as sound.
 */
const iconOf = (mime: string) =>
  mime.startsWith('image/') ? FileImageIcon : mime.startsWith('video/') ? PlayIcon : VoiceIcon

/**
 * useMedia holds the step, and draw turns it into a button, a status or the medium itself. The
 * outer span stays mounted through all steps, so the observer and the focus have one lasting
 * element to hold on to.
 */
export function MediaPreview({ thread, turn, source, name }: MediaPreviewProps): ReactNode {
  useLocale()
  const { id, path, mime } = source
  const { state, load, refuse } = useMedia(thread, turn, source)
  const place = useRef<HTMLSpanElement>(null)
  const isImage = mime.startsWith('image/')
  // Only a picture with an artifact's id loads unasked. A file of the folder has no id and waits
  // for its button, as sounds and films do. A failed picture isn't idle any more, so scrolling
  // past it doesn't start another attempt.
  const comesByItself = isImage && id !== undefined && state.step === 'idle'

  // As soon as the step leaves idle, comesByItself turns false and the cleanup disconnects the
  // observer.
  useEffect(() => {
    if (!comesByItself || !place.current) return
    // One callback can carry several entries for the same element, from leaving and entering in
    // turn, so any of them that intersects is enough.
    const observer = new IntersectionObserver((seen) => {
      if (seen.some(({ isIntersecting }) => isIntersecting)) load()
    })
    observer.observe(place.current)
    return () => observer.disconnect()
  }, [comesByItself, load])

  /** The button goes; whoever has pressed it by keyboard stays here. */
  const ask = () => {
    // Focus moves before load takes the pressed button out of the page, since the browser would
    // otherwise drop it to the body. Without preventScroll the page could jump.
    place.current?.focus({ preventScroll: true })
    load()
  }

  function draw(): ReactNode {
    const Icon = iconOf(mime)
    switch (state.step) {
      // With an id, the preview is of a recorded version. Without one, the label says that it is
      // the current file, which may differ from what the turn saw.
      case 'idle':
        return (
          <Button icon={<Icon />} onClick={ask} {...(isImage && { variant: 'ghost' })}>
            {translate(id ? 'media.preview' : 'media.preview_current', { name })}
          </Button>
        )
      case 'loading':
        return (
          <span role="status" aria-busy>
            {translate('common.pair', { a: name, b: translate('composer.menu_loading') })}
          </span>
        )
      case 'failed': {
        // The limit in MiB, for texts that name it: 16,777,216 bytes of a clip become 16.
        const size = formatNumber(mostBytesOf(source) / 1024 ** 2)
        // The path of a tool's picture is only its id with an ending, so the name stands there.
        // For other files the path also tells the folder.
        const what = id?.startsWith('art_image_') ? name : path
        return (
          <>
            <span role="status">{translate('common.pair', { a: what, b: translate(state.why, { size }) })}</span>
            {state.canTryAgain && (
              <Button variant="ghost" data-size="compact" onClick={ask}>
                {translate('action.try_again')}
              </Button>
            )}
          </>
        )
      }
      // What is left is the loaded state. A clip can pass the check of its first bytes and still
      // fail in the player; onError then replaces it with words.
      default:
        if (state.kind === 'image') return <ImageThumbnail src={state.src} name={name} compact />
        return (
          <ClipMedia
            {...{ kind: state.kind, src: state.src, name }}
            onError={() => refuse('media.playback_unavailable')}
          />
        )
    }
  }

  // With tabIndex -1 the span can take focus from ask, but is no stop for the Tab key.
  return (
    <span
      ref={place}
      tabIndex={-1}
      className={isImage ? styles.picture : styles.clip}
      data-returned-media={mime}
      data-step={state.step}
    >
      {draw()}
    </span>
  )
}
