/** Plugins, as somebody has them who has looked at them. */
import type { PluginDetail } from '#core/engine/plugins.ts'
import type { Engine } from './engine.ts'

const path = '/v1/apps/plugins'

export const installPlugin = ({ request }: Engine, source: string) =>
  request<{ name: string; content_hash: string; outcome: string }>('POST', `${path}/install`, { source })

/** Installs the plugin in this folder, and switches it on. */
export async function addPlugin(engine: Engine, source: string) {
  const { name } = await installPlugin(engine, source)
  const { review } = await engine.request<PluginDetail>('GET', `${path}/${name}`)
  await engine.request('POST', `${path}/${name}/trust`, { token: review.token })
  await engine.request('POST', `${path}/${name}/enable`, {})
}
