/*
 * Shows the servers found in other programs' settings, grouped by source, with ways to add one,
 * add all that are ready, scan again or choose a file. State lives in the importer's store, made
 * once for an `api`; the buttons call the importer and the panel renders again from the store. A
 * scan starts on mount, and `leave` runs when the panel goes or the importer is replaced. Sources
 * come from `sourcesOf`, and both the summary and the hints about duplicates are worked out from
 * that whole list.
 */
import { type ReactNode, type Ref, useEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SetupSourceView } from '#core/records/connectors.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { ExternalServerRow } from './ExternalServerRow.tsx'
import styles from './import.module.css'
import { readyRows, setupRowKey, setupTargetKey, sourceLabel, summarizeExternalSetups } from './setups.ts'
import { createSetupsImport, isAdding, type SetupsImporter, sourcesOf } from './setupsImport.ts'

/**
 * One function for the module, so React doesn't detach and attach the ref at each render.
 */
const handsFocusToList = handsFocusWithin('section')

interface ExternalSetupsPanelProps {
  api: HostApi
  onChanged(): void
  /** Shows a connector that lacks something. */
  onOpen(name: string): void
  /** The button that asks for a file. */
  ref?: Ref<HTMLButtonElement>
}

/** Tool servers that other programs on this computer use. */
export function ExternalSetupsPanel({ api, onChanged, onOpen, ref }: ExternalSetupsPanelProps): ReactNode {
  // The importer calls `onChanged` through this ref. Were the callback a dependency of the
  // `useMemo` below, a parent that passes a new function at each render would get a new importer
  // each time, and the steps shown so far would be lost.
  const hear = useRef(onChanged)
  // Without a dependency list this runs after every render, so the ref holds the latest callback.
  useEffect(() => {
    hear.current = onChanged
  })
  const importer = useMemo(() => createSetupsImport(api, () => hear.current()), [api])
  const state = useStore(importer.store)
  // `leave` is handed over as a bare function, so it has to work without `this`.
  useEffect(() => {
    void importer.scan()
    return importer.leave
  }, [importer])

  const { scanned, blocked, busy, steps, status, problem } = state
  const sources = sourcesOf(state)
  // Two conditions, because adding a single row shows in its step and isn't covered by `busy`
  // alone.
  const isBusy = busy !== null || isAdding(state)
  // Rows drop out of `readyRows` as soon as they have a step such as `adding`, so the last one
  // would take the button away in the middle of the run. The second half keeps it there, with its
  // loading mark, until the run ends.
  const hasReady = readyRows(sources, steps).length > 0 || busy === 'all'
  return (
    <section className={styles.section}>
      <header>
        <h3>{translate('connectors.import.found')}</h3>
        {hasReady && (
          <Button
            ref={handsFocusToList}
            variant="primary"
            data-size="compact"
            loading={busy === 'all'}
            disabled={isBusy}
            onClick={() => void importer.addAllReady()}
          >
            {translate('connectors.import.all_ready')}
          </Button>
        )}
        <Button
          variant="ghost"
          data-size="compact"
          loading={busy === 'scan'}
          disabled={isBusy}
          onClick={() => void importer.scan()}
        >
          {translate('connectors.import.refresh')}
        </Button>
        <Button
          ref={ref}
          data-size="compact"
          loading={busy === 'choose'}
          disabled={busy === 'all'}
          onClick={() => void importer.choose()}
        >
          {translate('connectors.import.choose')}
        </Button>
      </header>
      {scanned === null && <StatusLine state="running" word={translate('connectors.loading')} />}
      {blocked && <Notice tone="warning">{translate('connectors.import.blocked')}</Notice>}
      {scanned && !blocked && sources.length === 0 && <p>{translate('connectors.import.none')}</p>}
      <Summary sources={sources} />
      {sources.map((source) => (
        <Source key={source.id} {...{ source, sources, importer, isBusy, onOpen }} />
      ))}
      <p role="status">{status}</p>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
    </section>
  )
}

function Summary({ sources }: { sources: readonly SetupSourceView[] }) {
  const { total, ready, attention, present, renamed, unsupported } = summarizeExternalSetups(sources)
  if (total === 0) return null
  // These aren't parts of a whole. A renamed server counts under `conflicts` and also under
  // `ready` or `attention`, so with 3 ready, 1 attention, 1 present and 1 renamed the chips add up
  // to 6 for 5 servers.
  const counts = [
    ['ready', ready, 'neutral'],
    ['attention', attention, 'accent'],
    ['conflicts', present + renamed, 'muted'],
    ['unsupported', unsupported, 'muted'],
  ] as const
  return (
    <div className={styles.summary}>
      <p>{translate('customize.polish.import_destination_scope')}</p>
      {counts.map(
        ([what, n, tone]) =>
          n > 0 && (
            <Chip key={what} tone={tone}>
              {translate(`customize.polish.import_count_${what}`, { n })}
            </Chip>
          ),
      )}
    </div>
  )
}

interface SourceProps {
  source: SetupSourceView
  sources: readonly SetupSourceView[]
  importer: SetupsImporter
  isBusy: boolean
  onOpen(name: string): void
}

function Source({ source, sources, importer, isBusy, onOpen }: SourceProps) {
  // The selector limits this subscription to `steps`, so the importer has to put a new Map in the
  // store for a change to be seen.
  const steps = useStore(importer.store, (state) => state.steps)
  const { app, scope, path, problem, servers } = source
  // Worked out over all sources, not just this one, since a duplicate is by definition held by
  // more than one source.
  const { duplicateSourcesByTarget } = summarizeExternalSetups(sources)
  // A problem the host names goes before `empty`, so a source that couldn't be read isn't
  // described as having no servers.
  const trouble = problem ?? (servers.length === 0 ? 'empty' : null)
  return (
    <section className={styles.source}>
      <h4>
        {app || translate('connectors.import.scope.file')}
        {scope === 'project' && <Chip>{translate('connectors.import.scope.project')}</Chip>}
        <code className="cut" title={path}>
          {path}
        </code>
      </h4>
      {trouble && <p>{translate(`connectors.import.source.${trouble}`)}</p>}
      <ul className={styles.servers}>
        {servers.map((server) => {
          const row = { source, server }
          const key = setupRowKey(row)
          // A server without a usable target has a null key. The empty string then finds nothing,
          // because real keys contain at least a kind and a colon. For a target held by One and
          // Two, the row under One names just Two.
          const holders = duplicateSourcesByTarget.get(setupTargetKey(server) ?? '') ?? []
          return (
            <ExternalServerRow
              key={key}
              {...{ server, isBusy, onOpen }}
              step={steps.get(key)}
              alsoIn={holders.filter((label) => label !== sourceLabel(source))}
              onAdd={() => void importer.add(row)}
              onCheck={(savedAs) => void importer.check(row, savedAs)}
            />
          )
        })}
      </ul>
    </section>
  )
}
