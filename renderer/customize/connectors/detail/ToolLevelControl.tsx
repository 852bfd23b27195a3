/*
 * Lets the person choose one of three levels for a tool: always, ask or off. It keeps no choice of
 * its own; the value comes from the caller and a change goes back to it.
 */
import type { ReactNode } from 'react'
import type { McpServer } from '#core/engine/connectors.ts'
import type { McpToolPolicy } from '#renderer/apps/connectors/toolPolicy.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'

interface ToolLevelControlProps {
  /** The tool's name. */
  label: string
  value: McpToolPolicy
  /**
   * The first locks the whole control when false; the second only takes away 'always', so 'ask'
   * and 'off' can still be chosen.
   */
  server: Pick<McpServer, 'writable' | 'always_allow_tools'>
  onChange(level: McpToolPolicy): void
}

export const ToolLevelControl = ({ label, value, server, onChange }: ToolLevelControlProps): ReactNode => (
  <SegmentedControl
    aria-label={translate('connectors.level.for', { name: label })}
    value={value}
    onValueChange={onChange}
    disabled={!server.writable}
    options={[
      { value: 'always', label: translate('connectors.level.always_short'), disabled: !server.always_allow_tools },
      { value: 'ask', label: translate('connectors.level.ask') },
      { value: 'off', label: translate('connectors.level.off') },
    ]}
  />
)
