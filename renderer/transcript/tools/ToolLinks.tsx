/** The ways from a call to what it worked on: its file or page, and the pane in which such work shows. */
import type { ReactNode } from 'react'
import { useFileLinkOpener, useLinkOpener } from '#renderer/content/links/useOpeners.ts'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { isPaneAvailable, layoutAllows, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { itemPath, itemToolName, shortPath, toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { browseTarget, isBrowserTool } from '#renderer/transcript/toolFacts/toolFacts.ts'
import styles from './tools.module.css'
import type { ToolApp } from './useToolApp.ts'

/**
 * What a link button needs: the text on it, the longer text on hover, and what a click does.
 */
interface Way {
  label: string
  title: string
  go(): void
}

/**
 * Shows up to two buttons: the target, which is the very file or page, and the jump, which leads
 * to a pane or an app. Usually the jump only stands in for a missing target.
 */
export function ToolLinks({ item, app }: { item: EngineItem; app: ToolApp | null }): ReactNode {
  const openPane = useOpenPane()
  const layout = useInterfaceLayout()
  const { workspace, openFile } = useFileLinkOpener()
  const page = browseTarget(item)
  // A hook can't be skipped, so without a page it gets an empty address. Its result is used only
  // where there is a page.
  const openPage = useLinkOpener(page?.href ?? '')

  const category = toolCategory(item) ?? 'other'
  const isBrowser = isBrowserTool(item)
  // Null when files can't be opened, when the layout has no room for the editor, or when the
  // item's path gives none relative to the workspace. Each of these rules out the editor link
  // below.
  const path = openFile && layoutAllows('editor', layout) ? workspaceRelativePath(itemPath(item), workspace) : null
  const editor = path && { title: translate('review.open_editor'), go: () => openFile?.(path) }

  // A file comes before a page, and only reading and writing calls count as being about a file.
  // Others that carry a path fall through to the page.
  function findTarget(): (Way & { kind: 'file' | 'url' }) | null {
    if (editor && (category === 'read' || category === 'write')) {
      return { kind: 'file', label: shortPath(path), title: `${editor.title}: ${path}`, go: editor.go }
    }
    // The address on hover is stripped of secrets, since a query can carry a token; the click
    // still opens the page by its full address.
    return page && openPage && { kind: 'url', label: page.host, title: redactCredentials(page.href), go: openPage }
  }

  // The order matters: an app that can be opened comes first, then the editor for a workflow, and
  // last the pane for the kind of work. A run leads to the terminal, a browsing call to the
  // browser, and other kinds to nothing.
  function findJump(): Way | null {
    if (app?.open) return { label: app.call.binding.title, title: translate('pane.panel'), go: app.open }
    if (editor && itemToolName(item) === 'workflow') return { ...editor, label: translate('pane.editor') }
    const pane = category === 'run' ? 'terminal' : category === 'browse' || isBrowser ? 'browser' : null
    // The pane must both exist in this build of the interface and fit the present layout, or the
    // button would lead nowhere.
    if (!pane || !hasWorkPane(pane) || !isPaneAvailable(pane, layout)) return null
    return {
      label: translate(`pane.${pane}`),
      title: translate(`work.show_${pane}`),
      go: () => openWorkPane(openPane, pane),
    }
  }

  const target = findTarget()
  // A browser call gets its jump even beside a target, so the person can open the page or watch
  // the side browser. A read with a file link gets no jump; a run, which has no target, gets the
  // terminal.
  const jump = !target || isBrowser ? findJump() : null
  return (
    <>
      {target && (
        <WayButton
          way={target}
          aria-label={target.kind === 'file' ? target.title : undefined}
          data-tool-target={target.kind}
          data-tool-jump={isBrowser ? undefined : category}
        />
      )}
      {jump && <WayButton way={jump} data-tool-jump={isBrowser ? 'browse' : category} />}
    </>
  )
}

/**
 * The marks are spread first, so they can't override the type, title or click. The bdi keeps a
 * label of the other writing direction from disturbing the text around it.
 */
const WayButton = ({ way, ...marks }: { way: Way; 'aria-label'?: string | undefined }) => (
  <button {...marks} type="button" className={styles.way} title={way.title} onClick={way.go}>
    <bdi className="cut">{way.label}</bdi>
  </button>
)
