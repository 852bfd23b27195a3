/*
 * Shows what would come of importing a plugin made for the bmh harness. `bmhPreviewBands` sorts
 * the preview into what is ready, what is required and what is skipped, and a band without entries
 * gets no block. The raw diagnostics come last, in a section that can be folded.
 */
import type { ReactNode } from 'react'
import { type BmhBands, type BmhImportPreview, bmhPreviewBands } from '#renderer/apps/records/bmh.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { ContentHashPin } from './ContentHashPin.tsx'
import styles from './review.module.css'

interface BmhPreviewViewProps {
  preview: BmhImportPreview
  /** Where it doesn't stand beside it already. */
  showHash?: boolean
}

/** What of a plugin for the bmh harness works here, what that needs, and what stays behind. */
export function BmhPreviewView({ preview, showHash = true }: BmhPreviewViewProps): ReactNode {
  // The heading is put together from these: an empty `source_package` gives way to `plugin_name`,
  // and a missing version takes its separator with it. 'notes' and '1.2.0' give 'notes · 1.2.0';
  // without a version it is just 'notes'.
  const { source_package, plugin_name, source_version, diagnostics } = preview.conversion
  const { ready, requirements, skipped } = bmhPreviewBands(preview)
  return (
    <section aria-live="polite" className={styles.bmh} data-bmh-preview="">
      <h3>{[source_package || plugin_name, source_version].filter(Boolean).join(' · ')}</h3>
      {ready.length > 0 && (
        <DetailBlock title={translate('plugins.bmh.ready_title')}>
          {ready.map(({ label, items }) => (
            <p key={label}>
              <b>{translate(label)}</b> <code>{items.join(', ')}</code>
            </p>
          ))}
        </DetailBlock>
      )}
      {requirements.length > 0 && (
        <DetailBlock title={translate('plugins.bmh.needs_title')}>
          {requirements.map((need) => (
            <p key={need.kind}>
              <Requirement {...need} />
            </p>
          ))}
        </DetailBlock>
      )}
      {skipped.length > 0 && (
        <DetailBlock title={translate('plugins.bmh.not_imported_title')}>
          {skipped.map(({ label, reason }) => (
            <p key={`${label} ${reason}`}>
              {label} {reason && <small>{reason}</small>}
            </p>
          ))}
        </DetailBlock>
      )}
      {showHash && <ContentHashPin hash={preview.content_hash} state="needs_review" />}
      {diagnostics.length > 0 && (
        <CollapsibleSection title={translate('plugins.details')}>
          {diagnostics.map((text) => (
            <p key={text}>{text}</p>
          ))}
        </CollapsibleSection>
      )}
    </section>
  )
}

/**
 * Words one requirement by its kind. 'native' is a fixed sentence and leaves out its items; any
 * kind but 'native' and 'network' falls through to the Node text, so a new kind needs its own
 * branch here. Without items `list` is false, which React renders as nothing.
 */
function Requirement({ kind, items }: BmhBands['requirements'][number]) {
  if (kind === 'native') return translate('plugins.bmh_host')
  const list = items.length > 0 && <code>{items.join(', ')}</code>
  if (kind === 'network') {
    return (
      <>
        <b>{translate('plugins.can.reach')}</b> {list}
      </>
    )
  }
  return (
    <>
      {translate('plugins.bmh_node')} {list}
    </>
  )
}
