import { type ReactNode, useMemo, useState } from 'react'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import styles from '#renderer/places/project/project.module.css'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import type { Candidate } from './candidates.ts'
import { sameWork } from './client.ts'
import { type CardProps, useChannelCard } from './useChannelCard.ts'

const handsFocusToCard = handsFocusWithin('[data-channel-link]')
const handsFocusToCards = handsFocusWithin('[data-channel-work]')

interface Choice extends Candidate {
  label: string
}

/** The same title and time are told apart by a number. */
export function choicesFor(candidates: readonly Candidate[], agentId: string, locale = getLocale()): Choice[] {
  const times = new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' })
  const labelled = candidates
    .filter(({ target }) => target.agentId === agentId)
    .sort((a, b) => (a.target.rootId < b.target.rootId ? -1 : 1))
    .map((one) => {
      const title = conversationTitle(null, { title: one.title })
      const at = Date.parse(one.updatedAt ?? '')
      return { ...one, label: Number.isNaN(at) ? title : `${title} · ${times.format(at)}` }
    })
  return labelled.map((one) => {
    const alike = labelled.filter(({ label }) => label === one.label)
    return alike.length > 1 ? { ...one, label: `${one.label} (${alike.indexOf(one) + 1})` } : one
  })
}

export function ChannelWorkCard(props: CardProps): ReactNode {
  const { destination, project, candidates, section } = props
  const { channel, workspaceLabel, actorId, agentId, agentName, botUsername } = destination
  const choices = useMemo(() => choicesFor(candidates, agentId), [candidates, agentId])
  const [rootId, choose] = useState('')
  const card = useChannelCard(props, () => choose(''))
  const { selection, message, isBusy } = card
  const work = selection?.work ?? null
  const isOurs = work?.projectId === project && work.agentId === agentId
  const selected = isOurs ? choices.find(({ target }) => sameWork(target, work)) : undefined
  const chosen = choices.find(({ target }) => target.rootId === rootId)
  const isOff = isBusy || section.isLocked
  const name = channel === 'slack' ? 'Slack' : 'Telegram'

  return (
    <li ref={handsFocusToCards} className={styles.chat} data-channel-link={destination.linkId}>
      <BrandMark name={name} service={brandKeyFor(name)} kind="connector" />
      <div>
        <h3>
          {name}
          <span>{[workspaceLabel, actorId].flatMap((one) => (one ? [` · ${one}`] : [])).join('')}</span>
        </h3>
        <small>{agentName || botUsername}</small>
        {!selection ? (
          <p role="status">{translate('composer.menu_loading')}</p>
        ) : (
          <>
            <p>
              {selected
                ? translate('channel_work.selected', { title: selected.label })
                : translate('channel_work.none')}
            </p>
            {selected && selection.command && (
              <p className={styles.command}>
                <span>{translate('channel_work.command')}</span>
                <Button data-size="compact" onClick={() => copyText(selection.command!) && card.say('action.copied')}>
                  {translate('channel_work.copy')}
                </Button>
              </p>
            )}
            <div className={styles.choose}>
              <Select
                className={styles.work}
                label={translate('channel_work.choose')}
                placeholder={translate('channel_work.choose')}
                options={[
                  { value: '', label: translate('channel_work.choose') },
                  ...choices.map(({ target, label }) => ({ value: target.rootId, label })),
                ]}
                value={rootId}
                disabled={isOff}
                onValueChange={choose}
              />
              <Button
                disabled={isOff || !chosen}
                focusableWhenDisabled
                onClick={() => void (chosen && card.save(chosen.target))}
              >
                {translate('projects.instructions.save')}
              </Button>
              {work && (
                <Button
                  ref={handsFocusToCard}
                  variant="ghost"
                  disabled={isOff}
                  focusableWhenDisabled
                  onClick={() => void card.save(null)}
                >
                  {translate('channel_work.clear')}
                </Button>
              )}
              {selected && (
                <Button
                  ref={handsFocusToCard}
                  variant="ghost"
                  disabled={isOff}
                  focusableWhenDisabled
                  onClick={() => void card.open()}
                >
                  {translate('provenance.open')}
                </Button>
              )}
            </div>
          </>
        )}
        {message && <p role="status">{translate(message)}</p>}
      </div>
    </li>
  )
}
