/*
 * Draws one tool with its name, description, parameters and level. The level is worked out from
 * the server's record on each render, so a change shows once the caller passes a newer record.
 * Only whether the parameters are unfolded is kept here.
 */
import { type ReactNode, useId, useState } from 'react'
import type { McpServer } from '#core/engine/connectors.ts'
import { type McpToolPolicy, mcpToolPolicy } from '#renderer/apps/connectors/toolPolicy.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import things from '#renderer/customize/shared/thing.module.css'
import styles from './detail.module.css'
import { ToolLevelControl } from './ToolLevelControl.tsx'
import type { ToolEntry, ToolParam } from './tools.ts'

interface ToolRowProps {
  entry: ToolEntry
  server: McpServer
  /**
   * Takes only the level; the list adds the tool's id before passing it on.
   */
  onLevel(level: McpToolPolicy): void
  /** Begins a message that asks for it. */
  onUse?: ((tool: string) => void) | undefined
}

/** A tool, and how far the agent may go with it. */
export function ToolRow({ entry, server, onLevel, onUse }: ToolRowProps): ReactNode {
  // `tool` is missing for an entry the connector doesn't currently offer. Such a row says so in
  // place of its description and has no button for use in chat, but its level can still be set.
  const { id, label, description, tool, params } = entry
  // Ties the button to the parameter list for assistive technology, and is unique even when two
  // connectors have a tool of the same name.
  const paramsId = useId()
  // Also marks the name line as open by `data-open`, so the styles can tell when the parameters
  // are unfolded.
  const [showsParams, setShowsParams] = useState(false)
  // A tool that is 'off' can't be used in chat, so its button goes as soon as this says so.
  const level = mcpToolPolicy(server, id)
  return (
    <li className={styles.tool} data-tool={id}>
      <div className={things.words}>
        <span className={things.name}>
          <span className="cut">{label}</span>
          <span className={styles.later} data-open={showsParams ? '' : undefined}>
            <code>{id}</code>
            {params.length > 0 && (
              <button
                type="button"
                aria-expanded={showsParams}
                aria-controls={paramsId}
                onClick={() => setShowsParams(!showsParams)}
              >
                {translate('tool.parameters')} ({params.length})
              </button>
            )}
            {tool && onUse && level !== 'off' && (
              <button type="button" onClick={() => onUse(tool)}>
                {translate('connectors.use_in_chat')}
              </button>
            )}
          </span>
        </span>
        <small className="cut" title={description ?? undefined}>
          {tool ? description : translate('connectors.stored_tool')}
        </small>
        {showsParams && (
          <ul id={paramsId} className={styles.params}>
            {params.map((param) => (
              <Param key={param.name} {...param} />
            ))}
          </ul>
        )}
      </div>
      <ToolLevelControl label={label} value={level} server={server} onChange={onLevel} />
    </li>
  )
}

/**
 * A required parameter gets a star: 'path' of type string reads as 'path* (string)', followed by
 * its description if it has one.
 */
const Param = ({ name, type, required, description }: ToolParam) => (
  <li>
    <code>
      {name}
      {required && '*'}
    </code>{' '}
    ({type}){description && ` — ${description}`}
  </li>
)
