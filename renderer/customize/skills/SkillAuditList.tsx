import type { ReactNode } from 'react'
import type { SkillAudit } from '#core/engine/skills.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import styles from './skills.module.css'
import { skillNeedsReview } from './useSkillAudits.ts'

const trustWords = ['untrusted', 'trust_stale', 'trusted_for_digest', 'legacy_advisory', 'not_applicable'] as const
const integrityWords = ['healthy', 'local_content_drift', 'broken_managed_install', 'legacy_metadata_unknown'] as const

/** What the page has no words for is unknown to it. */
const known = <Word extends string>(words: readonly Word[], word: string): Word | 'unknown' =>
  words.find((one) => one === word) ?? 'unknown'

export function SkillAuditList({ audit }: { audit: SkillAudit }): ReactNode {
  const trust = translate(`skills.trust.${known(trustWords, audit.trust)}`)
  return (
    <div>
      <dl className={styles.audit}>
        <dt>{translate('skills.audit.trust')}</dt>
        <dd>{skillNeedsReview(audit) ? <StatusLine state="needs-you" word={trust} /> : trust}</dd>
        <dt>{translate('skills.audit.integrity')}</dt>
        <dd>{translate(`skills.integrity.${known(integrityWords, audit.integrity)}`)}</dd>
        <dt>{translate('skills.audit.digest')}</dt>
        <dd>
          <code className="cut" title={audit.digest.value ?? undefined}>
            {audit.digest.value ?? '—'}
          </code>
        </dd>
      </dl>
      {audit.warnings.map((warning) => (
        <p key={warning} className={styles.warning}>
          {warning}
        </p>
      ))}
    </div>
  )
}
