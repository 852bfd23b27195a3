/*
 * Shows how a connector is reached, as a list of labelled facts. What the list already knows of
 * the server appears at once; arguments, variable names and header names join when the detail has
 * been read. Address and command pass through redaction before they are shown.
 */
import type { ReactNode } from 'react'
import type { McpServer, McpServerDetail } from '#core/engine/connectors.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { connectorKind } from '#renderer/customize/connectors/settings/destination.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { DetailBlock } from './DetailBlock.tsx'
import styles from './detail.module.css'

interface SetupBlockProps {
  server: McpServer
  /** Null while it isn't read. */
  detail: McpServerDetail | null
  /**
   * Without it there is no edit button, as for connectors that aren't the person's own.
   */
  onEdit?: (() => void) | undefined
}

/** How a connector is reached. Of what may be secret only the names are known. */
export function SetupBlock({ server, detail, onEdit }: SetupBlockProps): ReactNode {
  const { url, command } = server
  // The transport is undefined until the detail is read, so the kind is first judged by the URL
  // alone.
  const kind = connectorKind({ url, transport: detail?.transport })
  // A line whose text is empty or missing is dropped when rendering, so no variables means no row.
  // The command is joined before redaction: 'run' with ['a', 'b'] is checked as 'run a b', and as
  // 'run' alone while the detail is missing.
  const lines = [
    { label: 'connectors.config.kind', text: translate(`connectors.kind.${kind}`) },
    { label: 'connectors.config.address', text: url && redactCredentials(url), isCode: true },
    {
      label: 'connectors.config.command',
      text: command && redactCredentials([command, ...(detail?.args ?? [])].join(' ')),
      isCode: true,
    },
    { label: 'connectors.config.env', text: detail?.env_keys.join(', '), isCode: true },
    { label: 'connectors.config.headers', text: detail?.env_header_keys.join(', '), isCode: true },
  ] as const
  return (
    <DetailBlock
      title={translate('connectors.config')}
      aside={
        onEdit && (
          <Button variant="ghost" data-size="compact" onClick={onEdit}>
            {translate('customize.action.edit')}
          </Button>
        )
      }
    >
      <dl className={styles.setup}>
        {lines.map(
          (line) =>
            line.text && (
              <div key={line.label} className={styles.fact}>
                <dt>{translate(line.label)}</dt>
                <dd>{'isCode' in line ? <code>{line.text}</code> : line.text}</dd>
              </div>
            ),
        )}
      </dl>
    </DetailBlock>
  )
}
