import type { ReactNode } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import styles from './status.module.css'

const gigabyte = 1024 ** 3

/** Null while there is room enough, or nobody knows. */
export function useDiskLowNotice(): string | null {
  useLocale()
  const tenths = useHost(({ state: { disk } }) =>
    disk && disk.freeBytes < 2 * gigabyte ? Math.round((disk.freeBytes / gigabyte) * 10) : null,
  )
  return tenths === null ? null : translate('notice.disk_low', { free: `${formatNumber(tenths / 10)} GB` })
}

export function DiskLowLine(): ReactNode {
  const text = useDiskLowNotice()
  if (text === null) return null
  return (
    <p role="status" className={styles.warning} data-disk-low="">
      <WarningIcon size={14} />
      {text}
    </p>
  )
}
