/*
 * Lists what a plugin may do once it is on, as `permissionsOf` reads it from the review, or says
 * that it asks for nothing.
 */
import type { ReactNode } from 'react'
import type { PluginReview } from '#core/engine/plugins.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { permissionsOf } from './permissions.ts'
import styles from './review.module.css'

export function PluginCanSection({ review }: { review: PluginReview }): ReactNode {
  // Worked out anew from the review at each render, so when a changed review is passed in, the
  // list changes with it and no old permission lingers.
  const permissions = permissionsOf(review)
  return (
    <DetailBlock title={translate('plugins.can_title')}>
      {permissions.length === 0 && <p className={styles.remark}>{translate('plugins.can_nothing')}</p>}
      <ul className={styles.can}>
        {permissions.map(({ icon: Icon, text, code }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two can be alike, and none may be missing
          <li key={at}>
            <Icon />
            <span>
              {text} {code && <code>{code}</code>}
            </span>
          </li>
        ))}
      </ul>
    </DetailBlock>
  )
}
