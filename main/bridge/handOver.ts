/** Wishes of a page that another service fulfils. Here stands what must hold before it may. */
import type { Handlers } from '#core/channels/types.ts'
import type { UpdateCommand } from '#core/records/application.ts'
import type { TextSearchOptions, TextSearchResult } from '#core/records/files.ts'
import type { Shell } from '#desktop/shell.ts'
import type { HostStates } from '#main/state/state.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { IpcRefusedError } from './sender.ts'

export interface HandOverNeeds {
  shell: Pick<Shell, 'outside'>
  hostStateFor: HostStates['hostStateFor']
  services: HandOverServices
}

export interface HandOverServices {
  /** False when the address may not leave. */
  openExternalSafely(url: string): Promise<boolean>
  handleUpdateCommand(command: UpdateCommand): Promise<void>
  /** The folder that a page may name: its window's, or a worktree of that; null for any other. */
  resolveOpenInFolder(window: WindowContext, folder: string | null): Promise<string | null>
  searchFolderText(
    folder: string | null,
    query: string,
    options: TextSearchOptions & { signal: AbortSignal },
  ): Promise<TextSearchResult>
  tapSimulator(simulator: string, x: number, y: number): Promise<void>
}

export function handOverHandlers({ shell, hostStateFor, services }: HandOverNeeds) {
  /** Whoever types on has no use for an earlier answer, and would wait longer for the next. */
  const searches = new WeakMap<WindowContext, AbortController>()

  return {
    async 'vl:open-external'(_, url) {
      if (!(await services.openExternalSafely(url))) throw new IpcRefusedError('Refused')
    },
    async 'vl:update'(window, command) {
      await services.handleUpdateCommand(command)
      return hostStateFor(window)
    },
    async 'vl:show-settings-file'({ engine }) {
      const file = engine?.view.settingsFile
      return file === undefined ? false : shell.outside.showFile(file)
    },
    async 'vl:workspace-search-text'(window, query, options) {
      searches.get(window)?.abort()
      const search = new AbortController()
      searches.set(window, search)
      const named = options?.folder ?? null
      const folder = await services.resolveOpenInFolder(window, named)
      if (named !== null && folder === null) throw new IpcRefusedError('Refused')
      return services.searchFolderText(folder, query, { ...options, signal: search.signal })
    },
    async 'vl:simulator-tap'({ window }, simulator, x, y) {
      if (!(await window.page.hasGesture())) throw new IpcRefusedError('User gesture required')
      await services.tapSimulator(simulator, x, y)
    },
  } satisfies Partial<Handlers<WindowContext>>
}
