/*
 * Lists what a plugin adds, as one table with a filter for long lists. `pluginAdditionRows`
 * flattens the review, the inventory and the places into rows of one shape, and the component
 * filters those rows by the typed words.
 */
import { type ReactNode, useState } from 'react'
import { pluginServerName } from '#core/engine/connectors.ts'
import type { PluginDetail } from '#core/engine/plugins.ts'
import { type Addition, AdditionsTable } from '#renderer/customize/shared/AdditionsTable.tsx'
import { focusConnector, selectSkill } from '#renderer/foundation/state/shared/customize.ts'
import { humanizeWords } from '#renderer/foundation/texts/names.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { placesOf } from './places.ts'
import styles from './review.module.css'

/**
 * The filter appears from nine rows on. All rows are counted, not the found ones, so the field
 * doesn't vanish while someone types in it.
 */
const ADDITIONS_FILTER_THRESHOLD = 8

/** All that a plugin brings. What has a page of its own leads there, once it is there. */
export function pluginAdditionRows(detail: PluginDetail): Addition[] {
  const { name: plugin, active, review, inventory } = detail
  // What a hook runs stands among the permissions.
  const events = [...new Set(review.hooks.map((hook) => hook.split(': ', 1)[0]!))]
  // The order here is the order in the table: commands, connectors, skills, agents, hooks, native
  // parts, places. Native parts share a single row that gives their number, and none at zero.
  return [
    ...review.commands.map((name): Addition => {
      return { kind: 'plugins.kind.command', label: humanizeWords(name), id: `/${name}` }
    }),
    ...review.mcp_servers.map(({ name }): Addition => {
      // The connector is chosen before its page opens, so that the page can start with it.
      const open = () => {
        focusConnector(pluginServerName(plugin, name))
        openCustomize('connectors')
      }
      // While the plugin is off, `active && { open }` is false and spreads to nothing, so the row
      // has no `open` and leads nowhere.
      return { kind: 'plugins.kind.connector', label: name, id: name, ...(active && { open }) }
    }),
    ...review.skills.map(({ name, description }): Addition => {
      const open = () => {
        // Skills are addressed with their plugin in front: 'tidy' from 'notes' is 'notes:tidy'.
        selectSkill(`${plugin}:${name}`)
        openCustomize('skills')
      }
      return { kind: 'plugins.kind.skill', label: description || name, id: name, ...(active && { open }) }
    }),
    ...review.agents.map((name): Addition => ({ kind: 'plugins.kind.agent', label: humanizeWords(name), id: name })),
    ...events.map((event): Addition => ({ kind: 'plugins.kind.hook', label: humanizeWords(event), id: event })),
    ...(inventory.native > 0
      ? [
          {
            kind: 'plugins.kind.native',
            label: translatePlural('plugins.adds.native', inventory.native),
            id: '',
          } as const,
        ]
      : []),
    ...placesOf(detail).map((label): Addition => ({ kind: 'plugins.ui.title', label, id: '' })),
  ]
}

export function PluginAdditionsList({ detail }: { detail: PluginDetail }): ReactNode {
  const [search, setSearch] = useState('')
  const rows = pluginAdditionRows(detail)
  // A plugin that adds nothing gets its own sentence, apart from the one for a search without
  // matches.
  if (rows.length === 0) return <p className={styles.remark}>{translate('plugins.adds.nothing')}</p>
  const words = search.trim().toLowerCase()
  // The translated kind is searched too, so the word for a skill in the person's language finds
  // all skills. An empty search is part of every text and keeps all rows.
  const found = rows.filter(({ label, id, kind }) => `${label} ${id} ${translate(kind)}`.toLowerCase().includes(words))
  return (
    <>
      {rows.length > ADDITIONS_FILTER_THRESHOLD && (
        <SearchField
          size="small"
          label={translate('plugins.adds.filter')}
          placeholder={translate('plugins.adds.filter')}
          value={search}
          onValueChange={setSearch}
        />
      )}
      {found.length > 0 ? (
        <AdditionsTable label={translate('plugins.browse.adds_title')} rows={found} />
      ) : (
        <p role="status" className={styles.remark}>
          {translate('plugins.no_matches')}
        </p>
      )}
    </>
  )
}
