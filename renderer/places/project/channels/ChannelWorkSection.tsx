/** Lets the owner choose which work of the project each of their private chats opens. */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from '#renderer/places/project/project.module.css'
import { type ChannelWork, loadChannelWorkOf } from './candidates.ts'
import { ChannelWorkCard } from './ChannelWorkCard.tsx'
import type { ChannelWorkDestination } from './client.ts'

interface ChannelWorkSectionProps {
  project: string
  person: string
  onOpenSession(id: string): void
}

export function ChannelWorkSection({ project, person, onOpenSession }: ChannelWorkSectionProps): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const [work, setWork] = useState<ChannelWork | null>(null)
  const [isIncomplete, setIncomplete] = useState(false)
  const [message, setMessage] = useState<TextKey | null>(null)
  const [readings, setReadings] = useState(0)
  const [isLocked, setLocked] = useState(false)
  const locked = useRef(false)
  const [begin] = useState(latest)

  const load = useCallback(async () => {
    const isLatest = begin()
    const found = await loadChannelWorkOf(api, person, project, isLatest)
    if (!isLatest()) return
    setWork(found)
    setIncomplete(false)
    setReadings((count) => count + 1)
  }, [api, person, project, begin])
  useEffect(() => {
    void load()
    return () => void begin()
  }, [load, begin])
  // Chats are linked elsewhere.
  useEffect(() => listen(window, 'focus', () => void (locked.current || load())), [load])

  const [section] = useState(() => ({
    lock() {
      if (locked.current) return false
      locked.current = true
      setLocked(true)
      return true
    },
    unlock() {
      locked.current = false
      setLocked(false)
    },
    withdraw(destination: ChannelWorkDestination, isUnsure = false) {
      const isOther = ({ linkId }: ChannelWorkDestination) => linkId !== destination.linkId
      setWork((now) => now && { ...now, destinations: now.destinations.filter(isOther) })
      setIncomplete(true)
      if (isUnsure) setMessage('settings.save_unconfirmed')
    },
  }))
  const reconcile = (why: TextKey) => {
    setMessage(why)
    void load()
  }

  if (!work || (work.destinations.length === 0 && message === null)) return null
  return (
    <section data-channel-work="">
      <h2>{translate('channel_work.title')}</h2>
      <p className={styles.quiet}>{translate('channel_work.description')}</p>
      {message !== null && <Notice onDismiss={() => setMessage(null)}>{translate(message)}</Notice>}
      {isIncomplete && work.destinations.length > 0 && (
        <Notice
          tone="warning"
          action={{ label: translate('projects.retry'), onPress: () => void (isLocked || load()) }}
        >
          {translate('channel_work.incomplete')}
        </Notice>
      )}
      <ul>
        {work.destinations.map((destination) => (
          <ChannelWorkCard
            key={`${destination.channel} ${destination.linkId} ${destination.agentId}`}
            {...{ destination, project, person, onOpenSession }}
            candidates={work.candidates}
            section={{ ...section, readings, isLocked, reconcile }}
          />
        ))}
      </ul>
    </section>
  )
}
