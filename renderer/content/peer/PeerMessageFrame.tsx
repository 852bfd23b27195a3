/** Words of another agent, framed so that nobody takes them for the person's or the program's. */
import type { ReactNode } from 'react'
import { escapeAgentMessageTags, sanitizePeerSender, unwrapAgentMessage } from '#core/records/agentMessage.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import styles from './peer.module.css'

interface PeerMessageFrameProps {
  sender: string
  role?: string | null
  /** As it came: the frame in which the Engine has put it is taken off. */
  body: string
  /** Shown as it is. */
  timestamp?: string | null
  compact?: boolean
}

export function PeerMessageFrame({
  sender,
  role = null,
  body,
  timestamp = null,
  compact = false,
}: PeerMessageFrameProps): ReactNode {
  useLocale()
  const name = sanitizePeerSender(sender)
  const text = escapeAgentMessageTags(unwrapAgentMessage(body)?.body ?? body).trim()
  return (
    <section
      aria-label={translate('work.peer_message.region', { sender: name })}
      className={styles.peer}
      data-compact={compact || undefined}
      data-untrusted-peer-message=""
      data-peer-sender={name}
      data-peer-role={role ?? undefined}
    >
      <header>
        <span className={styles.vouch}>{translate('work.peer_message.untrusted_badge')}</span>
        <code className="cut" data-peer-sender-label="">
          {name}
        </code>
        {role && <span className={styles.role}>{role}</span>}
        {timestamp && <time>{timestamp}</time>}
      </header>
      <p className={styles.notice}>{translate('work.peer_message.notice')}</p>
      <p dir="auto" className={styles.said} data-peer-body="">
        {redactCredentials(text)}
      </p>
    </section>
  )
}
