import { useState } from 'react'
import { useStore } from 'zustand'
import { firstLineOf } from '#renderer/composer/sending/takeBack.ts'
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { scheduleDelete, usePendingDeletes } from '#renderer/shell/actions/pendingDeletes.ts'
import { removeOnceKept, type PromptStashEntry, stashOf } from './stash.ts'

export const attachedText = ({ attached }: PromptStashEntry): string =>
  translate('composer.stash_with_attachments', { n: formatNumber(attached) })

/** What an entry is known by. */
export const firstLine = (entry: PromptStashEntry): string => firstLineOf(entry.text) || attachedText(entry)

interface Removed {
  entry: PromptStashEntry
  undo(): void
}

export type StashWays = ReturnType<typeof usePromptStash>

export function usePromptStash(
  person: string | null,
  folder: string | null,
  onRestore: (text: string, items: readonly AttachmentItem[]) => void,
) {
  const stash = stashOf(person, folder)
  const all = useStore(stash.entries)
  const deleted = usePendingDeletes()
  const [last, setLast] = useState<Removed | null>(null)
  const fail = (title: string) => void pageToasts.add({ title, data: { tone: 'error' } })

  /** Answers whether all of it has come. */
  async function restore({ key }: PromptStashEntry): Promise<boolean> {
    const draft = await stash.read(key)
    if (!draft) {
      fail(translate('actions.not_done'))
      return false
    }
    const { text, items, unread } = draft
    onRestore(text, items)
    if (unread.length > 0) fail(translate('composer.images_unreadable', { name: unread.join(', ') }))
    return unread.length === 0
  }

  return {
    entries: all.filter(({ key }) => !deleted.has(key)),
    /** What was deleted last, for as long as it can come back. */
    removed: last && deleted.has(last.entry.key) ? last : null,
    insert: restore,

    async takeOut(entry: PromptStashEntry) {
      if (await restore(entry)) await removeOnceKept(stash, entry.key)
    },

    remove(entry: PromptStashEntry) {
      const takeBack = scheduleDelete(entry.key, async () => void (await stash.remove(entry.key)))
      const toast = showUndoToast(pageToasts, translate('queue.removed', { text: firstLine(entry) }), takeBack)
      const undo = () => {
        pageToasts.close(toast)
        takeBack()
      }
      setLast({ entry, undo })
    },
  }
}
