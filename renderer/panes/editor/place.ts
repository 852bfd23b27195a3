/** Where the files of the editor lie, and how they are read. */
import { useEffect, useMemo, useState } from 'react'
import { read } from '#core/records/open.ts'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { WorkspaceFileContent } from '#renderer/foundation/state/shared/files.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { type FilesPlace, threadScopedWritesCapability } from '#renderer/foundation/workspace/files.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { isPdfName, PDF_PREVIEW_LIMIT } from '#renderer/panes/previews/pdf.ts'

export interface EditorPlace extends FilesPlace {
  api: EngineHost
  /** Whose unsaved files these are, and the folder under which they are kept. */
  person: string | null
  folder: string | null
}

/** Null until it is known where the conversation works: until then its files would be those of another folder. */
export function useEditorPlace(): EditorPlace | null {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const workspace = useHost(({ state }) => state.workspace)
  const readThread = useApp(({ readThread }) => readThread)
  const isRead = useApp(({ localRead }) => localRead)
  const isLoaded = useConversationPart(({ state }) => state.workspace !== null) ?? false
  const folder = useThreadFolder()
  const canWrite = useScopedWrites(api, readThread)
  const isKnown = readThread === null ? isRead : isLoaded && canWrite !== null
  return useMemo(() => {
    if (!isKnown) return null
    const threadFolder = readThread === null ? null : folder
    // One way of writing a folder, so that its drafts are found from every conversation.
    const isElsewhere = threadFolder !== null && (workspace === null || !samePath(threadFolder, workspace))
    return {
      ...{ api, person, workspace, readThread, threadFolder },
      folder: isElsewhere ? threadFolder : workspace,
      threadScopedWrites: canWrite ?? false,
    }
  }, [isKnown, api, person, workspace, readThread, folder, canWrite])
}

function useScopedWrites(api: EngineHost, readThread: string | null): boolean | null {
  const [known, setKnown] = useState<{ api: EngineHost; canWrite: boolean } | null>(null)
  useEffect(() => {
    if (readThread === null) return
    let isOver = false
    void threadScopedWritesCapability(api).then((canWrite) => {
      if (!isOver) setKnown({ api, canWrite })
    })
    return () => {
      isOver = true
    }
  }, [api, readThread])
  return known?.api === api ? known.canWrite : null
}

/** "missing": nothing stands there. "failed": nobody can say now. */
export async function readEditorFile(
  { api, workspace, readThread }: Pick<EditorPlace, 'api' | 'workspace' | 'readThread'>,
  path: string,
  limit: number | null = isPdfName(path) ? PDF_PREVIEW_LIMIT : null,
  /** Where the conversation has made it, if it may work elsewhere by now. */
  madeIn: string | null = null,
): Promise<WorkspaceFileContent | 'missing' | 'failed'> {
  const query = { path, limit, made_in: madeIn, ...(await threadScope(api, readThread)) }
  const { kind, answer } = await ask(api, 'GET /v1/workspace/files/read', { query, expectedWorkspace: workspace })
  if (answer?.status === 404) return 'missing'
  return (kind === 'done' && read(WorkspaceFileContent, answer.body)) || 'failed'
}
