/** Files of the folder among the words of a message. */
import { type ReactNode, useCallback } from 'react'
import { relativeToWorkspace, safeLocalMediaPath } from '#renderer/content/markdown/dialect/mediaPaths.ts'
import { mediaTypeForPath } from '#renderer/foundation/attachments/mediaTypes.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { MediaPreview, type MediaPreviewProps, mediaPreviewKey } from './MediaPreview.tsx'
import { type MediaRef, resolveTurnMedia } from './refs.ts'
import { useTurnMedia } from './useTurnMedia.ts'

interface MediaProps {
  turn: string
  path: string
  /** In its place where it can't be shown. */
  fallback: ReactNode
}

/** A picture, sound or film that a reply shows. */
export function InlineMedia({ turn, path: written, label, fallback }: MediaProps & { label: string }): ReactNode {
  useLocale()
  // A written path that gives nothing here makes find return an empty list, and the fallback then
  // stands alone.
  const path = relativeToWorkspace(written, useThreadFolder())
  // The function stays the same between renders until turn or path changes, so useTurnMedia isn't
  // handed a new one at each render.
  const find = useCallback(
    (state: ThreadState) => {
      // The result is null if the newest record of this path in the turn is a deletion, or if the
      // path's ending has no known media type.
      const ref = path && resolveTurnMedia(state, turn, path)
      return ref ? [ref] : []
    },
    [turn, path],
  )
  const media = useTurnMedia(turn, find)
  // Without media or a path, the words stay as they are. With media but no ref, the branch below
  // adds that it is unavailable.
  if (!media || !path) return fallback
  const [ref] = media.refs
  if (ref) return <Preview thread={media.thread} turn={turn} source={ref} name={label || lastOf(path)} />
  return (
    <>
      {fallback} · {translate('media.unavailable')}
    </>
  )
}

/** A sound or film that a person has mentioned. */
export function MentionMedia({ turn, path: written, fallback }: MediaProps): ReactNode {
  // Nobody has encoded it.
  const safe = safeLocalMediaPath(written.replaceAll('%', '%25'))
  const folder = useThreadFolder()
  const path = safe && relativeToWorkspace(safe, folder)
  const mime = path ? mediaTypeForPath(path) : null
  // A picture gives an empty list, so its mention stays plain words. The ref has neither id nor
  // revision: what plays is the file as it is now, whatever the turn has made of it.
  const find = useCallback(
    (): readonly MediaRef[] => (path && mime && /^(?:audio|video)\//.test(mime) ? [{ path, mime }] : []),
    [path, mime],
  )
  const media = useTurnMedia(turn, find)
  const [ref] = media?.refs ?? []
  return media && ref ? <Preview thread={media.thread} turn={turn} source={ref} name={lastOf(ref.path)} /> : fallback
}

/**
 * "a/bell.wav" gives "bell.wav". Without a slash, lastIndexOf gives -1 and the slice starts at 0,
 * so the whole path stays. After a final slash nothing is left, and the whole path is used
 * instead.
 */
const lastOf = (path: string) => path.slice(path.lastIndexOf('/') + 1) || path

function Preview({ thread, turn, source, name }: MediaPreviewProps) {
  // The ref is part of the key. When a tool writes the file again, its new revision changes the
  // key, and React mounts a fresh preview instead of keeping the old bytes on show.
  const key = useHost(({ state }) => mediaPreviewKey(state, thread, turn, source))
  return <MediaPreview key={key} {...{ thread, turn, source, name }} />
}
