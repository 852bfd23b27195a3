/*
 * Serves the HTTP side of catalogs: listing, adding and removing them, and installing a plugin
 * that one offers. Adding and removing answer null on success, which becomes an empty ok, while a
 * problem goes out as it is.
 */
import { marketplaceLines } from '#core/engine/plugins.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route, text } from '#engine/http/route.ts'
import type { Catalogs } from './catalogs.ts'
import type { createInstall } from './install.ts'
import type { Plugins } from './plugins.ts'

export interface CatalogRoutesNeeds {
  plugins: Pick<Plugins, 'list'>
  catalogs: Catalogs
  install: Pick<ReturnType<typeof createInstall>, 'fromCatalog'>
}

/**
 * The installed plugins are listed anew for each request, since a candidate also names the copy
 * already taken from it.
 */
export const catalogRoutes = ({ plugins, catalogs, install }: CatalogRoutesNeeds): Route[] =>
  answers(marketplaceLines, {
    'GET /v1/apps/marketplaces': async () => ok({ marketplaces: await catalogs.list(await plugins.list()) }),
    'POST /v1/apps/marketplaces': async ({ body }) => (await catalogs.add(body.name, body.path)) ?? ok({}),
    'DELETE /v1/apps/marketplaces/{name}': async ({ params }) => (await catalogs.remove(params.name)) ?? ok({}),
    'POST /v1/apps/marketplaces/{name}/install': ({ params, body, signal }) =>
      install.fromCatalog(params.name, text(body.candidate) ?? '', signal),
  })
