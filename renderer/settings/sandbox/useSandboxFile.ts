/** The folder's own rules for its agents. Each change writes the file whole, and only over what was read last. */
import { useRef, useState } from 'react'
import {
  emptySandboxOverlay,
  parseSandboxOverlay,
  SANDBOX_OVERLAY_PATH,
  type SandboxOverlay,
  serializeSandboxOverlay,
} from '#core/sandbox/overlay.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { readFolderText } from '#renderer/foundation/workspace/files.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { useFocusReload } from '#renderer/shell/pieces/usage/useFocusReload.ts'

interface SandboxFile {
  kind: 'ready'
  /** Null while its rules can't be told. */
  overlay: SandboxOverlay | null
  /** Null when there is no file. */
  revision: string | null
  /** Why its rules can't be told. */
  problem: string | null
}

async function readFile(host: EngineHost, folder: string): Promise<SandboxFile> {
  const none = { kind: 'ready', overlay: emptySandboxOverlay, revision: null, problem: null } as const
  const file = await readFolderText(host, folder, SANDBOX_OVERLAY_PATH)
  if (!file) return none
  const { content, revision } = file
  const known = { ...none, overlay: null, revision }
  if (content === null) return { ...known, problem: translate('settings.sandbox.overlay.read_failed') }
  const read = parseSandboxOverlay(content)
  return read.ok ? { ...known, overlay: read.overlay } : { ...known, problem: read.error }
}

export function useSandboxFile() {
  const { api, host } = useSettingsWindow()
  const folder = host.workspace ?? ''
  const { load, reload } = useFocusReload(() => readFile(api, folder), [api, folder])
  const file = load.kind === 'ready' ? load : null
  /** What the file said when it could last be read. */
  const [told, setTold] = useState({ by: file, overlay: emptySandboxOverlay })
  if (told.by !== file) setTold({ by: file, overlay: file?.overlay ?? told.overlay })
  /** What is being written, and shows already. */
  const [wanted, setWanted] = useState<SandboxOverlay | null>(null)
  const [saveProblem, setSaveProblem] = useState<string | null>(null)
  const next = useRef<SandboxOverlay | null>(null)
  const isWriting = useRef(false)

  const write = (overlay: SandboxOverlay, revision: string | null) =>
    ask(api, 'PUT /v1/workspace/files', {
      body: {
        path: SANDBOX_OVERLAY_PATH,
        content: serializeSandboxOverlay(overlay),
        encoding: 'utf-8',
        expected_revision: revision,
      },
      expectedWorkspace: folder,
    })

  /** One after the other: a change that is made meanwhile goes out from the one before. */
  async function save(overlay: SandboxOverlay) {
    // Unread, the file may hold rules that would be gone.
    if (!file) return
    next.current = overlay
    setWanted(overlay)
    if (isWriting.current) return
    isWriting.current = true
    let { revision } = file
    while (next.current) {
      const now = next.current
      next.current = null
      const { body } = await write(now, revision)
      setSaveProblem(body ? null : translate('settings.sandbox.overlay.save_failed'))
      if (body) {
        revision = body.revision
        setTold((old) => ({ ...old, overlay: now }))
      } else next.current = null
      // Refused, it has changed meanwhile: the next try goes out from what it says now.
      if (!next.current) await reload()
    }
    isWriting.current = false
    setWanted(null)
  }

  return {
    overlay: wanted ?? told.overlay,
    problem: file?.problem ?? saveProblem,
    /** Its rules are known and can be changed. */
    isOpen: file?.problem === null,
    /** It can be replaced, even where its rules can't be told. */
    isReplaceable: file !== null && (file.problem === null || file.revision !== null),
    save,
    async retry() {
      await reload()
      setSaveProblem(null)
    },
  }
}
