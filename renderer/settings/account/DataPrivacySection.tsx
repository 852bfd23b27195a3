/*
 * Offers a download of the account's data and shows and changes the state of its deletion. A store
 * made for one person does the work: the buttons call it, and its snapshot comes back with whether
 * it is busy, the deletion and a note. One `busy` holds back the buttons of both rows, so an
 * export and a change of the deletion are not started side by side from here.
 */
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react'
import type { AccountDeletion } from '#core/records/account.ts'
import { hasSupport } from '#core/support.ts'
import { createAccountPrivacyStore, deletionAction, deletionStatusKey } from '#renderer/foundation/accountPrivacy.ts'
import { formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import styles from './account.module.css'

/**
 * The day is added just for a scheduled deletion that has an end. In any other case, null
 * included, the status stands alone.
 */
function statusOf(deletion: AccountDeletion | null): string {
  const status = translate(deletionStatusKey(deletion))
  const ends = deletion?.status === 'scheduled' && deletion.hardDeleteAt
  return ends ? translate('common.pair', { a: status, b: formatMonthDay(Date.parse(ends)) }) : status
}

/** A copy of what the account knows, and its end. */
export function DataPrivacySection({ person }: { person: string }): ReactNode {
  const { api } = useSettingsWindow()
  // Made once, at the first draw. A later change of `person` alone would keep the old store, so
  // whoever draws this must give it a key by person.
  const [store] = useState(() => createAccountPrivacyStore(api, person))
  // `note` is the key of a text and is translated below. 'session.reauth_required' is left out
  // there, so that one adds no line.
  const { busy, deletion, note } = useSyncExternalStore(store.subscribe, store.snapshot)
  // Reads the state when the section appears. `void` keeps the result of `refresh` from being
  // returned, as React would take it for a cleanup.
  useEffect(() => void store.refresh(), [store])
  // Decides whether there is a second button and also names it, so each action needs a text under
  // `privacy.`.
  const action = deletionAction(deletion)
  // Once a deletion is known, a reload leaves its status on view. With none known, the placeholder
  // stands in while the store is busy, and the status does not claim anything yet.
  const isUnread = busy && !deletion
  return (
    <SettingsSection title={translate('privacy.title')}>
      <div data-setting="data_privacy">
        <SettingRow
          id="privacy_export"
          label={translate('privacy.export')}
          control={
            <Button disabled={busy} data-privacy-export="" onClick={() => void store.download()}>
              {translate('privacy.export')}
            </Button>
          }
        />
        <SettingRow
          id="privacy_deletion"
          label={translate('privacy.account_deletion')}
          line={
            isUnread ? (
              <>
                <span role="status" className="unseen">
                  {translate('composer.menu_loading')}
                </span>
                <Skeleton width={140} height={14} delay={150} />
              </>
            ) : (
              <span role="status">{statusOf(deletion)}</span>
            )
          }
          control={
            <>
              <Button variant="ghost" disabled={busy} onClick={() => void store.refresh()}>
                {translate('action.reload')}
              </Button>
              {action && (
                <Button disabled={busy} data-privacy-deletion={action} onClick={() => void store.change()}>
                  {translate(`privacy.${action}`)}
                </Button>
              )}
            </>
          }
          below={
            <div className={styles.consequences}>
              <p>{translate('privacy.consequences')}</p>
              {hasSupport && <p>{translate('privacy.help')}</p>}
              {note && note !== 'session.reauth_required' && <p role="status">{translate(note)}</p>}
            </div>
          }
        />
      </div>
    </SettingsSection>
  )
}
