/*
 * Draws one row of the index for a part such as a skill or a hook, with its kind, its supplier and
 * its state. The names, line and supplier are already worked out in the given row; only the look
 * of the kind and the way to open it are found here. Items that are plugins themselves yield
 * nothing.
 */
import type { ReactNode } from 'react'
import type { PluginIndexItem, PluginRecord } from '#core/engine/plugins.ts'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { AgentIcon, ConnectorIcon, HookIcon, type Icon, SkillIcon, SlashIcon } from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { IndexRow } from './items.ts'
import { onwardWord, wayToItem } from './openItem.ts'

/**
 * Leaving plugins out keeps the table below complete: a kind added to the type won't compile until
 * it has an icon and a word.
 */
type PartKind = Exclude<PluginIndexItem['kind'], 'plugin'>

const PLUGIN_INDEX_KIND_LOOKS: Record<PartKind, readonly [Icon, TextKey]> = {
  skill: [SkillIcon, 'plugins.kind.skill'],
  connector: [ConnectorIcon, 'plugins.kind.connector'],
  hook: [HookIcon, 'plugins.kind.hook'],
  command: [SlashIcon, 'plugins.kind.command'],
  profile: [AgentIcon, 'plugins.kind.agent'],
}

/**
 * Signing in and reviewing share one look, as both wait for the person, but differ in the word.
 */
function PluginIndexStateWord({ state }: Pick<PluginIndexItem, 'state'>) {
  switch (state) {
    case 'needs_sign_in':
      return <StatusLine state="needs-you" word={translate('connectors.catalog_sign_in')} />
    case 'needs_review':
      return <StatusLine state="needs-you" word={translate('state.needs_you')} />
    case 'unavailable':
      return <StatusLine state="blocked" word={translate('plugins.not_supported')} />
    case 'disabled':
      return <StatusLine state="off" word={translate('plugins.off')} />
    // An enabled part needs no word.
    default:
      return null
  }
}

/** Something that a plugin or anybody else adds. Plugins have rows of their own. */
export function PluginIndexRow({ row, plugins }: { row: IndexRow; plugins: readonly PluginRecord[] }): ReactNode {
  const { item, name, line, from } = row
  const { kind, state } = item
  // Also narrows the kind, without which the lookup in the table wouldn't compile.
  if (kind === 'plugin') return null
  const [Glyph, word] = PLUGIN_INDEX_KIND_LOOKS[kind]
  // May give no way to open the item. The row then gets neither the action nor its word, so it
  // doesn't promise something that it can't do.
  const open = wayToItem(item, plugins)
  return (
    <ThingRow
      mark={<GlyphMark icon={<Glyph size={20} />} size={48} />}
      name={name}
      facts={[translate(word), from && translate('plugins.from', { name: from })].filter(Boolean).join(' · ')}
      line={line && <span title={line}>{line}</span>}
      status={state !== 'enabled' && <PluginIndexStateWord state={state} />}
      {...(open && { onOpen: open, onward: translate(onwardWord(item)) })}
    />
  )
}
