/** The first step: everyone who can think for the Engine, and one field to look for them or to paste a key into. */
import { type ReactNode, useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { AgentMark } from '#renderer/connect/agents/AgentMark.tsx'
import { agentStatusLine } from '#renderer/connect/agents/lines.ts'
import styles from '#renderer/connect/connect.module.css'
import { Step } from '#renderer/connect/dialog/Step.tsx'
import { Onward, Row, useKeptHeight } from '#renderer/connect/rows.tsx'
import { compactSearchText } from '#renderer/foundation/engine/names.ts'
import { isProviderPickable } from '#renderer/foundation/engine/providerRules.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { listedAgents, type ProviderGroup, providerSections } from './groups.ts'
import { matchPastedKey, type PastedKey } from './pastedKey.ts'
import { ProviderGroupRow } from './rows.tsx'

const firstAgents = 3

interface ProviderListProps {
  providers: readonly EngineProvider[]
  current: string | null
  services: readonly ExternalAgent[]
  onPick(provider: EngineProvider): void
  onGroup(group: ProviderGroup): void
  onPasteKey(pasted: PastedKey): void
  onAgent(service: ExternalAgent): void
  /** Below the list. */
  children?: ReactNode
}

export function ProviderList(props: ProviderListProps): ReactNode {
  const { providers, current, services, onPick, onGroup, onPasteKey, onAgent, children } = props
  const [search, setSearch] = useState('')
  const [showsAgents, setShowsAgents] = useState(false)
  const [showsOthers, setShowsOthers] = useState(false)
  const isSearching = compactSearchText(search) !== ''
  const list = useKeptHeight(isSearching)

  const agents = listedAgents(services, search)
  const shownAgents = isSearching || showsAgents ? agents : agents.slice(0, firstAgents)
  const { connected, suggested, others } = useMemo(
    () => providerSections(providers, current, search),
    [providers, current, search],
  )
  const entries = [...connected, ...suggested, ...others]
  const isFolded = !isSearching && connected.length + suggested.length > 0

  function change(text: string) {
    const pasted = matchPastedKey(text, providers)
    if (pasted) onPasteKey(pasted)
    else setSearch(text)
  }

  /** The button goes, so the focus goes on to the first row that has come. */
  function showMore(show: () => void) {
    const rows = () => [...(list.current?.querySelectorAll<HTMLElement>('[data-row]') ?? [])]
    const before = new Set(rows())
    flushSync(show)
    rows()
      .find((row) => !before.has(row))
      ?.focus()
  }

  function takeOnly() {
    if (!isSearching || entries.length + agents.length !== 1) return
    const only = entries[0]?.members[0]
    if (only && isProviderPickable(only, current)) onPick(only)
    if (agents[0]) onAgent(agents[0])
  }

  // Beside agents, all providers together have a heading of their own.
  const Part = agents.length > 0 && entries.length > 0 ? 'h4' : 'h3'
  const section = (heading: string, groups: ProviderGroup[], isShown = true) =>
    groups.length > 0 && (
      <section aria-label={heading}>
        <Part className={styles.part}>{heading}</Part>
        {isShown &&
          groups.map((group) => <ProviderGroupRow key={group.name} {...{ group, current, onPick, onGroup }} />)}
      </section>
    )

  return (
    <Step>
      <SearchField
        marker="connect-search"
        label={translate('connect.search_or_paste')}
        placeholder={translate('connect.search_or_paste')}
        value={search}
        onValueChange={change}
        onSubmit={takeOnly}
        count={isSearching ? entries.length + agents.length : undefined}
      />
      <div ref={list} className={`scroll ${styles.list}`} data-long="" data-provider-list="">
        {shownAgents.length > 0 && (
          <section aria-label={translate('model.agents')}>
            <h3 className={styles.heading}>{translate('model.agents')}</h3>
            {shownAgents.map((service) => (
              <Row
                key={service.id}
                data-connect-agent={service.id}
                mark={<AgentMark service={service} />}
                name={service.name}
                line={agentStatusLine(service)}
                end={<Onward />}
                onClick={() => onAgent(service)}
              />
            ))}
          </section>
        )}
        {agents.length > shownAgents.length && (
          <Button
            variant="ghost"
            data-size="compact"
            className={styles.more}
            onClick={() => showMore(() => setShowsAgents(true))}
          >
            {translate('overview.all_agents')}
          </Button>
        )}
        {agents.length > 0 && entries.length > 0 && <h3 className={styles.heading}>{translate('model.providers')}</h3>}
        {section(translate('connect.set_up'), connected)}
        {section(translate('connect.suggested'), suggested)}
        {section(
          isFolded ? translate('connect.more_n', { n: others.length }) : translate('connect.all'),
          others,
          !isFolded || showsOthers,
        )}
        {isFolded && !showsOthers && others.length > 0 && (
          <Button
            variant="ghost"
            data-size="compact"
            className={styles.more}
            data-connect-show-all=""
            onClick={() => showMore(() => setShowsOthers(true))}
          >
            {translate('connect.show_all_n', { n: entries.length })}
          </Button>
        )}
        {entries.length + agents.length === 0 && !children && (
          <p className={styles.line}>{translate('connect.no_providers')}</p>
        )}
        {children || <p className={styles.note}>{translate('connect.own_server')}</p>}
      </div>
    </Step>
  )
}
