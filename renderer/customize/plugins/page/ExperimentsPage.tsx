/*
 * Shows the experimental features as a page of their own, with a way back. Rows, switching and
 * opening come from the parent, and the page itself only looks after where the focus begins.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import type { PluginCatalogEntry } from '#core/engine/plugins.ts'
import { ExperimentalFeatureList, type FeatureSwitch } from '#renderer/customize/plugins/features/FeatureRows.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import styles from './page.module.css'

interface ExperimentsPageProps {
  rows: readonly PluginCatalogEntry[]
  onOpen(entry: PluginCatalogEntry): void
  onSwitch: FeatureSwitch
  onBack(): void
}

/** All features that are being tried out. */
export function ExperimentsPage({ rows, onOpen, onSwitch, onBack }: ExperimentsPageProps): ReactNode {
  const heading = useRef<HTMLHeadingElement>(null)
  // Runs once, when the page appears, so that keyboard and screen reader users begin at its title.
  // The heading can take focus from code because of its tabIndex of -1, which keeps it out of the
  // tab order. preventScroll leaves the scroll position alone.
  useEffect(() => heading.current?.focus({ preventScroll: true }), [])
  return (
    <div className={styles.page}>
      <header className={styles.experiments}>
        <IconButton label={translate('nav.back')} icon={<ArrowLeftIcon />} onClick={onBack} />
        <h1 ref={heading} tabIndex={-1}>
          {translate('plugins.experimental_title')}
        </h1>
      </header>
      <ExperimentalFeatureList expanded {...{ rows, onOpen, onSwitch }} />
    </div>
  )
}
