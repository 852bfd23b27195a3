/*
 * Shows what a tool call has made as a row of previews that grows by portions. A call without
 * usable media ends at the first check and mounts nothing that follows the thread. Otherwise the
 * refs pass through find, which leaves out files that the reply shows already while the row is
 * closed, and useTurnMedia gives them back with their thread. Each ref then becomes a
 * MediaPreview, which does its own loading.
 */
import { type ReactNode, useCallback, useRef, useState } from 'react'
import type { EngineItem } from '#core/engine/conversation.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { MediaPreview, mediaPreviewKey } from './MediaPreview.tsx'
import styles from './media.module.css'
import { itemMediaRefs, type MediaRef } from './refs.ts'
import { hideRepliedFiles } from './repliedFiles.ts'
import { useTurnMedia } from './useTurnMedia.ts'

interface ToolMediaListProps {
  item: EngineItem
  /** The row is open: then it lists what the reply shows too. */
  expanded: boolean
}

/** The pictures, sounds and films that a call has made. */
export const ToolMediaList = ({ item, expanded }: ToolMediaListProps): ReactNode =>
  itemMediaRefs(item).length > 0 && <MediaList {...{ item, expanded }} />

/**
 * Both the first count and the step. Of seven refs four are shown with "+3"; one press raises the
 * count to 8, and slice gives all seven.
 */
const portion = 4

/**
 * A tool's picture has only its id for a file name, so it gets a general name in the reader's
 * language.
 */
const nameOf = ({ id, path }: MediaRef) =>
  id?.startsWith('art_image_') ? translate('media.tool_image') : path.slice(path.lastIndexOf('/') + 1)

function MediaList({ item, expanded }: ToolMediaListProps): ReactNode {
  useLocale()
  // The whole host state is read once here, because the keys are made inside map, where a hook
  // can't be called.
  const state = useHost(({ state }) => state)
  const folder = useThreadFolder()
  const [count, setCount] = useState(portion)
  const list = useRef<HTMLDivElement>(null)
  const find = useCallback(
    (thread: ThreadState, turn: string) => {
      const refs = itemMediaRefs(item)
      return expanded ? refs : hideRepliedFiles(refs, thread, turn, folder)
    },
    [item, expanded, folder],
  )
  const media = useTurnMedia(item.turn_id, find)
  // This comes after the hooks, which must run in the same order at every render. The list is also
  // empty when the reply shows all the files of a closed row.
  if (!media?.refs.length) return null

  const { thread, refs } = media
  // Zero or less once everything is shown, but it is used only while refs.length is above count.
  const n = formatNumber(refs.length - count)
  const showMore = () => {
    // The last press removes the button, so the focus goes to the list first and isn't lost.
    list.current?.focus({ preventScroll: true })
    setCount(count + portion)
  }
  return (
    <div ref={list} tabIndex={-1} className={styles.list}>
      {refs.slice(0, count).map((ref) => (
        <MediaPreview
          key={mediaPreviewKey(state, thread, item.turn_id, ref)}
          {...{ thread, turn: item.turn_id, source: ref, name: nameOf(ref) }}
        />
      ))}
      {refs.length > count && (
        <button
          type="button"
          className={styles.picture}
          aria-label={translate('ui.list.show_more', { n })}
          onClick={showMore}
        >
          {`+${n}`}
        </button>
      )}
    </div>
  )
}
