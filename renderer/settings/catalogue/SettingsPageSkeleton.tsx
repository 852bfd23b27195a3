import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'

/** Stands for a page that is still being fetched. */
export const SettingsPageSkeleton = (): ReactNode => (
  <div role="status" aria-busy aria-label={translate('settings.loading')} className={styles.section}>
    <Skeleton shape="text" lines={2} width="45%" delay={100} />
    <Skeleton height={88} delay={100} />
    <Skeleton height={120} delay={100} />
  </div>
)
