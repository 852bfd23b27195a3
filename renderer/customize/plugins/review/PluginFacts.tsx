/*
 * Shows a plugin's path and version behind a button that folds them away. The block starts closed,
 * and the list is rendered only while it is open.
 */
import { type ReactNode, useState } from 'react'
import type { PluginDetail } from '#core/engine/plugins.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronUpIcon } from '#renderer/kit/icons/icons.ts'
import styles from './review.module.css'

/** Where it lies and which version it is, for who wants to know. */
export function PluginFacts({ detail: { path, version } }: { detail: PluginDetail }): ReactNode {
  // Lives in this component alone, so the block is closed again after a new mount. The same flag
  // picks the chevron, sets aria-expanded and decides whether the list exists.
  const [isOpen, setOpen] = useState(false)
  const Chevron = isOpen ? ChevronUpIcon : ChevronDownIcon
  return (
    <section>
      <Button variant="ghost" className={styles.fold} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {translate('plugins.details')}
        <Chevron size={12} />
      </Button>
      {isOpen && (
        <dl className={styles.facts}>
          <dt>{translate('plugins.details.source')}</dt>
          <dd>{path}</dd>
          <dt>{translate('plugins.details.version')}</dt>
          <dd>{version}</dd>
        </dl>
      )}
    </section>
  )
}
