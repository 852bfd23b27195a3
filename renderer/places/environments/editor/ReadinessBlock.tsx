/*
 * Tells what an environment's next start can count on, as one block of the editor. Readiness and
 * idle time share a line, followed by a hint about deletion or trouble and by the build's id. It
 * only reads the environment it is given.
 */
import type { ReactNode } from 'react'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { lifecycleTrouble } from '#renderer/foundation/cloud/records.ts'
import { troubleWords } from '#renderer/foundation/cloud/words.ts'
import { formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { FormBlock, Hint, Says } from '#renderer/places/environments/sheet/FormBlock.tsx'

function readyWords({ state, savedAt }: CloudEnvironment['warm']): string {
  // False unless the state is 'ready'. If the time gives no words, a 'ready' environment ends up
  // with the 'ready_none' text as well.
  const when = state === 'ready' && formatRelativeTime(savedAt)
  if (when) return translate('environments.ready', { when })
  return translate(state === 'stale' || state === 'blocked' ? `environments.ready_${state}` : 'environments.ready_none')
}

/** What the next start has to begin from. */
export function ReadinessBlock({ environment }: { environment: CloudEnvironment }): ReactNode {
  const { warm, idleMinutes, lifecycle, name } = environment
  const trouble = lifecycleTrouble(lifecycle)
  // A missing or zero number of minutes is falsy and is filtered out below, leaving the readiness
  // words alone.
  const idle = idleMinutes && translate('environments.idle', { n: idleMinutes })
  // A pending deletion takes precedence over trouble, so at most one of the two hints is shown.
  return (
    <FormBlock title={translate('environments.state')}>
      <Says data-environment-ready={warm.state} data-state={warm.state}>
        {warm.state === 'ready' && <StateGlyph state="ready" size={12} />}
        {[readyWords(warm), idle].filter(Boolean).join(' ')}
      </Says>
      {lifecycle?.deletionPending ? (
        <Hint data-environment-deleting="">{translate('env.delete_stopped', { name })}</Hint>
      ) : (
        trouble && <Hint data-environment-trouble={trouble.kind}>{troubleWords(trouble)}</Hint>
      )}
      {warm.buildId && (
        <Hint>
          <code>{warm.buildId}</code>
        </Hint>
      )}
    </FormBlock>
  )
}
