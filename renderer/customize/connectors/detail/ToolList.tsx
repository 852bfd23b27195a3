/*
 * Lists a connector's tools with a search and a shortened view. Known tools and the server's
 * record are merged into entries, filtered by the query, cut to a preview and drawn as rows.
 * Search text and folding are kept here; a chosen level goes up to the caller with the entry's id.
 */
import { type ReactNode, useState } from 'react'
import type { McpServer, McpTool } from '#core/engine/connectors.ts'
import type { McpToolPolicy } from '#renderer/apps/connectors/toolPolicy.ts'
import { parsePluginServerName } from '#renderer/apps/records/connectors.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { DetailBlock } from './DetailBlock.tsx'
import styles from './detail.module.css'
import { ToolRow } from './ToolRow.tsx'
import { toolEntries, toolMatchesQuery } from './tools.ts'

/**
 * With 8 found, 6 rows show and the button offers all 8; with 6 found, all show and there is no
 * button.
 */
export const TOOL_PREVIEW_COUNT = 6

interface ToolListProps {
  server: McpServer
  tools: readonly McpTool[]
  /** What the person looks for on the page, when a tool of this connector is what was found. */
  matchingQuery: string
  /** It has said which tools it has. */
  isReady: boolean
  onLevel(tool: string, level: McpToolPolicy): void
  onUse?: ((tool: string) => void) | undefined
}

export function ToolList({ server, tools, matchingQuery, isReady, onLevel, onUse }: ToolListProps): ReactNode {
  /** Null until the person searches here. */
  const [typed, setTyped] = useState<string | null>(null)
  const [showsAll, setShowsAll] = useState(false)
  // Only null falls back to the page's query. An emptied field is '' and counts as typed, so
  // clearing it shows all tools instead of bringing the page's query back.
  const search = typed ?? matchingQuery
  // Trimmed and lowercased for matching only; the field keeps the text as typed.
  const query = search.trim().toLowerCase()
  const entries = toolEntries(server, tools)
  const found = entries.filter(({ id, label, description, tool }) =>
    toolMatchesQuery(id, `${label}\n${description ?? ''}`, query, tool),
  )
  const label = translate('connectors.search_tools')
  const remark = remarkOn(server)
  // Still connecting and nothing known: to say that there are no tools would be too early. A ready
  // or switched-off connector goes on and gets its message.
  if (server.enabled && !isReady && entries.length === 0) return null
  return (
    <DetailBlock
      title={translate('connectors.tools')}
      aside={
        entries.length > 0 && (
          <>
            <SearchField
              size="small"
              label={label}
              placeholder={label}
              value={search}
              onValueChange={(text) => {
                setTyped(text)
                // A new search begins with the short view again, whatever was unfolded for the
                // last one.
                setShowsAll(false)
              }}
            />
            {found.length > TOOL_PREVIEW_COUNT && (
              <Button variant="ghost" data-size="compact" onClick={() => setShowsAll(!showsAll)}>
                {showsAll ? translate('connectors.show_fewer') : translate('connectors.show_all', { n: found.length })}
              </Button>
            )}
          </>
        )
      }
    >
      {found.length === 0 ? (
        <p role="status" className={styles.line}>
          {translate(nothingThere(entries.length > 0, server.enabled))}
        </p>
      ) : (
        <ul className={styles.tools}>
          {(showsAll ? found : found.slice(0, TOOL_PREVIEW_COUNT)).map((entry) => (
            <ToolRow key={entry.id} {...{ entry, server, onUse }} onLevel={(level) => onLevel(entry.id, level)} />
          ))}
        </ul>
      )}
      {entries.length > 0 && remark && <p className={styles.line}>{translate(remark)}</p>}
    </DetailBlock>
  )
}

/**
 * Tells apart a search that finds nothing, a connector that has no tools, and one that is off and
 * so shows none.
 */
function nothingThere(hasEntries: boolean, enabled: boolean) {
  if (hasEntries) return 'connectors.tools_empty'
  return enabled ? 'connectors.no_tools' : 'connectors.off_no_tools'
}

/** Why some levels can't be chosen. */
function remarkOn(server: McpServer) {
  // A writable server lacks at most the 'always' level. For the others the whole control is
  // locked, and the text names the plugin or the file as the reason.
  if (server.writable) return server.always_allow_tools ? null : 'connectors.level.always_needs_engine'
  return parsePluginServerName(server) ? 'connectors.levels_on_plugin' : 'connectors.from_file'
}
