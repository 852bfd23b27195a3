/** One setting: what it is, and the control that changes it. */
import { type MouseEvent, type ReactNode, useId, useSyncExternalStore } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { HOST_KIND } from '#renderer/foundation/page/host.ts'
import { readHash, subscribeHash } from '#renderer/foundation/routes/hash.ts'
import { parseRoute, routeHash } from '#renderer/foundation/routes/routes.ts'
import type { SettingsPageId } from '#renderer/foundation/routes/settingsPages.ts'
import { slot } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { type Segment, SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { LinkIcon, LockIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import styles from './settings.module.css'

/** The page that a row stands on; the settings know. */
export const pageOfSetting = slot((_row: string): SettingsPageId | null => null)

export interface SettingRowProps {
  id: string
  label?: ReactNode
  /** The id of its label, for a control that is named by it. */
  labelId?: string
  line?: ReactNode
  control?: ReactNode
  /** Whose value it is, and when it applies. */
  origin?: ReactNode
  /** Below the line: a problem, for one. */
  extra?: ReactNode
  /** Below all of it, and as wide. */
  below?: ReactNode
  mark?: ReactNode
  unavailable?: boolean
  /** The organization that sets this for everybody. */
  locked?: string | null
}

export function SettingRow(props: SettingRowProps): ReactNode {
  const { id, label, line, control, origin, extra, below, mark, unavailable, locked } = props
  useLocale()
  const ownId = useId()
  const { labelId = ownId } = props
  return (
    <div
      className={styles.row}
      data-setting={id}
      data-unavailable={unavailable ? '' : undefined}
      data-locked={locked ? '' : undefined}
    >
      {mark}
      <div className={styles.words}>
        <div className={styles.label}>
          <span id={labelId} data-setting-label="">
            {label}
          </span>
          {origin && <span className={`${styles.origin} cut`}>{origin}</span>}
          {HOST_KIND === 'web' && <SettingCopyLink {...{ id, label }} />}
        </div>
        {line && <p className={styles.line}>{line}</p>}
        {extra}
      </div>
      {(control || locked) && (
        <div className={styles.control}>
          {locked && (
            <span className={styles.hint} data-set-by="">
              <span className={styles.setBy}>{translate('org.set_by', { org: locked })}</span>
              <LockIcon size={14} />
            </span>
          )}
          {control && (locked ? <Locked label={labelId}>{control}</Locked> : <div>{control}</div>)}
        </div>
      )}
      {below && <div className={styles.below}>{below}</div>}
    </div>
  )
}

/** Takes no input. Unlike something inert, it can still be read: its value is what counts for the person. */
const Locked = ({ label, children }: { label: string; children: ReactNode }) => (
  <fieldset disabled className={styles.locked} aria-labelledby={label}>
    {children}
  </fieldset>
)

interface SelectSettingRowProps<Value extends string> extends Omit<SettingRowProps, 'control' | 'mark'> {
  value: Value
  options: readonly Segment<Value>[]
  onValueChange(value: Value): void
  disabled?: boolean
}

export function SelectSettingRow<Value extends string>(props: SelectSettingRowProps<Value>): ReactNode {
  const { value, options, onValueChange, disabled, ...row } = props
  const labelId = useId()
  const control = <SegmentedControl {...{ value, options, onValueChange, disabled }} aria-labelledby={labelId} />
  return <SettingRow {...row} {...{ labelId, control }} />
}

/** Where pages have addresses that one can pass on, each row has one. */
export function SettingCopyLink({ id, label }: Pick<SettingRowProps, 'id' | 'label'>): ReactNode {
  useLocale()
  const toasts = useToastManager()
  const route = parseRoute(useSyncExternalStore(subscribeHash, readHash))
  const page = pageOfSetting(id)
  if (route.kind !== 'settings' || !page) return null

  const hash = routeHash({ kind: 'settings', page, row: id, project: route.project })
  const action = translate('connect.copy_link')
  const name = typeof label === 'string' ? translate('common.pair', { a: action, b: label }) : action

  function copy(event: MouseEvent) {
    if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return
    // Where nothing can be copied, the link is followed and the address bar has it.
    if (!copyText(new URL(hash, location.href).href)) return
    event.preventDefault()
    toasts.add({ title: translate('action.copied') })
  }

  return (
    <a href={hash} title={name} aria-label={name} className={styles.link} data-setting-link={id} onClick={copy}>
      <LinkIcon size={14} />
    </a>
  )
}
