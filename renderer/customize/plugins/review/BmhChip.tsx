import type { ReactNode } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { bmhCompatibility, isBmhPlugin } from '#renderer/apps/records/bmh.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'

/** How much of a plugin for the bmh harness works here; nothing for any other plugin. */
export function BmhChip({ plugin }: { plugin: PluginRecord }): ReactNode {
  if (!isBmhPlugin(plugin)) return null
  const level = bmhCompatibility(plugin)
  const word = translate(`plugins.bmh.compat.${level}`)
  if (level === 'unsupported') return <Chip tone="muted">{word}</Chip>
  return <Chip tone="accent">{translate('common.pair', { a: translate('plugins.bmh.badge'), b: word })}</Chip>
}
