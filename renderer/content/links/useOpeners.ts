/** What a link can open from where it is drawn. Outside a window's providers that is nothing. */
import { useContext } from 'react'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { AppContext, HostContext, PaneContext, RegistryContext } from '#renderer/foundation/state/contexts.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { openFileInEditor, workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import { canOpenLink, openLinkOrLocal } from './openLink.ts'
import { useOpenLinksPreference } from './preference.ts'

/** Null for an address that can't be opened. */
export function useLinkOpener(url: string): (() => void) | null {
  const api = useContext(HostContext)?.getState().api
  const openPane = useContext(PaneContext)?.getState().openPane
  // Draws again when the preference changes: a plain http address out on the web gives null under
  // 'external', but can be opened under 'builtin' if there is a side browser.
  const preference = useOpenLinksPreference()
  if (!api || !canOpenLink(url, { api, openPane }, preference)) return null
  // For what isn't local, `openLink` looks up the preference once more at the click, so a change
  // since the drawing still counts.
  return () => openLinkOrLocal(url, { api, openPane })
}

export interface FileLinkOpener {
  /** Where the conversation works. */
  workspace: string | null
  openFile: ((path: string, line?: number | null) => void) | null
}

export function useFileLinkOpener(): FileLinkOpener {
  const workspace = useThreadFolder()
  const host = useContext(HostContext)
  const app = useContext(AppContext)
  const registry = useContext(RegistryContext)
  const panes = useContext(PaneContext)
  // Stands after all the hooks, since React needs the same ones called at each drawing.
  if (!panes || !HOST_CAN.files || !hasWorkPane('editor')) return { workspace, openFile: null }

  function scopeKey() {
    if (!host || !app) return 'workspace'
    // Read when the file is opened, not while drawing, so the scope is that of whatever `activeId`
    // names at that moment.
    const shown = app.getState()
    return workPaneScopeKey(host.getState().state, shown, registry?.get(shown.activeId)?.meta)
  }
  return { workspace, openFile: (path, line) => openFileInEditor(panes.getState().openPane, path, scopeKey(), line) }
}
