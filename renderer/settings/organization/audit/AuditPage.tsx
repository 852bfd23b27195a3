/** What has happened in the organization. It can be searched, taken along, and checked for entries that were changed. */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import type { PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { listOrgMembers, verifyAuditLog } from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import styles from '#renderer/settings/organization/organization.module.css'
import { Refused } from '#renderer/settings/organization/pieces.tsx'
import { SelectButton } from '#renderer/shell/pieces/OptionMenu.tsx'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { AuditRows } from './AuditRows.tsx'
import { actionName, type AuditFilter, filterAuditEvents, type MembersById, membersById } from './describe.ts'
import { auditCsv, auditJson } from './export.ts'
import { readWholeLog, useAuditLog } from './useAuditLog.ts'

const everything: AuditFilter = { query: '', action: null }
const anyAction = 'all'

export function AuditPage(): ReactNode {
  const log = useAuditLog()
  const list = useOrgLoad(listOrgMembers).value?.members
  const members = useMemo(() => membersById(list), [list])
  const [filter, setFilter] = useState(everything)
  const { events, cursor } = log
  const shown = useMemo(() => filterAuditEvents(events ?? [], members, filter), [events, members, filter])
  const actions = useMemo(() => [...new Set(events?.map(({ action }) => action))].sort(), [events])
  const search = translate('org.audit.search')
  const check = useCheck()
  const { exporting, save } = useExport(members, filter)
  return (
    <section className={kit.section}>
      <div className={`${kit.head} ${styles.trailHead}`}>
        {check.verdict && <Verdict {...check.verdict} />}
        <div className={kit.action}>
          {kinds.map((kind) => (
            <Button
              key={kind}
              variant="ghost"
              data-size="compact"
              disabled={shown.length === 0 || exporting !== null}
              focusableWhenDisabled
              loading={exporting === kind}
              onClick={() => void save(kind)}
            >
              {translate(`org.audit.export_${kind}`)}
            </Button>
          ))}
          <Button data-size="compact" loading={check.isBusy} onClick={() => void check.run()}>
            {translate('org.audit.verify')}
          </Button>
        </div>
      </div>
      <Refused refusal={check.refusal} />
      <div className={styles.trailSift}>
        <SearchField
          label={search}
          placeholder={search}
          value={filter.query}
          onValueChange={(query) => setFilter((now) => ({ ...now, query }))}
        />
        <SelectButton
          label={translate('org.audit.filter_action')}
          value={filter.action ?? anyAction}
          disabled={!events?.length}
          options={[
            { value: anyAction, label: translate('org.audit.filter_all') },
            ...actions.map((value) => ({ value, label: actionName(value) })),
          ]}
          onChange={(action) => setFilter((now) => ({ ...now, action: action === anyAction ? null : action }))}
        />
      </div>
      <Refused refusal={log.refusal} retry={log.retry} />
      {shown.length > 0 ? (
        <div className="card">
          <AuditRows events={shown} members={members} />
        </div>
      ) : events === null ? (
        !log.refusal && <Coming />
      ) : events.length === 0 ? (
        <p className={styles.nothing}>{translate('org.audit.empty')}</p>
      ) : (
        <div className={styles.nothing}>
          <p>{translate('org.audit.no_matches')}</p>
          <Button variant="ghost" onClick={() => setFilter(everything)}>
            {translate('org.audit.clear_filters')}
          </Button>
        </div>
      )}
      {cursor !== null && (
        <Button className={styles.older} loading={log.isAdding} onClick={() => void log.showMore()}>
          {translate('org.audit.more')}
        </Button>
      )}
    </section>
  )
}

function Verdict({ ok, checked }: { ok: boolean; checked: number }) {
  return (
    <p role="status" className={styles.verdict} data-org-verdict={ok ? 'ok' : 'broken'}>
      <StateGlyph state={ok ? 'ready' : 'blocked'} size={14} />
      {ok ? translate('org.audit.verified', { n: formatNumber(checked) }) : translate('org.audit.broken')}
    </p>
  )
}

function useCheck() {
  const { place } = useOrganization()!
  const [isBusy, setBusy] = useState(false)
  const [verdict, setVerdict] = useState<{ ok: boolean; checked: number } | null>(null)
  const [refusal, setRefusal] = useState<PlatformRefusal | null>(null)
  async function run() {
    setBusy(true)
    const answer = await verifyAuditLog(place)
    setBusy(false)
    setRefusal(answer.ok ? null : answer.refusal)
    if (answer.ok) setVerdict(answer.value.verification)
  }
  return { isBusy, verdict, refusal, run }
}

const kinds = ['csv', 'json'] as const
type Kind = (typeof kinds)[number]

/** Takes all that the filter lets through, whether it was shown or not. */
function useExport(members: MembersById, filter: AuditFilter) {
  const { place, organization } = useOrganization()!
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const [exporting, setExporting] = useState<Kind | null>(null)
  const [begin] = useState(latest)
  useEffect(() => () => void begin(), [begin])

  async function save(kind: Kind) {
    const isLatest = begin()
    setExporting(kind)
    const all = await readWholeLog(place, isLatest)
    if (!isLatest()) return
    const events = filterAuditEvents(all ?? [], members, filter)
    const content = kind === 'csv' ? auditCsv(events, members) : auditJson(events, members)
    const path = `${organization.slug || organization.id}-audit-log.${kind}`
    const file = { path, content, encoding: 'utf-8', revision: null, size: null } as const
    const outcome = all ? await api.saveCloudFile(file).catch(() => 'failed') : 'failed'
    if (outcome !== 'cancelled') {
      toasts.add({ title: translateLive(outcome === 'saved' ? 'actions.exported' : 'actions.not_done') })
    }
    setExporting(null)
  }
  return { exporting, save }
}

const Coming = () => (
  <div role="status" aria-busy aria-label={translate('settings.loading')} className={styles.coming}>
    {['a', 'b', 'c', 'd'].map((key) => (
      <Skeleton key={key} height={40} delay={100} />
    ))}
  </div>
)
