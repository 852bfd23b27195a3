/**
 * What pages can reach. The shell already keeps each page in its window and off the network; here stands what they may
 * have all the same: the application's files, the files of plugins' interfaces, and links that open outside.
 */
import type { Page, Shell } from '#desktop/shell.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { PluginUis } from '#main/plugins/plugins.ts'
import { type ExternalOptions, isAppUrl, safeExternalUrl } from './addresses.ts'
import { appEntryUrl, serveAppProtocol } from './appProtocol.ts'
import { type DevRendererNeeds, devRendererOrigin, readDevPage } from './devRenderer.ts'

export interface WebNeeds extends DevRendererNeeds {
  shell: Pick<Shell, 'scheme' | 'network' | 'windows' | 'outside'>
  fetch: Fetch
  /** The folder with the pages' files. */
  pageFolder: string
  plugins: Pick<PluginUis, 'answerGrantRequest' | 'checkGrantFrameNavigation'>
}

export type Web = ReturnType<typeof createWeb>

export function createWeb(needs: WebNeeds) {
  const { shell, fetch, pageFolder, plugins } = needs

  /** A frame that goes elsewhere leaves what it was granted. With a whole page its window withdraws everything. */
  function guardWebContents(page: Page) {
    page.onNavigationStart(({ frame, main, sameDocument }) => {
      if (!main) plugins.checkGrantFrameNavigation(page, frame, sameDocument)
    })
  }

  return {
    appEntryUrl,
    isAppUrl,
    /** The one way by which an address leaves for the system's browser or mail program; false when it didn't open. */
    async openExternalSafely(address: string, options?: ExternalOptions) {
      const url = safeExternalUrl(address, options)
      return url !== null && shell.outside.openUrl(url)
    },
    /** Before any page: of the whole network, pages get what their grants allow. */
    hardenDefaultPartition() {
      shell.network.filter(plugins.answerGrantRequest)
      shell.windows.onOpened(({ page }) => guardWebContents(page))
    },
    serveAppProtocol() {
      const server = devRendererOrigin(needs)
      serveAppProtocol(shell, pageFolder, server === null ? undefined : readDevPage(fetch, server))
    },
  }
}
