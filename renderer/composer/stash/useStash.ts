import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast, UNDO_TOAST_MS } from '#renderer/kit/toast/undoToast.ts'
import { removeOnceKept, type StashEntry, stashOf } from './stash.ts'

export const attachedText = ({ attached }: StashEntry): string =>
  translate('composer.stash_with_attachments', { n: formatNumber(attached) })

/** What an entry is known by. */
export const firstLine = (entry: StashEntry): string => entry.text.trim().split('\n', 1)[0] || attachedText(entry)

interface Removed {
  entry: StashEntry
  undo(): void
}

export type StashWays = ReturnType<typeof useStash>

export function useStash(
  person: string | null,
  folder: string | null,
  onRestore: (text: string, items: readonly AttachmentItem[]) => void,
) {
  const stash = stashOf(person, folder)
  const entries = useStore(stash.entries)
  /** What was deleted last, for as long as it can come back. */
  const [removed, setRemoved] = useState<Removed | null>(null)
  const forget = useRef<() => void>(undefined)
  useEffect(() => () => forget.current?.(), [])

  async function restore({ key }: StashEntry): Promise<boolean> {
    const draft = await stash.read(key)
    if (draft) onRestore(draft.text, draft.items)
    else pageToasts.add({ title: translate('actions.not_done'), data: { tone: 'error' } })
    return draft !== null
  }

  return {
    entries,
    removed,
    insert: restore,

    async takeOut(entry: StashEntry) {
      if (await restore(entry)) await removeOnceKept(stash, entry.key)
    },

    async remove(entry: StashEntry) {
      const draft = await stash.read(entry.key)
      if (!(await stash.remove(entry.key))) return
      forget.current?.()
      if (!draft) return

      const end = () => {
        clearTimeout(timer)
        pageToasts.close(toast)
        setRemoved((now) => (now?.entry === entry ? null : now))
      }
      async function undo() {
        end()
        if (await stash.add(draft!)) return
        pageToasts.add({ title: translate('composer.save_failed'), data: { tone: 'error' } })
      }
      const timer = setTimeout(end, UNDO_TOAST_MS)
      const toast = showUndoToast(pageToasts, translate('queue.removed', { text: firstLine(entry) }), undo)
      forget.current = () => clearTimeout(timer)
      setRemoved({ entry, undo })
    },
  }
}
