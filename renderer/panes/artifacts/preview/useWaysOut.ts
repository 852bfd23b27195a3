/** What can be done with an artifact outside its preview. Null: not with this one. */
import { useRef } from 'react'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { Artifact } from '#renderer/panes/artifacts/model/artifacts.ts'
import { saveCloudFileCopy, saveWorkspaceFileCopy } from '#renderer/shell/files/saving.ts'
import { useWays } from '#renderer/transcript/changes/useWays.ts'

export function useWaysOut({ target }: Artifact) {
  const api = useHost(({ api }) => api)
  const readThread = useApp(({ readThread }) => readThread)
  const readShared = useConversationPart(({ meta, commands }) => (meta.conversationId ? commands.readFile : null))
  const { toEditor } = useWays()
  const toasts = useToastManager()
  const isSaving = useRef(false)

  async function save(path: string) {
    if (isSaving.current) return
    isSaving.current = true
    const notice = await (readShared
      ? saveCloudFileCopy(api, readShared, path)
      : saveWorkspaceFileCopy(api, path, readThread))
    isSaving.current = false
    if (notice) toasts.add(notice)
  }
  async function openPage(url: string) {
    const isOpen = await api.openExternal(url).catch(() => false)
    if (isOpen === false) toasts.add({ title: translate('actions.not_done') })
  }
  const path = 'path' in target ? target.path : null
  const edit = path !== null && toEditor ? () => toEditor(path) : null
  return {
    edit,
    save: path === null ? null : () => void save(path),
    open: 'url' in target ? () => void openPage(target.url) : edit,
  }
}
