/** A word to one of the conversations that work here. */
import { type FormEvent, type ReactNode, useContext, useState } from 'react'
import { deliverTo } from '#renderer/composer/sending/outboxes.ts'
import { HostContext, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowUpIcon, ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import styles from './coordinator.module.css'

export function DelegateForm({ workers }: { workers: readonly WorkerRow[] }): ReactNode {
  const host = useContext(HostContext)
  const registry = useRegistry()
  const brief = useKeptText('work:brief')
  /** Whom the words are for, kept as they are. Once they were sent there, both have the same key. */
  const meant = useKeptText('work:brief-for')
  const [chosen, choose] = useState('')
  const meantId = brief.text && meant.text
  const find = (id: string) => workers.find((worker) => worker.id === id)
  // Whoever isn't listed any more is nobody else.
  const target = meantId ? find(meantId) : (find(chosen) ?? workers[0])
  const [standing, setStanding] = useState<'busy' | 'error' | 'held' | { sentTo: string } | null>(null)
  const text = brief.text.trim()
  const canSend = text !== '' && target !== undefined && standing !== 'busy'

  async function send(event: FormEvent) {
    event.preventDefault()
    if (!canSend || !host) return
    // The same words to the same one arrive once, however often they are sent.
    const wasTried = meant.text === target.id && meant.key === brief.key
    const key = (wasTried && brief.key) || newOperationKey()
    mean(target.id)
    meant.send(key)
    brief.send(key)
    setStanding('busy')
    const written = brief.text
    const { kind, held } = await deliverTo(registry, host, target.id, { text, key })
    if (kind !== 'ok') return setStanding(held ? 'held' : 'error')
    setStanding({ sentTo: target.title })
    brief.finish(written)
  }

  /** Whoever writes writes to somebody, also when another one comes first meanwhile. */
  function mean(id: string) {
    choose(id)
    if (meant.text !== id) meant.write(id)
  }

  const label = translate('work.coordinator.delegate_target')
  const name = target?.title ?? '—'
  return (
    <form className={styles.delegate} aria-label={translate('work.coordinator.delegate_label')} onSubmit={send}>
      <textarea
        rows={2}
        dir="auto"
        aria-label={translate('work.coordinator.delegate_label')}
        placeholder={translate('work.coordinator.delegate_placeholder')}
        value={brief.text}
        onChange={({ target: field }) => {
          if (target) mean(target.id)
          brief.write(field.value)
        }}
      />
      <div className={styles.controls}>
        <OptionMenu
          label={label}
          align="start"
          trigger={
            <button type="button" aria-label={`${label}: ${name}`}>
              <span className="cut">{name}</span>
              <ChevronDownIcon size={12} />
            </button>
          }
          groups={[
            {
              value: target?.id ?? null,
              options: workers.map(({ id, title }) => ({ value: id, label: title })),
              onChange: mean,
            },
          ]}
        />
        <IconButton
          type="submit"
          label={translate('work.coordinator.delegate_send')}
          icon={<ArrowUpIcon />}
          disabled={!canSend}
          focusableWhenDisabled
        />
      </div>
      {!target && <p role="alert">{translate('work.coordinator.delegate_gone')}</p>}
      {standing === 'error' && <p role="alert">{translate('work.coordinator.delegate_error')}</p>}
      {standing === 'held' && <p role="alert">{translate('queue.held')}</p>}
      {standing && typeof standing === 'object' && (
        <p role="status">{translate('work.coordinator.delegate_sent', { target: standing.sentTo })}</p>
      )}
    </form>
  )
}
