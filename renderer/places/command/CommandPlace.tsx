/** What the person has, what it costs, and what of it needs them. It changes nothing itself. */
import { type ReactNode, useState } from 'react'
import { isCommandSectionAvailable } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PlaceActions } from '#renderer/places/frame/PlaceFrame.tsx'
import { CommandAgentsSection } from './CommandAgentsSection.tsx'
import styles from './command.module.css'
import { CommandEnvironmentsSection } from './CommandEnvironmentsSection.tsx'
import { CommandModelsSection } from './CommandModelsSection.tsx'
import { CommandPluginsSection } from './CommandPluginsSection.tsx'

export function CommandPlace(): ReactNode {
  // The result isn't used. The call is here so that the texts below are rendered anew when the
  // language changes.
  useLocale()
  // A count and not a flag: presses give 1, 2, 3, and each new value sets off the effects that
  // depend on it, where a flag left at true would do so once. Zero stands for never pressed, which
  // `CommandEnvironmentsSection` relies on.
  const [refreshes, setRefreshes] = useState(0)
  // One press reaches all the sections shown, and each takes the count in its own way. A section
  // that isn't available is not mounted at all, so it loads nothing.
  return (
    <div className={styles.command}>
      <PlaceActions>
        <Button variant="ghost" className={styles.refresh} onClick={() => setRefreshes((count) => count + 1)}>
          {translate('command.refresh')}
        </Button>
      </PlaceActions>
      <p className={styles.subtitle}>{translate('command.sub')}</p>
      {isCommandSectionAvailable('models') && <CommandModelsSection refreshes={refreshes} />}
      {isCommandSectionAvailable('agents') && <CommandAgentsSection refreshes={refreshes} />}
      {isCommandSectionAvailable('environments') && <CommandEnvironmentsSection refreshes={refreshes} />}
      {isCommandSectionAvailable('plugins') && <CommandPluginsSection refreshes={refreshes} />}
    </div>
  )
}
