import type { ReactNode } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'

/** Only what the person has looked at may bear somebody's logo. */
export function PluginMark({ plugin, size }: { plugin: PluginRecord; size: number }): ReactNode {
  const { name, display_name, trust_status } = plugin
  const service = trust_status === 'trusted' ? brandKeyFor(display_name, name) : undefined
  return <BrandMark kind="plugin" name={pluginDisplayName(plugin)} service={service} size={size} />
}
