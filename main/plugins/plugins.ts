/**
 * Interfaces of plugins, in frames of our pages. Their files and routes lie at the window's Engine, behind a key that
 * neither page nor frame ever sees:
 *
 * 1. The page asks for a grant (`prepare`), makes a frame for it, and binds the grant to that frame within 20 s.
 * 2. The frame loads the interface's own files, and nothing else, through the host.
 * 3. What the interface asks of its plugin's service goes through the page to the host.
 * 4. Whatever changes window, Engine, person or frame withdraws the grant, and the page is told.
 */
import type { Handlers } from '#core/channels/types.ts'
import { pluginFrameName } from '#core/plugins/urls.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createAsk } from './ask.ts'
import { createFiles } from './files.ts'
import { createGrants, type GrantsNeeds } from './grants.ts'
import { createPrepare } from './prepare.ts'
import { createServiceCalls } from './service.ts'

export interface PluginUisNeeds extends GrantsNeeds {
  fetch: Fetch
  services: { noteProblem(kind: string, detail: string): void }
}

export type PluginUis = ReturnType<typeof createPluginUis>

export function createPluginUis(needs: PluginUisNeeds) {
  const grants = createGrants(needs)
  const ask = createAsk(needs)
  const note = (detail: string) => needs.services.noteProblem('plugin UI', detail)
  const { readPluginService, proxyPluginRoute } = createServiceCalls({ grants, ask })
  const { retireWindowGrants, retireInactiveGrants } = grants

  /** Ties a grant to the one frame that the page has made for it. */
  function bindPluginUi(window: WindowContext, id: string): boolean {
    const grant = grants.find(window, id)
    if (!grant?.ui || grant.frame || !grants.isGrantActive(grant)) {
      note(`bind ${grant?.ui?.mount.slot ?? 'unknown'}: grant missing or inactive`)
      return false
    }
    const { mount, hostUrl } = grant.ui
    const { page } = window.window
    const fits = page
      .frames()
      .filter(
        ({ parent, name, url }) => parent?.id === page.mainFrame.id && name === pluginFrameName(id) && url === hostUrl,
      )
    const [frame] = fits
    if (!frame || fits.length > 1) {
      note(`bind ${mount.slot}: matched ${fits.length} frames`)
      grants.retireGrant(grant)
      return false
    }
    grant.frame = { id: frame.id, document: frame.document }
    return true
  }

  function releasePluginUi(window: WindowContext, id: string) {
    const grant = grants.find(window, id)
    if (grant) grants.retireGrant(grant)
  }

  return {
    ...createFiles({ grants, ask, note }),
    retireWindowGrants,
    retireInactiveGrants,
    handlers: {
      'vl:plugin-ui-prepare': createPrepare({ grants, ask, note }),
      'vl:plugin-ui-bind': bindPluginUi,
      'vl:plugin-ui-release': releasePluginUi,
      'vl:plugin-ui-service': readPluginService,
      'vl:plugin-ui-route': proxyPluginRoute,
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
