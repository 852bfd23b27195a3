/** All hooks that the Engine knows, and the folder's own file, which the page can change. */
import { useRef } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineHooks } from '#core/engine/hooks.ts'
import { ask, look } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { readFolderText } from '#renderer/foundation/workspace/files.ts'
import { useFocusReload } from '#renderer/shell/pieces/usage/useFocusReload.ts'
import { changeHooksText, type HookChange } from './changeHooksText.ts'
import { type HookEntry, parseHooksFile } from './hooksFile.ts'

const HOOKS_PATH = '.ridavuz/hooks.toml'

/** As it was read. A change goes only over this very text. */
export interface HooksFileModel {
  folder: string
  text: string
  revision: string | null
  entries: readonly HookEntry[]
}

interface Loaded {
  kind: 'ready'
  folder: string | null
  /** Null when they can't be told. */
  hooks: EngineHooks | null
  /** Null without a folder, and while the file can't be read. */
  file: HooksFileModel | null
}

async function readFile(api: HostApi, folder: string): Promise<HooksFileModel | null> {
  const file = await readFolderText(api, folder, HOOKS_PATH)
  if (!file) return { folder, text: '', revision: null, entries: [] }
  const { content: text, revision } = file
  const entries = text === null ? null : parseHooksFile(text)
  return entries && { folder, text: text!, revision, entries }
}

async function writeFile(api: HostApi, file: HooksFileModel, change: HookChange) {
  const { kind, answer } = await ask(api, 'PUT /v1/workspace/files', {
    body: {
      path: HOOKS_PATH,
      content: changeHooksText(file.text, change),
      encoding: 'utf-8',
      ...(file.revision !== null && { expected_revision: file.revision }),
    },
    expectedWorkspace: file.folder,
  })
  return { isDone: kind === 'done', isStale: answer?.status === 409 }
}

/** What others have changed in the file meanwhile stays. If that was this very hook, nothing is saved. */
export async function saveHook(api: HostApi, file: HooksFileModel, change: HookChange): Promise<boolean> {
  const { isDone, isStale } = await writeFile(api, file, change)
  const newer = isStale ? await readFile(api, file.folder) : null
  const same = newer && changeIn(newer, file, change)
  return same ? (await writeFile(api, newer, same)).isDone : isDone
}

/** The same change to another text. Null where its hook isn't there as it was. */
function changeIn(newer: HooksFileModel, file: HooksFileModel, change: HookChange): HookChange | null {
  if (change.at === undefined) return change
  const print = (entry: HookEntry | undefined) => JSON.stringify({ ...entry, at: null })
  const old = print(file.entries.find(({ at }) => at === change.at))
  const [found, ...more] = newer.entries.filter((entry) => print(entry) === old)
  return found && more.length === 0 ? { ...change, at: found.at } : null
}

export function useHooks() {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const engine = useHost(({ state }) => state.engine.state)
  const last = useRef<Loaded>(null)
  const { load, reload } = useFocusReload(async (): Promise<Loaded> => {
    const [hooks, file] = await Promise.all([
      look(api, 'GET /v1/hooks'),
      folder === null ? null : readFile(api, folder),
    ])
    // An Engine that is away, to start anew say, takes nothing off the page.
    if (!hooks && last.current?.hooks && last.current.folder === folder) return last.current
    last.current = { kind: 'ready', folder, hooks, file }
    return last.current
  }, [api, folder, engine])
  const loaded = load.kind === 'ready' ? load : null
  return {
    api,
    folder,
    isLoading: load.kind === 'loading',
    hooks: loaded?.hooks ?? null,
    file: loaded?.file ?? null,
    reload,
  }
}
