/*
 * Shows the hash of a plugin's content in short form, with the whole of it in the tooltip and
 * behind the copy button.
 */
import type { ReactNode } from 'react'
import type { PluginReviewState } from '#renderer/apps/records/plugins.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import styles from './review.module.css'

/** Both ends, by which people compare. */
export function shortContentHash(hash: string): string {
  // The prefix is cut off first so that the eight characters at the start belong to the hash
  // itself. 64 digits become 8 + … + 8; 16 or fewer stay whole.
  const rest = hash.replace(/^sha256:/i, '')
  return `sha256: ${rest.length > 16 ? `${rest.slice(0, 8)}…${rest.slice(-8)}` : rest}`
}

interface ContentHashPinProps {
  hash: string
  state: PluginReviewState | null
}

/** The exact content that the person's yes is for. */
export function ContentHashPin({ hash, state }: ContentHashPinProps): ReactNode {
  const whole = hash.trim()
  // A hook, so it has to run before the early return for an empty hash.
  const { copied, copy } = useCopied(whole, 1500)
  if (!whole) return null
  // Chooses the remark below: a null state or 'not_supported' means no decision is pending.
  const isAsked = state !== null && state !== 'not_supported'
  return (
    <section className={styles.hash}>
      <p>
        <b>{translate('plugins.hash.label')}</b>
        <code title={whole}>{shortContentHash(whole)}</code>
        <Button variant="ghost" data-size="compact" onClick={copy}>
          {translate(copied ? 'plugins.hash.copied' : 'plugins.hash.copy')}
        </Button>
      </p>
      <p className={styles.remark}>{translate(isAsked ? 'plugins.hash.review_note' : 'plugins.hash.pinned_note')}</p>
    </section>
  )
}
