/*
 * Serves the catalog routes for one built-in entry, the browser, and keeps its switch in the
 * setting `use_browser`. Enabling and disabling share one setter, and the catalog reads the same
 * setting back, so no state is held here. Feature routes answer with an empty list or a 404.
 */
import { featureLines } from '#core/engine/plugins.ts'
import { browserServer, type DesktopBrowser } from '#engine/connectors/desktopBrowser.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import type { Settings } from '#engine/settings/settings.ts'

export interface FeatureRoutesNeeds {
  /** As it is, whether or not agents may use it. */
  browser: Pick<DesktopBrowser, 'server'>
  settings: Settings
}

const unknown = () => problem(404, 'feature_not_found', 'This version of Ridavuz has no such feature.')

/** Parts of the program that are switched like plugins: the browser, where there is one. Nothing is being tried out. */
export function featureRoutes({ browser, settings }: FeatureRoutesNeeds): Route[] {
  async function set(id: string, enabled: boolean): Promise<Answer<Record<string, never>>> {
    if (id !== browserServer) return unknown()
    // Switching on stores null, switching off the text 'false'. The catalog compares the value
    // with 'true', so null has to read back as 'true' for the browser to show as enabled.
    await settings.alone(async () => settings.set('use_browser', enabled ? null : 'false'))
    return ok({})
  }
  return answers(featureLines, {
    'GET /v1/apps/plugins/catalog'() {
      const enabled = settings.value('use_browser') === 'true'
      const builtin = browser.server() ? [{ id: browserServer, enabled, backing: 'native' }] : []
      return ok({ builtin, experimental: [], more: [] })
    },
    'POST /v1/apps/plugins/catalog/{id}/enable': ({ params }) => set(params.id, true),
    'POST /v1/apps/plugins/catalog/{id}/disable': ({ params }) => set(params.id, false),
    'PUT /v1/apps/plugins/catalog/{id}/settings': unknown,
    'GET /v1/features': () => ok({ features: [] }),
    'POST /v1/features/{key}': unknown,
  })
}
