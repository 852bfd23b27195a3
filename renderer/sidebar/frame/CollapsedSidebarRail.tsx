import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PanelLeftIcon } from '#renderer/kit/icons/icons.ts'
import { VuzezNavButton } from '#renderer/sidebar/slots.ts'
import styles from './rail.module.css'

/** What is left of the sidebar while it is away, at the start of a view's header. */
export function CollapsedSidebarRail() {
  useLocale()
  const setLeft = useLayout(({ setLeft }) => setLeft)
  return (
    <div className={styles.rail} data-sidebar-rail>
      <IconButton
        label={translate('nav.show_sidebar')}
        icon={<PanelLeftIcon />}
        onClick={() => setLeft(true)}
        data-show-sidebar
      />
      <VuzezNavButton collapsed />
    </div>
  )
}
