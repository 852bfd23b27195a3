/** How much of the cloud the organization has used this month, and how much it may. */
import { type FormEvent, type ReactNode, useId, useState } from 'react'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Input } from '#renderer/kit/field/Input.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Meter } from '#renderer/kit/slider/Meter.tsx'
import { loadUsageCap, saveUsageCap } from '#renderer/settings/organization/client.ts'
import { type OrgLoad, useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import styles from '#renderer/settings/organization/organization.module.css'
import { Refused } from '#renderer/settings/organization/pieces.tsx'
import type { OrgUsageCap } from '#renderer/settings/organization/records.ts'
import { useOrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { nextResetDate, orgRefusalText } from '#renderer/settings/organization/words.ts'
import { settingsKitStyles, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { readLimit } from './limit.ts'
import { limitOf, percentageOf, requestsOf } from './usage.ts'

/**
 * With no organization the optional chain gives undefined, so the notice shows just as it does for
 * someone without the right to read billing. The check sits outside Usage so that its loading hook
 * isn't mounted for people who may not read the answer.
 */
export const UsagePage = (): ReactNode =>
  useOrganization()?.can('org.billing.read') ? <Usage /> : <Notice title={translate('org.usage.billing_only')} />

function Usage() {
  const mayWrite = useOrganization()?.can('org.billing.write') === true
  const usage = useOrgLoad(loadUsageCap)
  // Null both while nothing is loaded and when there is no cap, which is why the gauge below also
  // asks for usage.value before it says there is no limit.
  const limit = limitOf(usage.value)
  const used = requestsOf(usage.value)
  // A limit of null or 0 stays falsy here, and the gauge then shows the count without a bar. That
  // also keeps percentageOf from dividing by zero.
  const of = limit && translate('org.usage.of', { used: formatNumber(used), limit: formatNumber(limit) })
  const date = nextResetDate()
  return (
    <>
      <SettingsSection
        title={translate('org.usage.this_month')}
        action={<span className={settingsKitStyles.line}>{translate('org.usage.resets', { date })}</span>}
        below={<Refused refusal={usage.refusal} retry={usage.reload} />}
      >
        {usage.value && (
          <div className={styles.gauge} data-org-usage="">
            {limit && of ? (
              <Meter label={translate('org.usage.requests')} value={percentageOf(used, limit)} valueText={of} />
            ) : (
              translate('org.usage.requests_no_limit', { used: formatNumber(used) })
            )}
          </div>
        )}
      </SettingsSection>
      <SettingsSection>
        {mayWrite ? (
          <LimitRow usage={usage} />
        ) : (
          <SettingRow
            id="org_limit"
            label={translate('org.usage.limit')}
            line={
              limit
                ? translate('org.usage.limit_line', { limit: formatNumber(limit), date })
                : translate('org.usage.no_limit')
            }
          />
        )}
      </SettingsSection>
    </>
  )
}

/**
 * The assertion on the organization holds because Usage renders this row only after
 * can('org.billing.write') was true, which needs an organization.
 */
function LimitRow({ usage }: { usage: OrgLoad<OrgUsageCap> }) {
  const { organization } = useOrganization()!
  // Plain digits without grouping, or '' for no limit. It is compared with the field as a string,
  // so "1,000" differs from a stored "1000" and can still be sent.
  const stored = String(limitOf(usage.value) ?? '')
  // The organization's id is part of the key, so a draft for one organization doesn't turn up in
  // the field of another.
  const kept = useKeptText(`monthly limit ${organization.id}`)
  /** Nothing is a limit, too: none. */
  const [isEmptied, setEmptied] = useState(false)
  // Set when saving, not while typing, and cleared by the next change in the field.
  const [isOdd, setOdd] = useState(false)
  const { refusal, forget, isBusy, change } = useOrgChange(usage.reload)
  const labelId = useId()
  const problemId = useId()
  // An empty kept text means there is no draft, so it can't also mean an emptied field. With 500
  // stored and the field cleared, kept.text is '' and isEmptied is true, which gives ''. Without
  // the flag the field would jump back to 500.
  const text = kept.text || (isEmptied ? '' : stored)
  const isReady = usage.value !== null

  function write(next: string) {
    setEmptied(next === '')
    setOdd(false)
    // Typing the stored value again drops the draft, so the field follows the stored value from
    // then on.
    kept.write(next === stored ? '' : next)
  }
  async function save(event: FormEvent) {
    event.preventDefault()
    // Until the value is loaded, '' in the field says nothing about the limit, so it must not be
    // sent as "none". The conditions of the button are repeated here for a submit that doesn't
    // come from it.
    if (!isReady || isBusy || text === stored) return
    const limit = readLimit(text)
    setOdd(limit === undefined)
    // An earlier refusal is dropped as well. Otherwise it would come back as the problem as soon
    // as typing clears isOdd.
    if (limit === undefined) return forget()
    const act = (place: Parameters<typeof saveUsageCap>[0]) => saveUsageCap(place, limit)
    const isDone =
      limit === null
        ? await change(act, 'org.usage.cleared')
        : await change(act, 'org.usage.set', { limit: formatNumber(limit) })
    // The draft stays after a refusal, so it can be corrected and sent again.
    if (!isDone) return
    kept.finish(text)
    // By now change has waited for the reload, so the field can fall back to the new stored value.
    // The flag goes only if emptiness was what was sent: if 500 was sent and the field was cleared
    // meanwhile, that clearing stays.
    if (text === '') setEmptied(false)
  }

  const problem = isOdd ? translate('org.usage.whole_number') : refusal && orgRefusalText(refusal)
  return (
    <SettingRow
      id="org_limit"
      labelId={labelId}
      label={translate('org.usage.limit')}
      line={translate('org.usage.limit_help')}
      extra={
        problem && (
          <p id={problemId} role="alert" className={settingsKitStyles.problem}>
            {problem}
          </p>
        )
      }
      control={
        <form className={styles.limit} onSubmit={(event) => void save(event)}>
          <Input
            className={fields.box}
            aria-labelledby={labelId}
            aria-describedby={problem ? problemId : undefined}
            aria-invalid={isOdd || undefined}
            inputMode="numeric"
            autoComplete="off"
            placeholder={translate('org.usage.none_placeholder')}
            value={text}
            disabled={!isReady}
            maxLength={30}
            onValueChange={write}
          />
          <Button type="submit" disabled={!isReady || text === stored} focusableWhenDisabled loading={isBusy}>
            {translate('org.usage.save')}
          </Button>
        </form>
      }
    />
  )
}
