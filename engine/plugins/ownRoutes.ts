/** The person's plugins as pages list, review, switch, add and remove them. */
import { pluginLines } from '#core/engine/plugins.ts'
import { isRecord } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { createInstall } from './install.ts'
import { largestSettings, type createOwnSettings } from './ownSettings.ts'
import type { Plugin, Plugins } from './plugins.ts'
import { shownDetail, shownPlugin } from './shown.ts'

export interface OwnRoutesNeeds {
  plugins: Plugins
  install: ReturnType<typeof createInstall>
  settings: ReturnType<typeof createOwnSettings>
  /** Told of one that was removed: a later one of its name must find nothing of it. */
  gone(name: string): void
  /** Ends programs of plugins that aren't on any more. */
  stopOthers(): Promise<void>
}

export function ownRoutes({ plugins, install, settings, gone, stopOthers }: OwnRoutesNeeds): Route[] {
  // Looks the plugin up anew for each request and answers 404 without calling `work` when there is
  // none.
  async function about<Said>(name: string, work: (plugin: Plugin) => Promise<Answer<Said>> | Answer<Said>) {
    const plugin = await plugins.find(name)
    return plugin ? work(plugin) : problem(404, 'plugin_not_found', 'There is no such plugin.')
  }
  /** For what changes a plugin and has nothing more to say. */
  const act = (name: string, work: (plugin: Plugin) => Promise<Answer<never> | null> | Answer<never>) =>
    about(name, async (plugin): Promise<Answer<Record<string, never>>> => {
      // Null means that it was done. A refusal is passed on as it is, and then no programs are
      // stopped; after a success they are stopped before the answer goes out.
      const refusal = await work(plugin)
      if (refusal) return refusal
      await stopOthers()
      return ok({})
    })

  return answers(pluginLines, {
    'GET /v1/apps/plugins': async () => ok({ plugins: (await plugins.list()).map(shownPlugin) }),
    'GET /v1/apps/plugins/{name}': ({ params }) => about(params.name, (plugin) => ok(shownDetail(plugin))),

    'POST /v1/apps/plugins/{name}/trust': ({ params, body }) =>
      act(params.name, (plugin) => plugins.trust(plugin, text(body.token) ?? '')),
    'POST /v1/apps/plugins/{name}/enable': ({ params }) => act(params.name, plugins.enable),
    'POST /v1/apps/plugins/{name}/disable': ({ params }) => act(params.name, plugins.disable),
    'POST /v1/apps/plugins/{name}/revoke': ({ params }) => act(params.name, plugins.revoke),

    'POST /v1/apps/plugins/{name}/update': ({ params, signal }) =>
      about(params.name, async (plugin) => {
        // Not done through `act`, since the caller needs the outcome and hash. Here `stopOthers`
        // runs after a refused update too, but not when the update throws.
        const answer = await install.update(plugin, signal)
        await stopOthers()
        return answer
      }),
    'POST /v1/apps/plugins/install': ({ body, signal }) =>
      install.install(text(body.source) ?? '', text(body.expected_content_hash), signal),

    'DELETE /v1/apps/plugins/{name}': ({ params }) =>
      act(params.name, async (plugin) => {
        if (plugin.scope === 'workspace') {
          return problem(409, 'part_of_folder', 'This plugin lies in the folder. It goes when it is deleted there.')
        }
        // `gone` comes after the removal, so a removal that throws leaves what is tied to the name
        // alone. Returning null lets `act` stop the programs.
        await plugins.remove(plugin)
        gone(plugin.name)
        return null
      }),

    'GET /v1/apps/plugins/{name}/settings': ({ params }) =>
      about(params.name, (plugin) => ok({ ...settings.read(plugin), writable: true })),
    'PUT /v1/apps/plugins/{name}/settings': ({ params, body }) =>
      about(params.name, async (plugin) => {
        if (!isRecord(body.value)) return problem(400, 'invalid_settings', 'Settings are a record.')
        const written = JSON.stringify(body.value)
        // Counts bytes of UTF-8, not characters: `{"a":"é"}` has 9 characters but 10 bytes. What
        // is measured is the very text that is written.
        if (Buffer.byteLength(written) > largestSettings) {
          return problem(413, 'settings_too_large', 'A plugin can’t keep that much.')
        }
        // Without an `expected_revision`, null is handed on in its place.
        return ok(await settings.write(plugin, written, text(body.expected_revision) ?? null))
      }),

    async 'POST /v1/network/allow'({ body }) {
      const host = text(body.host)?.toLowerCase()
      // The host has to come back from the URL parser unchanged, because downloads compare it
      // exactly with `URL.host`. So `example.com:8443` passes, while `example.com/path` and
      // `example.com:443` are refused: the parser drops the path and the default port, and what is
      // left differs from what was sent.
      if (!host || URL.parse(`https://${host}/`)?.host !== host) {
        return problem(400, 'invalid_host', 'This is no name of a host.')
      }
      // Looked up and added within one `change`, so the list is read fresh under the lock and a
      // host added meanwhile by another Engine isn't lost. One that is already there isn't added
      // twice, and the answer is the same.
      await plugins.file.change(({ hosts }) => void (hosts.includes(host) || hosts.push(host)))
      return ok({})
    },
  })
}
