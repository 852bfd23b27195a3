/** What can be done with an artifact outside its preview. Null: not with this one. */
import { useRef } from 'react'
import { extensions } from '#renderer/foundation/attachments/images.ts'
import { useAccount } from '#renderer/foundation/cloud/useAccount.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import type { FileKind } from '#renderer/panes/editor/kinds.ts'
import {
  type SaveNotice,
  saveCloudFileCopy,
  saveKeptFile,
  savePicture,
  saveWorkspaceFileCopy,
} from '#renderer/shell/files/saving.ts'
import { useWays } from '#renderer/transcript/changes/useWays.ts'

/**
 * `file` is what useContent has read. Only pictures need it, as their bytes are saved from there,
 * so a picture can't be saved before it has been read.
 */
export function useWaysOut({ target, title }: ArtifactItem, file: FileKind | null, from: string | null) {
  const api = useHost(({ api }) => api)
  const openThread = useApp(({ readThread }) => readThread)
  const readOpen = useConversationPart(({ meta, commands }) => (meta.conversationId ? commands.readFile : null))
  // For a given thread the shared reader is left out, and saveFile goes through the workspace with
  // that thread. For the open conversation the shared reader, where there is one, comes first.
  const [readThread, readShared] = from === null ? [openThread, readOpen] : [from, null]
  const { toEditor } = useWays()
  const toasts = useToastManager()
  const account = useAccount()
  // A ref and not state, because it holds at once: a second press before the next render is
  // dropped too.
  const isSaving = useRef(false)

  async function save(copy: () => Promise<SaveNotice | null>) {
    if (isSaving.current) return
    isSaving.current = true
    const notice = await copy()
    isSaving.current = false
    if (notice) toasts.add(notice)
  }
  const saveFile = (path: string, madeIn?: string) =>
    readShared ? saveCloudFileCopy(api, readShared, path) : saveWorkspaceFileCopy(api, path, readThread, madeIn)
  async function openPage(url: string) {
    // A rejected call counts as false, so both kinds of failure end in the same toast.
    const isOpen = await api.openExternal(url).catch(() => false)
    if (isOpen === false) toasts.add({ title: translate('actions.not_done') })
  }
  const path = 'path' in target ? target.path : null
  const picture = 'picture' in target && file?.kind === 'image' ? file : null
  // Only a file of the open conversation can go to the editor. With `from` set this is null even
  // if there is a path.
  const edit = path !== null && toEditor && from === null ? () => toEditor(path) : null
  const kept = 'kept' in target ? target.kept : null
  // The first source that fits is taken: a file by its path, then something kept, which needs an
  // account, then a picture already read. If none fits the value is falsy, and there is no way to
  // save.
  const copy =
    'path' in target
      ? () => saveFile(target.path, target.madeIn)
      : kept && account
        ? () => saveKeptFile(api, kept, account)
        : picture && (() => savePicture(api, title + extensions[picture.mime], picture.data))
  // An artifact with a URL opens outside. For the others, opening is the same as editing, and null
  // where that is null.
  return {
    edit,
    save: copy && (() => void save(copy)),
    open: 'url' in target ? () => void openPage(target.url) : edit,
  }
}
